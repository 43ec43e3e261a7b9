// The side that starts a key exchange.

#include "messaging/conversations/publisher.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/protection/key_exchange/exchange_keys.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/protection/pending_messages.h"
#include "messaging/users/user_manager.h"
#include "ports/relay/yul_im_sender.h"
#include "runtime/log/log.h"
#include "runtime/text/base64.h"
#include "security/key_store/key_store_manager.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"
#include "store/id_generator.h"
#include "store/master_db.h"
#include "store/messages/texts/text_message.h"
#include "store/profile/profile.h"
#include "store/query.h"

namespace kmx::core {

using data::Conversation;
using data::Participant;
using data::TextMessage;
using data::User;
using yul::crypto::crypto_error;
using yul::db::db_error;
using yul::yul_im::ProtectionKeyExchange1;
using yul::yul_im::ProtectionKeyExchange2;
using yul::yul_im::ProtectionKeyExchange3;
using yul::yul_im::ProtectionKeyExchange4;
using Type = yul::yul_im::Message;

// An exchange on the way to its first message.
struct KeyExchanges::Initiation {
  // The user and chat are borrowed from the caller of sendKeyExchange1, which keeps this struct on
  // its stack for one call only. A null chat means that nothing is shown in a chat.
  const User& user;
  Conversation* chat;
  std::vector<Participant> participants = {};  // of the chat
  // Empty until prv_record has filled it. prv_begin and prv_abandon dereference it untested, so
  // they may run only after prv_record has answered true.
  std::optional<Exchange> exchange = {};
  std::optional<TextMessage> note = {};  // in the chat, until the sender answers for its state
};

// Starts an exchange that needs no typing: the empty passphrase handed to sendKeyExchange1 makes
// prv_record draw a random one. It is refused while an outbound exchange with this user is still
// active, so that repeated calls don't pile up exchanges.
bool KeyExchanges::initiateAutoPassphrase(const User& user, bool createChat) try {
  if (!User::isAutoPassphraseSupported(user, core_.profile)) {
    YUL_LOG(4) << owner_ << ": Refusing to start auto passphrase key exchange with " << user
               << " when auto passphrase isn't possible";
    return false;
  }
  if (Exchange::hasActiveOutbound(core_.db, user)) {
    YUL_LOG(5) << owner_ << ": Unable to initiate auto passphrase with " << user
               << " because there is an outbound key exchange in progress";
    return false;
  }
  // Without a chat there is no note and no list of participants, and prv_begin hands #1 straight
  // to the relay sender instead of going through the chat's sending.
  if (!createChat) return sendKeyExchange1(user, nullptr, true, {}, {});
  User party(core_.db, user.id);
  Conversation chat(core_.db, party);
  return sendKeyExchange1(user, &chat, true, {}, {});
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to initiate auto passphrase: " << error.what();
  return false;
}

// Runs in three steps: prv_record stores and shows the exchange, prv_begin makes the keys and
// sends #1, and prv_abandon marks everything failed if the second step is refused or fails. When
// prv_record answers false, prv_abandon is skipped, for it needs a recorded exchange.
bool KeyExchanges::sendKeyExchange1(const User& user, Conversation* chat, bool autoPassphrase,
                                    const std::string& passphrase, const std::string& address) {
  Initiation initiation{user, chat};
  if (chat && !Participant::loadAllActive(core_.db, chat->id, initiation.participants)) {
    YUL_LOG(4) << owner_ << ": Failed to load active participants for " << *chat
               << "; cannot send ProtectionKeyExchange1";
    return false;
  }
  // Also one that can't begin is shown, so that the user sees it fail.
  if (!prv_record(initiation, autoPassphrase, passphrase, address)) return false;
  // The order matters: prv_mayInitiate has made sure that the user has a PIN, which prv_begin
  // dereferences without a test.
  if (prv_mayInitiate(user, autoPassphrase) && prv_begin(initiation)) return true;
  prv_abandon(initiation);
  return false;
}

// Stores the exchange and, if there is a chat, its note in one transaction. The peer and the
// screens hear of it only after the commit, so they aren't told of rows that were never stored.
// The passphrase comes by value because an empty one is filled in here.
bool KeyExchanges::prv_record(Initiation& initiation, bool autoPassphrase, std::string passphrase,
                              const std::string& address) try {
  // These names bind by position, so a change in the order of the struct's members must be
  // repeated here. The handlers below can't see them, since a function's catch blocks lie outside
  // its body, and so they use initiation.user.
  auto& [user, chat, participants, exchange, note] = initiation;
  std::string externalId;
  core_.crypto.randomBytes(8, externalId);
  if (passphrase.empty()) {
    std::string random;
    // Twelve bytes are 96 bits, which base64 turns into 96 / 6 = 16 characters with no padding at
    // the end.
    core_.crypto.randomBytes(12, random);
    yul::string::base64::encode(yul::string::base64::standard, passphrase, random);
  }
  // This number becomes the note's externalId. prv_message1 sends it along as the message id, and
  // the responder gives it to his own note, so that both notes carry the same number.
  const std::int32_t noteId = core_.ids.next();

  std::vector<Exchange::Update> changes;
  std::vector<std::string> superseded;
  db::Transaction transaction(core_.db);
  exchange =
      Exchange::addOutbound(core_.db, user, externalId, passphrase, address,
                            owner_.options.maxManualAttempts, autoPassphrase, changes, superseded);
  // A note exists exactly when there is a chat. prv_begin relies on this when it takes the note
  // out for a chat.
  if (chat) {
    note = TextMessage(core_.db, *chat, Participant::addOrUpdateLocalUser(core_.db, *chat),
                       TextMessage::Type::KeyExchange,
                       {.foreignId = exchange->id, .externalId = noteId});
  }
  transaction.commit();

  // Recording a new exchange can end older ones. Their peers get Cancelled under the old external
  // ids, while the new exchange runs under its own.
  for (const auto& id : superseded) sendKeyExchangeFailure(user, id, Reason::Cancelled);
  prv_publish(changes, &*exchange);
  if (chat && !chat->isHidden()) core_.conversations.publisher->publishMessage(*chat, *note);
  return true;
} catch (const crypto_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to generate random data for key exchange with "
             << initiation.user << ": " << error.what();
  return false;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to setup key exchange with " << initiation.user << ": "
             << error.what();
  return false;
}

// Asks before any key is made whether #1 can go out at all. The reason for a refusal goes to the
// log only; the caller sees a plain false and abandons the exchange.
bool KeyExchanges::prv_mayInitiate(const User& user, bool autoPassphrase) const {
  const auto refuse = [&](const char* kind, const char* why) {
    YUL_LOG(4) << owner_ << ": Refusing to initiate " << kind << "key exchange with " << user
               << why;
    return false;
  };
  if (!ProtectionManager::isProtectionPossible(core_.profile, user, Type::ProtectionKeyExchange1)) {
    return refuse("", " with whom protection is not possible");
  }
  if (!user.pin) return refuse("", " without a PIN");
  if (autoPassphrase && !User::isAutoPassphraseSupported(user, core_.profile)) {
    return refuse("auto passphrase ", " who does not support auto passphrase");
  }
  return true;
}

// Saves the prefix, makes the SPEKE pair and sends #1. False stands for any failure on the way,
// and cleaning up is left to prv_abandon.
bool KeyExchanges::prv_begin(Initiation& initiation) {
  const auto& user = initiation.user;
  auto& exchange = *initiation.exchange;
  try {
    // The initiator's PIN comes first on both sides. If A asks B, A calls this with (A, B, 0)
    // here, and B does the same when he adds the inbound exchange; swapped PINs would give the two
    // sides different arguments.
    const auto prefix = yul::crypto::makeKeyExchangePrefix(core_.profile.pin(), *user.pin, 0);
    exchange.updateCrypto({.crypto = {.prefix = prefix}});
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to save crypto prefix to " << exchange << ": " << error.what()
               << "; cannot initiate key exchange to " << user;
    return false;
  }
  try {
    // The pair must exist before prv_message1 reads the public key. That function builds an
    // ExchangeKeys of its own, which works because the keys lie in the record and the key store,
    // not in the object.
    ExchangeKeys(core_.db, exchange).makeSpekeKey();
    const auto message = prv_message1(exchange, initiation.note ? &*initiation.note : nullptr);
    if (!initiation.chat) return bool(core_.sender.send(message, user.address()));
    // Taking the note out hands the care for its state to sendMessage. From here on prv_abandon
    // finds no note and leaves the recipients' states alone, even if sendMessage answers false.
    const auto note = *std::exchange(initiation.note, std::nullopt);
    return core_.conversations.sending->sendMessage(message, initiation.participants,
                                                    *initiation.chat, note);
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to generate SPEKE key for " << exchange
               << "; cannot initiate key exchange to " << user << ": " << error.what();
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to get the orgId needed to initiate key exchange to " << user
               << "; " << error.what();
  }
  return false;
}

// Undoes what the user has been shown: the exchange becomes FailedCancelledLocal, and a note that
// was never handed to sending fails for all participants loaded. The list hears of it only if fail
// reports a change. The peer isn't told.
void KeyExchanges::prv_abandon(Initiation& initiation) try {
  Exchange::Update change;
  if (initiation.exchange->fail(State::FailedCancelledLocal, &change)) prv_publish({change});
  if (!initiation.note) return;
  core_.conversations.resending->updateRecipientStates(initiation.note->id, initiation.participants,
                                                       TextMessage::State::Failed);
} catch (const db_error& error) {
  YUL_LOG(3) << owner_ << ": Unable to fail " << *initiation.exchange << ": " << error.what();
}

ProtectionKeyExchange1 KeyExchanges::prv_message1(Exchange& exchange,
                                                  const TextMessage* note) const {
  // The chat's external id and the note's number go out together or not at all. A note numbered 7
  // in a chat without an external id sends neither.
  const bool namesNote = note && !note->conversationExternalId.empty() && note->externalId;
  // The passphrase travels in #1 only for an automatic exchange, where the responder answers
  // without asking his user. For a manual one the field stays empty, and the peer's user has to
  // know the passphrase already.
  return ProtectionKeyExchange1(
      prv_header(exchange.externalId),
      ExchangeKeys(core_.db, exchange).spekeKey(ExchangeKeys::Initiator), exchange.attemptsMax,
      std::nullopt, exchange.address,
      namesNote ? std::optional(note->conversationExternalId) : std::nullopt,
      namesNote ? note->externalId : std::nullopt,
      exchange.isAutoPassphrase ? std::optional(exchange.password) : std::nullopt, prv_ownOrgId());
}

// A peer who starts an exchange of his own may never have heard of ours.
void KeyExchanges::prv_resendSuperior(std::int64_t exchangeId, const User& user) try {
  // The message is built anew from the record, and no new pair is made, so it carries the same
  // external id and SPEKE key as the first #1. A peer who already has that exchange can recognise
  // the id and ignore the copy.
  auto exchange = Exchange::loadById(core_.db, exchangeId);
  const auto note = TextMessage::loadByUserKeyExchangeId(core_.db, exchangeId);
  const auto message = prv_message1(exchange, &note);
  // prv_message1 leaves the message id out when the note can't be named, and then nothing is
  // resent.
  if (!message.messageId) return;
  if (const auto outcome = core_.sender.send(message, user.address())) {
    const bool isSent = outcome.result == hvx::YulImSender::Result::Sent;
    YUL_LOG(5) << owner_ << (isSent ? ": Resent" : ": Queued resend of")
               << " superior key exchange to " << user;
  } else {
    YUL_LOG(3) << owner_ << ": Failed to resend superior key exchange to " << user;
  }
} catch (const db_error&) {
} catch (const crypto_error&) {
}

// Opens #2, checks the signature in it and answers with #3. Whatever goes wrong after
// prv_authenticate has succeeded ends the exchange, either through prv_failCheck or through the
// last line; only a wrong passphrase leaves room for another try.
void KeyExchanges::receiveProtectionKeyExchange2(const EnvelopeIn&,
                                                 const ProtectionKeyExchange2& message,
                                                 const data::UserWithPin& sender) {
  const auto& from = sender.user;
  auto exchange = prv_loadKeyExchange(message, *message.header, from);
  if (!exchange) return;
  if (!exchange->attemptsRemaining) {
    YUL_LOG(4) << owner_ << ": Received " << message.name() << " for " << *exchange
               << " with no authentication attempts remaining; failing key exchange";
    return prv_failKeyExchange(*exchange, from, State::FailedAuthError, Reason::AuthFailed);
  }
  if (!message.key) {
    YUL_LOG(3) << owner_ << ": Missing SPEKE public key in " << message.name() << "; rejecting";
    return prv_failKeyExchange(*exchange, from);
  }
  try {
    const auto plaintext = prv_authenticate(message, *exchange, from);
    // Nothing here means that prv_authenticate has already answered the peer. Failing the exchange
    // now would take away the attempts he may still have.
    if (!plaintext) return;
    const auto* pos = reinterpret_cast<const std::uint8_t*>(plaintext->data());
    const ExchangeKeys::Payload2 payload(pos, pos + plaintext->size());
    // The version goes in as the header gave it, even if it is higher than the Version1 that
    // prv_checkKeyExchangeHeader settles on.
    if (!ExchangeKeys(core_.db, *exchange).takePayload2(payload, message.header->version)) {
      return prv_failCheck("Signature", message, *exchange, from);
    }
    if (prv_progress(message, *exchange) && prv_sendKeyExchange3(from, *exchange)) return;
  } catch (const yul::yul_im::invalid_message& error) {
    YUL_LOG(4) << owner_ << ": Failed to interpret " << message.name()
               << " decrypted payload: " << error.what() << "; failing key exchange";
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to process " << message.name() << ": " << error.what();
  }
  prv_failKeyExchange(*exchange, from);
}

// What #2 has sealed; nothing when the peer's passphrase is another, which costs him an attempt.
std::optional<std::string> KeyExchanges::prv_authenticate(const ProtectionKeyExchange2& message,
                                                          Exchange& exchange, const User& from) {
  ExchangeKeys keys(core_.db, exchange);
  // Both SPEKE keys must be in place before the exchange keys are derived, and those before
  // anything is opened. A crypto_error from these steps isn't caught here, so it costs no attempt
  // but ends the exchange in the caller.
  keys.takePeerSpekeKey(*message.key);
  keys.deriveExchangeKeys(core_.profile.pin(), *from.pin);
  try {
    return keys.open(*message.encmacPayload);
  } catch (const crypto_error& error) {
    Exchange::Update change;
    exchange.authenticationInvalid(&change);
    // authenticationInvalid decides by the state it leaves. If that is still Initiated,
    // AuthInvalid tells the peer to try again and he keeps his exchange open; if it is
    // FailedAuthError, AuthFailed makes him end his too.
    const auto reason = exchange.state == State::Initiated         ? Reason::AuthInvalid
                        : exchange.state == State::FailedAuthError ? Reason::AuthFailed
                                                                   : Reason::GeneralFailure;
    YUL_LOG(5) << owner_ << ": Failed to authenticate " << exchange << ": " << error.what()
               << "; responding with reason=" << reason;
    sendKeyExchangeFailure(from, exchange.externalId, reason);
    // While the state is still Initiated the list isn't told, so a wrong try by the peer passes
    // without a change on the screen.
    if (exchange.state != State::Initiated) prv_publish({change});
    return std::nullopt;
  }
}

bool KeyExchanges::prv_progress(const ProtectionKeyExchange2& message, Exchange& exchange) try {
  Exchange::Update change;
  exchange.update({}, State::Progressing, false, &change);
  prv_publish({change});
  User user(core_.db, exchange.user.value());
  // The outer optional says that the field is to be written, the inner one is what the peer sent.
  // So a #2 without an org id is passed on as well, instead of counting as no change.
  user.update(core_.db, {.orgId = std::make_optional(message.orgId)});
  core_.users.process(user);
  return true;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Failed to progress " << exchange << " for " << message.name() << ": "
             << error.what();
  return false;
}

// Agrees on the long-term secret, which needs the peer's encryption key that takePayload2 has
// stored, and sends #3 with the tag that proves it.
bool KeyExchanges::prv_sendKeyExchange3(const User& user, Exchange& exchange) try {
  const ExchangeKeys keys(core_.db, exchange);
  const auto secret = keys.agreeOnSecret();
  // The secret waits in the key store under the exchange's own name until #4 arrives, perhaps in a
  // later run of the process. It becomes the user's only in receiveProtectionKeyExchange4, once
  // the tag has been checked.
  core_.db.keyStore().store(exchange.sharedKeyName(), secret);
  const auto proofKey = keys.proofKey(secret);
  const ProtectionKeyExchange3 message(prv_header(exchange.externalId),
                                       keys.seal(keys.makePayload3(proofKey)));
  if (!core_.sender.send(message, user.address())) return false;
  // The record moves on to #4 only after the sender has taken #3. From then on a repeated #2 is
  // out of order and ignored. The proof key is kept because the tag in #4 is checked with it.
  exchange.updateCrypto(
      {.expectedMessage = Type::ProtectionKeyExchange4, .crypto = {.proofKey = proofKey}});
  return true;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Send msg #3: Failed to save proof key for " << exchange << ": "
             << error.what();
  return false;
} catch (const crypto_error& error) {
  YUL_LOG(2) << owner_ << ": Send msg #3: Failed to send " << exchange << ": " << error.what();
  return false;
}

void KeyExchanges::receiveProtectionKeyExchange4(const EnvelopeIn&,
                                                 const ProtectionKeyExchange4& message,
                                                 const data::UserWithPin& sender) {
  const auto& from = sender.user;
  auto exchange = prv_loadKeyExchange(message, *message.header, from);
  if (!exchange) return;
  try {
    ExchangeKeys keys(core_.db, *exchange);
    const auto proofKey = exchange->crypto.proofKey.value_or("");
    // The responder made his tag with tagFor(Initiator) from the proof key he derived himself.
    // Computing the same tag here shows that both sides arrived at the same secret, so the peer's
    // keys are stored only after this.
    if (keys.open(*message.encmacPayload) != keys.tagFor(ExchangeKeys::Initiator, proofKey)) {
      return prv_failCheck("Auth tag", message, *exchange, from);
    }
    std::string secret;
    core_.db.keyStore().load(exchange->sharedKeyName(), secret);
    keys.storeUserKeys(from, secret);
    // On failure prv_finish has already failed the exchange and told the peer, so a plain return
    // is enough.
    if (!prv_finish(*exchange, message, from, secret, proofKey)) return;
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to process " << message.name() << ": " << error.what();
    return prv_failKeyExchange(*exchange, from);
  }
  // Reached only once the exchange is finished and protection is updated. The responder, at the
  // same point, fails his pending messages instead of resending them.
  owner_.pending->resendPendingMessages(from);
}

}  // namespace kmx::core
