// The side that is asked for a key exchange.

#include "messaging/conversations/publisher.h"
#include "messaging/protection/key_exchange/exchange_keys.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/protection/pending_messages.h"
#include "messaging/users/user_manager.h"
#include "ports/relay/yul_im_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/prefix.h"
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
using yul::yul_im::invalid_message;
using yul::yul_im::ProtectionKeyExchange1;
using yul::yul_im::ProtectionKeyExchange2;
using yul::yul_im::ProtectionKeyExchange3;
using yul::yul_im::ProtectionKeyExchange4;

namespace {

// Where the user is shown an exchange that somebody asks for.
struct Place {
  Conversation chat;
  Participant party;
};

// One that needs nothing of the user opens no chat.
std::optional<Place> placeFor(db::MasterDb& db, User& from, bool isAutomatic,
                              const std::optional<std::string>& conversationId) {
  using Blocked = data::UserBlockedItem;
  // The block list is asked only about people who aren't contacts, so a contact gets through even
  // if he is on it.
  if (!from.isContact() && Blocked::exists(db, from.uri(), Blocked::Type::IncomingMessage)) {
    throw Conversation::blocked();
  }
  // A manual exchange needs a chat where the user can be asked for the passphrase, so one is
  // created if there is none. The accepting transaction is already open, so the new chat is stored
  // together with the exchange.
  if (!isAutomatic) {
    std::unique_ptr<Participant> party;
    auto chat = Conversation::getOrCreateContactChat(db, from, conversationId, party, true);
    return Place{std::move(chat), std::move(*party)};
  }
  try {
    auto chat = Conversation::loadOneToOneChat(db, from);
    auto party = Participant::loadByConversationAndUser(db, chat, from);
    return Place{std::move(chat), std::move(party)};
  } catch (const data::not_found&) {
    // For an automatic exchange a missing chat or participant is no error. The caller goes on
    // without a note.
    return std::nullopt;
  }
}

}  // namespace

// Accepts #1 and sorts out what can go wrong. A blocked sender has his packet refused, a running
// exchange that takes precedence is kept and sent again, a doubled packet is dropped, and other
// database or crypto errors are answered with GeneralFailure. The header is checked outside the
// try block, so its refusal goes straight to the caller.
void KeyExchanges::receiveProtectionKeyExchange1(const EnvelopeIn&,
                                                 const ProtectionKeyExchange1& message,
                                                 const data::UserWithPin& sender) {
  const auto& from = sender.user;
  const auto version = prv_checkKeyExchangeHeader(message, *message.header, from);
  const auto ignore = [&](const char* since) {
    YUL_LOG(4) << owner_ << ": Ignoring " << message.name() << " from " << from << " since "
               << since << " already exists";
  };
  const auto fail = [&](const std::exception& error) {
    YUL_LOG(2) << owner_ << ": Failed to process " << message.name() << ": " << error.what();
    sendKeyExchangeFailure(from, message.header->id, Reason::GeneralFailure);
  };
  try {
    // Not the packet's record: telling of a new PIN once more would end this very exchange.
    User user(core_.db, from.id);
    prv_accept(message, version, user);
  } catch (const Conversation::blocked& error) {
    throw hvx::not_delivered(error.what());
  } catch (const Exchange::superior_exists& superior) {
    ignore("superior key exchange");
    prv_resendSuperior(superior.id, from);
  } catch (const db_error& error) {
    // When #1 arrives twice, adding the second fails because its external id is taken. The lookup
    // then finds the inbound exchange, and the copy is ignored; a failure sent under that id would
    // end the first one at the peer.
    if (!prv_isKnownInbound(from, message.header->id)) return fail(error);
    ignore("key exchange with the same externalId");
  } catch (const crypto_error& error) {
    fail(error);
  }
}

// Stores the chat, the org id, the exchange and the note in one transaction, and publishes them
// after the commit. An automatic exchange is also answered with #2 on the way.
void KeyExchanges::prv_accept(const ProtectionKeyExchange1& message,
                              yul::yul_im::ProtectionVersion::type version, User& from) {
  auto& db = core_.db;
  yul::db::Transaction transaction(db.database());
  // Whether the exchange is automatic is decided by what both users support, not by the message.
  // If they don't support it, a passphrase in the message is left unused.
  const bool isAutomatic = User::isAutoPassphraseSupported(from, core_.profile);
  auto place = placeFor(db, from, isAutomatic, message.conversationId);
  if (!place) {
    YUL_LOG(5) << owner_
               << ": Suppressing conversation and message creation for auto passphrase key "
                  "exchange, no visible 1:1 chat exists";
  }
  from.update(db, {.orgId = std::make_optional(message.orgId)});

  std::vector<Exchange::Update> superseded;
  auto exchange = Exchange::addInbound(
      db, from, message.header->id, message.address.value_or(""), message.maxAuthAttempts, version,
      yul::crypto::makeKeyExchangePrefix(*from.pin, core_.profile.pin(), 0), isAutomatic,
      superseded);
  // The peer's key must be in the record before prv_answerWith, since sendKeyExchange2 derives the
  // sealing keys from both SPEKE keys.
  ExchangeKeys(db, exchange).takePeerSpekeKey(message.key);
  if (isAutomatic && message.passphrase) prv_answerWith(*message.passphrase, exchange, from);

  std::optional<TextMessage> note;
  if (place) {
    // The note takes over the initiator's message number. If his note went out as 57, this one has
    // the externalId 57 as well.
    note = TextMessage(db, place->chat, place->party, TextMessage::Type::KeyExchange,
                       {.foreignId = exchange.id, .externalId = message.messageId});
  }
  transaction.commit();

  core_.users.process(from);
  // The exchange is shown as prv_answerWith left it, so a failure there is already visible in the
  // entry that is added.
  prv_publish(superseded, &exchange);
  if (note) core_.conversations.publisher->publishMessage(place->chat, *note);
}

