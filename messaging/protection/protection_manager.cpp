/*
 * Builds the parts of protection and makes sure that this installation has key pairs before
 * construction ends. Each part is handed the manager and the same neighbours, so that parts can
 * reach one another through it. The static checks keep no state: they tell from the capabilities
 * of both sides whether protection can be had, and from the message type whether a protected chat
 * needs it.
 */
#include "messaging/protection/protection_manager.h"

#include "messaging/protection/chat_protection.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/protection/pending_messages.h"
#include "messaging/protection/protected_messages.h"
#include "messaging/protection/protection_policy.h"
#include "messaging/protection/secondary_keys.h"
#include "ports/device/init_error.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/master_db.h"
#include "store/profile/profile.h"

namespace kmx::core {

using yul::crypto::crypto_error;
using yul::yul_im::Capabilities;
using yul::yul_im::Message;

namespace {

constexpr auto name = "kmx::core::ProtectionManager";

// Keys that only can't be read now must not be replaced: every peer would lose us.
bool hasKeyPairs(yul::crypto::KeyStore& keys) {
  try {
    std::string key;
    keys.signingPublicKey(key);
    return true;
  } catch (const crypto_error& error) {
    // Only the store's not-found code means that there are no keys. Any other error goes on to
    // prv_requireKeyPairs, which turns it into init_error, so a store that can't be read stops the
    // start and keeps its keys.
    if (error.code() != keys.keyNotFoundCode()) throw;
    return false;
  }
}

}  // namespace

// The parts are built in the order of their declaration and get a manager that is still
// unfinished, so their constructors can't count on later siblings or on the key pairs, which come
// last.
ProtectionManager::ProtectionManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      keyExchanges(std::make_unique<KeyExchanges>(*this, core_)),
      messages(std::make_unique<ProtectedMessages>(*this, core_)),
      pending(std::make_unique<PendingMessages>(*this, core_)),
      chats(std::make_unique<ChatProtection>(*this, core_)),
      policy(std::make_unique<ProtectionPolicy>(*this, core_)),
      secondaryKeys(std::make_unique<SecondaryKeys>(*this, core_)) {
  prv_requireKeyPairs();
}

// Defaulted here, where the parts are complete types; unique_ptr can't delete them with the
// header's forward declarations alone.
ProtectionManager::~ProtectionManager() = default;

void ProtectionManager::prv_requireKeyPairs() try {
  auto& keys = core_.db.keyStore();
  // For a new database the store isn't even asked.
  if (core_.db.isNew() || !hasKeyPairs(keys)) keys.generateKeyPairs();
} catch (const crypto_error& error) {
  YUL_LOG(2) << name << ": Failed to generate protection keys: " << error.what();
  throw init_error("Failed to generate protection keys");
}

bool ProtectionManager::isProtectionPossible(const data::Profile& profile, const data::User& peer,
                                             Message::type messageType) {
  if (data::User::isProtectionSupported(peer, profile)) return true;
  YUL_LOG(4) << name << ": Refusing to send/receive protected " << messageType
             << " when protection not possible; local capabilities="
             << Capabilities::type(profile->clientCapabilities)
             << "; remote capabilities=" << Capabilities::type(peer.capabilities) << "; rejecting";
  return false;
}

void ProtectionManager::requireProtectionPossible(const data::Profile& profile,
                                                  const data::User& peer,
                                                  Message::type messageType) {
  if (!isProtectionPossible(profile, peer, messageType)) {
    throw hvx::not_delivered("Protected messaging not possible");
  }
}

bool ProtectionManager::requiresProtection(Message::type messageType, Message::type innerType) {
  // The inner type counts for an EphemeralMessage alone: one around a TextMessage gives true,
  // whatever the outer type would give.
  switch (messageType == Message::EphemeralMessage ? innerType : messageType) {
    case Message::TextMessage:
    case Message::ConfInvite:
    case Message::ConfAck:
    case Message::ConfJoin:
    case Message::ConfLeave:
    case Message::ConfAllowInvite:
    case Message::ConfAllowInviteResponse:
    case Message::FileTransferBlob:
      return true;
    default:
      return false;
  }
}

std::ostream& operator<<(std::ostream& out, const ProtectionManager&) { return out << name; }

}  // namespace kmx::core
