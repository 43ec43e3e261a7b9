/*
 * Holds the steps that both sides of a key exchange share: admitting a packet, ending an exchange
 * and completing it. Messages #2 to #4 pass through prv_loadKeyExchange, which hands on an
 * exchange only if its record is waiting for that very message. Local failures come together in
 * prv_failKeyExchange, which records the end and then tells the peer; the peer's own notice
 * arrives in receiveProtectionKeyExchangeFailure. Success goes through prv_finish, which must run
 * after the user's keys are stored. The state between messages lies in the stored records, and
 * prv_publish carries changes to the screens.
 */
#include "messaging/protection/key_exchanges.h"

#include <span>

#include "messaging/protection/chat_protection.h"
#include "messaging/users/user_manager.h"
#include "ports/relay/yul_im_sender.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "ports/ui/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/prefix.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::User;
using yul::db::db_error;
using yul::yul_im::ProtectionKeyExchangeFailure;
using yul::yul_im::ProtectionVersion;
using Type = yul::yul_im::Message;

std::unique_ptr<KeyExchanges::Header> KeyExchanges::prv_header(const std::string& externalId) {
  return std::make_unique<Header>(ProtectionVersion::Version1, Header::Method::Speke, externalId);
}

// Refuses the packet, or answers the version that both can speak.
ProtectionVersion::type KeyExchanges::prv_checkKeyExchangeHeader(const Message& message,
                                                                 const Header& header,
                                                                 const User& from) const {
  ProtectionManager::requireProtectionPossible(core_.profile, from, message.type());
  const auto refuse = [&](const std::string& what, const auto& value) {
    YUL_LOG(4) << owner_ << ": Received ProtectionKeyExchangeHeader using unsupported " << what
               << ' ' << value << "; rejecting";
    // prv_loadKeyExchange catches database errors only, so this refusal passes through it to
    // whoever delivered the packet, and no exchange is touched.
    throw hvx::not_delivered("Unsupported key exchange " + what);
  };
  // Only older versions are refused. A peer who announces a higher one is let in, and the exchange
  // then runs at Version1.
  if (header.version < ProtectionVersion::Version1) refuse("version", header.version);
  if (header.method != Header::Method::Speke) refuse("method", header.method);
  return ProtectionVersion::Version1;
}

// The exchange that waits for this message, #2 to #4.
std::optional<KeyExchanges::Exchange> KeyExchanges::prv_loadKeyExchange(const Message& message,
                                                                        const Header& header,
                                                                        const User& from) try {
  const auto version = prv_checkKeyExchangeHeader(message, header, from);
  auto exchange = Exchange::loadByExternalId(core_.db, from, header.id);
  const auto expected = exchange.expectedMessage;
  // A message out of turn is dropped without failing the exchange, so a late or doubled packet
  // can't end one that is under way. For example, a second #2 finds the record waiting for #4 and
  // is ignored.
  if (expected != message.type()) {
    YUL_LOG(4) << owner_ << ": Received " << message.name() << " out of order expected "
               << (expected ? nameOf(Type::type(*expected)) : "none") << "; ignoring";
    return std::nullopt;
  }
  // The initiator learns the version from #2 and stores it; the responder has stored it since #1.
  // After that it is fixed, so a #3 or #4 whose header names another version ends the exchange.
  if (message.type() == Type::ProtectionKeyExchange2) {
    exchange.updateCrypto({.version = version});
  } else if (header.version != exchange.version) {
    YUL_LOG(3) << owner_ << ": Received " << message.name() << " for " << exchange
               << " with protection version=" << header.version
               << " different than negotiated version=" << exchange.version
               << "; failing key exchange";
    prv_failKeyExchange(exchange, from);
    return std::nullopt;
  }
  return exchange;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Failed to process " << message.name() << ": " << error.what()
             << "; responding with " << Reason::GeneralFailure;
  // The answer uses the id from the header, because the exchange may never have been loaded and is
  // out of scope here anyway.
  sendKeyExchangeFailure(from, header.id, Reason::GeneralFailure);
  return std::nullopt;
}

// Ends the exchange here and at the peer. The two are independent: if the record can't be written,
// or fail reports no change, the list isn't told but the peer still is.
void KeyExchanges::prv_failKeyExchange(Exchange& exchange, const User& user, State::type state,
                                       Reason::type reason) {
  try {
    Exchange::Update change;
    if (exchange.fail(state, &change)) prv_publish({change});
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to record key exchange failure: " << error.what()
               << "; sending failure message to remote party anyway";
  }
  sendKeyExchangeFailure(user, exchange.externalId, reason);
}

// The name of the check goes to the log alone. The peer gets the default reason of
// prv_failKeyExchange, the same for a bad signature as for a bad tag.
void KeyExchanges::prv_failCheck(const char* check, const Message& message, Exchange& exchange,
                                 const User& user) {
  YUL_LOG(4) << owner_ << ": " << check << " verification failed for " << message.name()
             << "; failing key exchange";
  prv_failKeyExchange(exchange, user);
}

