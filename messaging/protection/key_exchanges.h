#pragma once

#include <string>

#include "messaging/protection/protection_manager.h"
#include "ports/relay/envelope.h"
#include "store/keys/user_key_exchange.h"

namespace yul::yul_im {
struct ProtectionKeyExchange1;
struct ProtectionKeyExchange2;
struct ProtectionKeyExchange3;
struct ProtectionKeyExchange4;
struct ProtectionKeyExchangeFailure;
}  // namespace yul::yul_im
namespace kmx::data {
class Conversation;
}

namespace kmx::core {

// The exchange of keys with a peer: four messages, and a passphrase that both users know, or that
// the clients agree on.
class KeyExchanges : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // Starts one; tells whether its first message went out.
  bool sendKeyExchange1(const data::User& user, data::Conversation* chat, bool autoPassphrase,
                        const std::string& passphrase, const std::string& address);
  bool initiateAutoPassphrase(const data::User& user, bool createChat = false);

  // Goes on when the user has entered the peer's passphrase.
  bool sendKeyExchange2(const data::User& user, data::UserKeyExchange& exchange);

  void cancelKeyExchange(const data::UserKeyExchange::Removed& exchange);
  void sendKeyExchangeFailure(const data::User& user, const std::string& externalId,
                              std::int32_t reason);

  void receiveProtectionKeyExchange1(const EnvelopeIn& envelope,
                                     const yul::yul_im::ProtectionKeyExchange1& message,
                                     const data::UserWithPin& from);
  void receiveProtectionKeyExchange2(const EnvelopeIn& envelope,
                                     const yul::yul_im::ProtectionKeyExchange2& message,
                                     const data::UserWithPin& from);
  void receiveProtectionKeyExchange3(const EnvelopeIn& envelope,
                                     const yul::yul_im::ProtectionKeyExchange3& message,
                                     const data::UserWithPin& from);
  void receiveProtectionKeyExchange4(const EnvelopeIn& envelope,
                                     const yul::yul_im::ProtectionKeyExchange4& message,
                                     const data::UserWithPin& from);
  void receiveProtectionKeyExchangeFailure(const EnvelopeIn& envelope,
                                           const yul::yul_im::ProtectionKeyExchangeFailure& message,
                                           const data::UserWithPin& from);
};

}  // namespace kmx::core
