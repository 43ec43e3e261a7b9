#pragma once

#include <map>
#include <set>
#include <string>

#include "programs/server/server.h"
#include "programs/server/service.h"
#include "programs/server/services/messaging/contact_book.h"
#include "protocol/account/device_switch.h"
#include "protocol/account/registration.h"
#include "protocol/packet.h"

namespace server {

// The messaging server behind the relay: agrees on keys with devices, registers them, keeps the
// profiles and contact lists of accounts, and moves an account to a new device.
class Messaging : public Service {
 public:
  using Type = yul::yul_im::Message::type;
  using Code = yul::yul_im::ResultCode::type;

  struct Record {
    std::string password = {};
    std::string personalMessage = {};
    ContactBook book = {};
  };

  using Service::Service;

  void onEnrolled(const Account& account, const std::vector<Account>& contacts) override;
  std::optional<Verdict> onPacket(const Packet& packet) override;

  // A packet with one message: the server's own, or as if the device with a PIN had sent it.
  void send(const std::string& pin, const yul::yul_im::MessageTle& message);
  void send(const std::string& pin, const yul::yul_im::MessageTle& message, const Account& from,
            std::int32_t capabilities = 0x313dd);
  const std::string& deviceKey(const std::string& pin) { return deviceKeys_[pin]; }

  std::map<std::int64_t, Record> records;  // by registration id
  std::set<std::string> emailAddresses;    // that it knows

  // Each holds for the next request of its type: that is refused, or carried out without an answer.
  std::map<Type, Code> refusals;
  std::set<Type> unanswered;
  std::int64_t clockError = 0;  // seconds

 private:
  // Who asks, and what he is going to hear.
  struct Asker {
    std::string pin, key;
    Code code;
    bool isAnswered;
  };

  std::optional<Verdict> prv_negotiate(const Packet& packet);
  void prv_deliver(const std::string& pin, const char* contentType, const std::string& data);
  void prv_answer(const Asker& asker, const yul::yul_im::MessageTle& answer);
  void prv_register(const Asker& asker, Account* account, std::int32_t requestId);

  void prv_take(Asker& asker, const yul::yul_im::QaidAuthenticationRequest& request);
  void prv_take(Asker& asker, const yul::yul_im::EmailAuthenticationRequest& request);
  void prv_take(Asker& asker, const yul::yul_im::NewRegistrationRequest& request);
  void prv_take(Asker& asker, const yul::yul_im::ReRegistrationRequest& request);
  void prv_take(Asker& asker, const yul::yul_im::UserProfileRequest& request);
  void prv_take(Asker& asker, const yul::yul_im::ContactListUpdate& request);
  void prv_take(Asker& asker, const yul::yul_im::ContactListUpdateRequest& request);
  void prv_take(Asker& asker, const yul::yul_im::DeviceSwitch& request);

  std::map<std::string, std::string> deviceKeys_;  // by PIN
  std::uint32_t lastId_ = 0;
};

// Whether a packet of the binary protocol begins with a message of the type.
bool carries(const Packet& packet, yul::yul_im::Message::type type);
inline auto carrying(yul::yul_im::Message::type type) {
  return [type](const Packet& packet) { return carries(packet, type); };
}

// The first message in one.
template <class Message>
std::unique_ptr<Message> messageIn(const Packet& packet) {
  const yul::yul_im::Deserializer parts(packet.data);
  const auto* pos = parts.begin;
  return std::make_unique<Message>(pos, parts.end);
}

}  // namespace server