void KeyExchanges::sendKeyExchangeFailure(const User& user, const std::string& externalId,
                                          Reason::type reason) {
  const ProtectionKeyExchangeFailure failure(prv_header(externalId), reason);
  // Where protection isn't possible, the notice is dropped without a word. A notice that can't be
  // sent is only logged, so callers can use this in their error handlers without a result to look
  // at.
  if (!ProtectionManager::isProtectionPossible(core_.profile, user, failure.type())) return;
  const auto outcome = core_.sender.send(failure, user.address());
  if (outcome) return;
  YUL_LOG(3) << owner_ << ": Failed to send key exchange failure to " << user
             << " with reason=" << reason
             << " for externalId=" << yul::string::Hex{externalId.data(), externalId.size()}
             << "; send result=" << outcome.result;
}

void KeyExchanges::cancelKeyExchange(const Exchange::Removed& exchange) {
  // A finished exchange has nothing left to cancel, so the peer hears only of one that was still
  // running. Nothing is written to the store here.
  if (Exchange::isFinishedState(exchange.state)) return;
  sendKeyExchangeFailure(exchange.user, exchange.externalId, Reason::Cancelled);
}

void KeyExchanges::retireAll(const User& user) {
  std::vector<Exchange::Update> changes;
  // Finished exchanges are marked before the active ones are cancelled, so that those cancelled
  // just now aren't taken for old ones. Both steps add to the same list, which is published once.
  // The peers get no message from here.
  Exchange::markFinishedObsolete(core_.db, changes, user.id);
  Exchange::cancelAllActive(core_.db, changes, user.id);
  prv_publish(changes);
}

// Takes the peer's notice into the record. The errors caught here are only logged and never
// answered with another failure, or two sides could go on sending notices to each other.
void KeyExchanges::receiveProtectionKeyExchangeFailure(const EnvelopeIn&,
                                                       const ProtectionKeyExchangeFailure& message,
                                                       const data::UserWithPin& from) try {
  prv_checkKeyExchangeHeader(message, *message.header, from.user);
  auto exchange = Exchange::loadByExternalId(core_.db, from.user, message.header->id);
  Exchange::Update change;
  UiTransaction transaction(core_.db, core_.ui);
  // AuthInvalid is the one reason that leaves the exchange open for another passphrase. AuthFailed
  // ends it as FailedAuthError, and other reasons, such as Cancelled or GeneralFailure, as
  // FailedCancelledRemote.
  if (message.failureReason == Reason::AuthInvalid) {
    if (!exchange.authenticationInvalid(&change)) return;
    // The next passphrase starts from where the first one did.
    const auto prefix = yul::crypto::makeKeyExchangePrefix(*from.user.pin, core_.profile.pin(), 0);
    // AuthInvalid is what an initiator sends, so here the sender's PIN takes the first place, as
    // it did when the exchange was added.
    exchange.updateCrypto({.crypto = {.prefix = prefix}});
  } else {
    const bool isRefused = message.failureReason == Reason::AuthFailed;
    if (!exchange.fail(isRefused ? State::FailedAuthError : State::FailedCancelledRemote,
                       &change)) {
      return;
    }
  }
  prv_publish({change});
  transaction.commit();
} catch (const data::not_found& error) {
  YUL_LOG(4) << owner_ << ": Ignoring " << message.name()
             << " for unknown key exchange: " << error.what();
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Failed to process " << message.name() << ": " << error.what()
             << "; ignoring";
}

// The user's keys are stored: success, and with it protection, is told all at once or not at all.
bool KeyExchanges::prv_finish(Exchange& exchange, const Message& last, const User& peer,
                              const std::string& secret, const std::string& proofKey) try {
  User user(core_.db, peer.id);  // what the packet has changed of him is told already
  // The changes are made on a copy. If something below throws, the caller's exchange still has its
  // earlier state, and the handler can fail it instead of finding it marked as a success.
  auto finished = exchange;
  UiTransaction transaction(core_.db, core_.ui);
  Exchange::Update change;
  // On the responder's side this is the first time that the proof key is saved; the initiator has
  // had it in the record since he sent #3.
  finished.updateCrypto({.crypto = {.proofKey = proofKey}});
  finished.update({}, State::Success, false, &change);
  prv_publish({change});
  user.checkProtectionKeys(core_.db, core_.profile);
  core_.users.process(user);
  owner_.chats->updateChatProtection(user, secret);
  transaction.commit();
  return true;
} catch (const db_error& error) {
  YUL_LOG(4) << owner_ << ": Failed to finalize " << exchange << " for " << last.name()
             << "; failing key exchange: " << error.what();
  prv_failKeyExchange(exchange, peer);
  return false;
}

std::optional<std::string> KeyExchanges::prv_ownOrgId() const {
  auto orgId = data::OrgInfo::load(core_.db).orgId;
  return orgId.empty() ? std::nullopt : std::optional(std::move(orgId));
}

void KeyExchanges::prv_publish(const std::vector<Exchange::Update>& changes,
                               const Exchange* added) {
  constexpr auto list = kmxds::list::userKeyExchange;
  // Changes go out before the addition, so exchanges that a new one has replaced are updated
  // before it appears. The span only views the added exchange, which must live until this call
  // returns.
  sendList(core_.ui, kmxds::ListMessage::listChange, list, changes);
  if (added) sendList(core_.ui, kmxds::ListMessage::listAdd, list, std::span(added, 1));
}

}  // namespace kmx::core
