#pragma once

#include <functional>
#include <optional>
#include <type_traits>

#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "messaging/users/user_manager.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/tle.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "runtime/pin/pin.h"
#include "store/people/user.h"

namespace kmx::core {

// One message that came over the relay, and the checks that stand before its receiver.
class Inbound {
 public:
  using Core = HvxMessenger::Neighbours;
  using Type = yul::yul_im::Message::type;

  const Core& core;
  HvxMessenger& messenger;
  const EnvelopeIn& envelope;
  const std::uint8_t*& pos;
  const std::uint8_t* const end;
  const yul::hvx::Endpoint& from;

  // The sender, if he is a user; else the message is dropped. Refuses the packet while the contacts
  // aren't known yet.
  std::optional<data::Pin> peer(std::string_view name) const;
  // False for a message that only a server may send, when none has.
  bool isFromServer(std::string_view name) const;
  bool mayServerSend(std::string_view name) const;  // to this edition of the application
  bool isAnswer(std::string_view name, std::uint32_t requestId, Type request) const;

  // As call(), with the sender's user record. Refuses the packet when the database fails to give
  // it.
  void withUser(std::string_view name, const data::Pin& pin, bool create,
                const std::function<void(data::User&)>& receiver) const;

  // Calls the receiver. Only a refusal passes, everything else that it throws costs one message.
  void call(std::string_view name, const std::function<void()>& receiver) const;

  // The message's bytes, unread. The purpose is for the error about a frame that is none.
  std::string_view pass(const char* purpose) const;
};

namespace detail {

template <Inbound::Type Code, class Base>
std::integral_constant<Inbound::Type, Code> codeOf(const yul::yul_im::Coded<Code, Base>*);

// A receiver's signature tells all: which message it takes, and from whom.
template <class T>
struct Signature;
template <class T, class M, class S>
struct Signature<void (T::*)(const EnvelopeIn&, const M&, const S&)> {
  using Message = M;
  using Sender = S;
};

}  // namespace detail

// A line of the dispatch table (dispatch.cpp), mostly made by route() or answer() below:
//
//   route<receipts, &Receipts::receiveReadReceipt>(),
//   answer<Type::DeviceSwitch, serviceState, &ServiceState::receiveDeviceSwitchResponse>(),
struct Route {
  Inbound::Type type;
  void (*take)(const Inbound&);
};

enum class From {
  Expected,        // whom the receiver's signature names: a peer, a user, a contact, a server
  EveryServer,     // also where servers don't talk to this edition of the application
  ServerInAnswer,  // only to a request that waits for it
};

template <auto Find, auto Receive, From Allowed = From::Expected,
          Inbound::Type Request = Inbound::Type{}>
void take(const Inbound& in) {
  using Signature = detail::Signature<decltype(Receive)>;
  using Sender = typename Signature::Sender;
  const typename Signature::Message message(in.pos, in.end);
  static const auto name = message.name();  // looked up once
  const auto receive = [&](const Sender& from) {
    (Find(in.core, in.messenger).*Receive)(in.envelope, message, from);
  };

  in.core.sender.dump(message, in.from);
  if constexpr (std::is_same_v<Sender, yul::hvx::Endpoint>) {
    if (!in.isFromServer(name)) return;
    if (Allowed != From::EveryServer && !in.mayServerSend(name)) return;
    if constexpr (Allowed == From::ServerInAnswer) {
      const yul::yul_im::ServerMessageTle& answer = message;
      if (!in.isAnswer(name, answer.requestId(), Request)) return;
    }
    in.call(name, [&] { receive(in.from); });
  } else {
    const auto pin = in.peer(name);
    if (!pin) return;
    if constexpr (std::is_same_v<Sender, data::Pin>) {
      in.call(name, [&] { receive(*pin); });
    } else {
      in.withUser(name, *pin, std::is_same_v<Sender, data::UserWithPin>,
                  [&](data::User& user) { receive(Sender(user)); });
    }
  }
}

// The route of a message to its receiver: who that is, and which of his functions.
template <auto Find, auto Receive, From Allowed = From::Expected,
          Inbound::Type Request = Inbound::Type{}>
constexpr Route route() {
  using Message = typename detail::Signature<decltype(Receive)>::Message;
  return {decltype(detail::codeOf(static_cast<Message*>(nullptr)))::value,
          take<Find, Receive, Allowed, Request>};
}

// The route of an answer to a request.
template <Inbound::Type Request, auto Find, auto Receive>
constexpr Route answer() {
  return route<Find, Receive, From::ServerInAnswer, Request>();
}

}  // namespace kmx::core