void KeyExchanges::prv_answerWith(const std::string& passphrase, Exchange& exchange,
                                  const User& from) {
  // The passphrase must be in the exchange before #2 is made, because makeSpekeKey works from the
  // one in the record. The call can also end the exchange, which the state tells afterwards.
  exchange.authenticationFailed(passphrase);
  if (exchange.state == State::FailedAuthError) {
    sendKeyExchangeFailure(from, exchange.externalId, Reason::AuthFailed);
  } else if (!sendKeyExchange2(from, exchange)) {
    // No update is collected, because the exchange hasn't been published yet; prv_accept adds it
    // to the list in its final state.
    exchange.fail(State::FailedCancelledLocal);
  }
}

// True only for an exchange that this same peer started. One of ours with that id, or a lookup
// that fails, gives false, and the caller then reports the error to the peer.
bool KeyExchanges::prv_isKnownInbound(const User& from, const std::string& externalId) const try {
  return Exchange::loadByExternalId(core_.db, from, externalId).isInbound;
} catch (const db_error&) {
  return false;
}

// Makes this side's SPEKE pair, derives the keys and sends #2. It answers false if protection
// isn't possible, if sending fails, or on a crypto or message error. A database error isn't caught
// here and goes to the caller.
bool KeyExchanges::sendKeyExchange2(const User& user, Exchange& exchange) {
  constexpr auto type = yul::yul_im::Message::ProtectionKeyExchange2;
  if (!user.pin || !ProtectionManager::isProtectionPossible(core_.profile, user, type))
    return false;
  const auto failure = [&](const std::exception& error) {
    YUL_LOG(2) << owner_ << ": Send msg #2: Failed to send " << exchange << ": " << error.what();
    return false;
  };
  try {
    // The new pair and the derived keys are committed only after the sender has taken #2, so an
    // attempt that was never sent isn't kept.
    db::Transaction transaction(core_.db);
    ExchangeKeys keys(core_.db, exchange);
    const auto spekeKey = keys.makeSpekeKey();
    // The user is the initiator here, so his PIN comes first. The initiator derives with the same
    // order, and his keys must match these for #2 to open.
    keys.deriveExchangeKeys(*user.pin, core_.profile.pin());
    const ProtectionKeyExchange2 message(prv_header(exchange.externalId),
                                         keys.seal(keys.makePayload2()), spekeKey, prv_ownOrgId());
    if (!core_.sender.send(message, user.address())) return false;
    transaction.commit();
    return true;
  } catch (const crypto_error& error) {
    return failure(error);
  } catch (const invalid_message& error) {
    return failure(error);
  }
}

// Checks the initiator's signature and tag, takes over his keys and answers with #4. There is no
// second try as with #2: a payload that doesn't open ends the exchange, since the initiator has
// already opened #2 with the same keys.
void KeyExchanges::receiveProtectionKeyExchange3(const EnvelopeIn&,
                                                 const ProtectionKeyExchange3& message,
                                                 const data::UserWithPin& sender) {
  const auto& from = sender.user;
  auto exchange = prv_loadKeyExchange(message, *message.header, from);
  if (!exchange) return;
  try {
    ExchangeKeys keys(core_.db, *exchange);
    const auto plaintext = keys.open(*message.encmacPayload);
    const auto* pos = reinterpret_cast<const std::uint8_t*>(plaintext.data());
    const ExchangeKeys::Payload3 payload(pos, pos + plaintext.size());
    if (!keys.takePayload3(payload)) return prv_failCheck("Signature", message, *exchange, from);

    // The secret needs the peer's encryption key, which takePayload3 has just stored, so this
    // can't move above the signature check.
    const auto secret = keys.agreeOnSecret();
    const auto proofKey = keys.proofKey(secret);
    // The tag is computed for the reader, which is this side. The one that goes back in #4 is made
    // for the initiator, so his own tag can't simply be returned to him as the answer.
    if (payload.authTag != keys.tagFor(ExchangeKeys::Responder, proofKey)) {
      return prv_failCheck("Auth tag", message, *exchange, from);
    }
    keys.storeUserKeys(from, secret);
    if (prv_sendKeyExchange4(from, *exchange, proofKey)) {
      // If finishing fails, prv_finish has already failed the exchange and told the peer. The
      // return keeps the last line from doing so twice.
      if (prv_finish(*exchange, message, from, secret, proofKey)) {
        owner_.pending->failPendingMessages(from);
      }
      return;
    }
  } catch (const invalid_message& error) {
    YUL_LOG(4) << owner_ << ": Failed to process " << message.name() << ": " << error.what();
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Recv msg #3: Failed to process " << message.name() << ": "
               << error.what();
  }
  // Reached when the payload can't be read, when the cryptography fails, or when #4 can't be sent.
  prv_failKeyExchange(*exchange, from);
}

bool KeyExchanges::prv_sendKeyExchange4(const User& user, Exchange& exchange,
                                        const std::string& proofKey) try {
  const ExchangeKeys keys(core_.db, exchange);
  const ProtectionKeyExchange4 message(prv_header(exchange.externalId),
                                       keys.seal(keys.tagFor(ExchangeKeys::Initiator, proofKey)));
  // A message that is only queued counts as sent too, so the responder may finish before the
  // initiator has received #4.
  return bool(core_.sender.send(message, user.address()));
} catch (const crypto_error& error) {
  YUL_LOG(2) << owner_ << ": Send msg #4: Failed to send " << exchange << ": " << error.what();
  return false;
}

}  // namespace kmx::core
