#pragma once

#include <string>

#include "messaging/protection/protection_manager.h"
#include "ports/relay/envelope.h"
#include "protocol/protection/key_exchange.h"
#include "store/keys/user_key_exchange.h"

namespace kmx::data {
class Conversation;
class TextMessage;
}  // namespace kmx::data

namespace kmx::core {

// The exchange of keys with a peer: four messages, and a passphrase that both users know, or that
// the clients agree on. key_exchange/ has a source for each side, and the cryptography.
class KeyExchanges : public yul::Concern<ProtectionManager> {
 public:
  using Reason = yul::yul_im::ProtectionKeyExchangeFailure::FailureReason;

  using Concern::Concern;

  // Starts one; tells whether its first message went out. An empty passphrase is made up.
  bool sendKeyExchange1(const data::User& user, data::Conversation* chat, bool autoPassphrase,
                        const std::string& passphrase, const std::string& address);
  bool initiateAutoPassphrase(const data::User& user, bool createChat = false);

  // Goes on when the user has entered the peer's passphrase. After false, fail the record.
  bool sendKeyExchange2(const data::User& user, data::UserKeyExchange& exchange);

  // Both only tell the peer; the record is the caller's.
  void cancelKeyExchange(const data::UserKeyExchange::Removed& exchange);
  void sendKeyExchangeFailure(const data::User& user, const std::string& externalId,
                              Reason::type reason);

  // Ends the active ones with the user, and marks the others obsolete. He isn't told.
  void retireAll(const data::User& user);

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

 private:
  using Exchange = data::UserKeyExchange;
  using State = Exchange::State;
  using Header = yul::yul_im::ProtectionKeyExchangeHeader;
  using Message = yul::yul_im::MessageTle;
  struct Initiation;

  // key_exchanges.cpp: what both sides do.
  static std::unique_ptr<Header> prv_header(const std::string& externalId);
  yul::yul_im::ProtectionVersion::type prv_checkKeyExchangeHeader(const Message& message,
                                                                  const Header& header,
                                                                  const data::User& from) const;
  std::optional<Exchange> prv_loadKeyExchange(const Message& message, const Header& header,
                                              const data::User& from);
  void prv_failKeyExchange(Exchange& exchange, const data::User& user,
                           State::type state = State::FailedCancelledLocal,
                           Reason::type reason = Reason::GeneralFailure);
  void prv_failCheck(const char* check, const Message& message, Exchange& exchange,
                     const data::User& user);
  bool prv_finish(Exchange& exchange, const Message& last, const data::User& peer,
                  const std::string& secret, const std::string& proofKey);
  std::optional<std::string> prv_ownOrgId() const;
  void prv_publish(const std::vector<Exchange::Update>& changes, const Exchange* added = nullptr);

  // initiator.cpp: sends #1 and #3.
  bool prv_record(Initiation& initiation, bool autoPassphrase, std::string passphrase,
                  const std::string& address);
  bool prv_mayInitiate(const data::User& user, bool autoPassphrase) const;
  bool prv_begin(Initiation& initiation);
  void prv_abandon(Initiation& initiation);
  yul::yul_im::ProtectionKeyExchange1 prv_message1(Exchange& exchange,
                                                   const data::TextMessage* note) const;
  void prv_resendSuperior(std::int64_t exchangeId, const data::User& user);
  std::optional<std::string> prv_authenticate(const yul::yul_im::ProtectionKeyExchange2& message,
                                              Exchange& exchange, const data::User& from);
  bool prv_progress(const yul::yul_im::ProtectionKeyExchange2& message, Exchange& exchange);
  bool prv_sendKeyExchange3(const data::User& user, Exchange& exchange);

  // responder.cpp: sends #2 and #4.
  void prv_accept(const yul::yul_im::ProtectionKeyExchange1& message,
                  yul::yul_im::ProtectionVersion::type version, data::User& from);
  void prv_answerWith(const std::string& passphrase, Exchange& exchange, const data::User& from);
  bool prv_isKnownInbound(const data::User& from, const std::string& externalId) const;
  bool prv_sendKeyExchange4(const data::User& user, Exchange& exchange,
                            const std::string& proofKey);
};

}  // namespace kmx::core
