/*
 * Answers calls to the key exchange by handing the qualified name of the called method to
 * yul::unbuilt and doing nothing besides: the parameters have no names because nothing reads them,
 * and no state is kept between calls. The methods that give a bool have no return statement, so
 * they depend on yul::unbuilt not coming back; running off their end would be undefined behaviour.
 * The names are plain strings, so renaming a method means changing its string by hand.
 */
#include "messaging/protection/key_exchanges.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool KeyExchanges::sendKeyExchange1(const data::User&, data::Conversation*, bool,
                                    const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::KeyExchanges::sendKeyExchange1");
}

// PendingMessages::receiveProtectedMessageRejected tests this result: true means an exchange is
// under way and no entry is added to the chat, false lets it fall back to addRejectedEntry.
bool KeyExchanges::initiateAutoPassphrase(const data::User&, bool) {
  yul::unbuilt("kmx::core::KeyExchanges::initiateAutoPassphrase");
}

bool KeyExchanges::sendKeyExchange2(const data::User&, data::UserKeyExchange&) {
  yul::unbuilt("kmx::core::KeyExchanges::sendKeyExchange2");
}

void KeyExchanges::cancelKeyExchange(const data::UserKeyExchange::Removed&) {
  yul::unbuilt("kmx::core::KeyExchanges::cancelKeyExchange");
}

void KeyExchanges::sendKeyExchangeFailure(const data::User&, const std::string&, std::int32_t) {
  yul::unbuilt("kmx::core::KeyExchanges::sendKeyExchangeFailure");
}

void KeyExchanges::receiveProtectionKeyExchange1(const EnvelopeIn&,
                                                 const yul::yul_im::ProtectionKeyExchange1&,
                                                 const data::UserWithPin&) {
  yul::unbuilt("kmx::core::KeyExchanges::receiveProtectionKeyExchange1");
}

void KeyExchanges::receiveProtectionKeyExchange2(const EnvelopeIn&,
                                                 const yul::yul_im::ProtectionKeyExchange2&,
                                                 const data::UserWithPin&) {
  yul::unbuilt("kmx::core::KeyExchanges::receiveProtectionKeyExchange2");
}

void KeyExchanges::receiveProtectionKeyExchange3(const EnvelopeIn&,
                                                 const yul::yul_im::ProtectionKeyExchange3&,
                                                 const data::UserWithPin&) {
  yul::unbuilt("kmx::core::KeyExchanges::receiveProtectionKeyExchange3");
}

void KeyExchanges::receiveProtectionKeyExchange4(const EnvelopeIn&,
                                                 const yul::yul_im::ProtectionKeyExchange4&,
                                                 const data::UserWithPin&) {
  yul::unbuilt("kmx::core::KeyExchanges::receiveProtectionKeyExchange4");
}

void KeyExchanges::receiveProtectionKeyExchangeFailure(
    const EnvelopeIn&, const yul::yul_im::ProtectionKeyExchangeFailure&, const data::UserWithPin&) {
  yul::unbuilt("kmx::core::KeyExchanges::receiveProtectionKeyExchangeFailure");
}

}  // namespace kmx::core
