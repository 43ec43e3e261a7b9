#pragma once

#include <functional>

#include "messaging/protection/protection_manager.h"
#include "ports/relay/envelope.h"

namespace yul::yul_im {
struct ProtectedMessageRejected;
}
namespace kmx::data {
class Conversation;
class TextMessage;
struct UserWithPin;
}  // namespace kmx::data

namespace kmx::core {

// Messages that a peer couldn't read or that have no keys yet: they wait for a key exchange.
class PendingMessages : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // When the exchange has ended: the side that began it sends them again, the other gives them up.
  void resendPendingMessages(const data::User& user);
  void failPendingMessages(const data::User& user);

  void receiveProtectedMessageRejected(const EnvelopeIn& envelope,
                                       const yul::yul_im::ProtectedMessageRejected& message,
                                       const data::UserWithPin& from);

  // Notes in the chat with the user that a message was refused; once for many in a row.
  void addRejectedEntry(const data::User& user);

 private:
  struct Remedy {
    bool startsExchange = true;
    bool addsEntry = true;
  };
  void prv_holdBack(const yul::yul_im::ProtectedMessageRejected& rejection, const data::User& from,
                    Remedy& remedy);

  void prv_forChatsWith(const data::User& user,
                        const std::function<void(data::Conversation&)>& visit) const;
  bool prv_loadWaiting(const data::Conversation& conversation,
                       std::vector<data::TextMessage>& messages) const;
  void prv_resendPendingKeyExchange(data::Conversation& conversation, const data::User* to);
  void prv_failPendingKeyExchange(const data::Conversation& conversation);
};

}  // namespace kmx::core
