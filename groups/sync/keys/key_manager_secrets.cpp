/*
 * Handles the symmetric keys of protected groups, passes them on in a join, and signs and verifies
 * messages. prv_change and prv_load stand between callers and the key store: with an open Batch
 * they work on its waiting changes, otherwise on the store directly. In a join, the inviter calls
 * createJoinKeyExchange and the joiner saveSymmetricKeyFromExchange, and both derive the same keys
 * from the same inputs. Messages of protected groups are signed and verified in the key store,
 * those of plain ones with keys from the records. Failures are thrown as crypto_error, except in
 * Batch::write.
 */
#include <boost/algorithm/hex.hpp>

#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "groups/sync/keys/key_labels.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/keys/primitives.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/key_store/key_store.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"
#include "security/secret.h"
#include "security/shared_values.h"

// The keys of protected groups, and signatures.
namespace kgx::core {

namespace {

using yul::crypto::Secret;

// The code -1 marks a refusal made here. As it does not return, functions with a result can end in
// it.
[[noreturn]] void refuse(const char* why) { throw yul::crypto::crypto_error(why, -1); }

}  // namespace

// The changes are cleared once the key store has taken them; after an error they wait until the
// Batch ends. It stays open after writing and can gather more. Batches must not be nested: an
// inner one would discard the outer one's changes and close it. The crypto_error becomes a
// db_error, so callers can treat it like a failed write to the database.
void KeyManager::Batch::write() try {
  if (!keys_.changes_->empty()) keys_.core_.keyStore.change(*keys_.changes_);
  keys_.changes_->clear();
} catch (const yul::crypto::crypto_error& error) {
  throw yul::db::db_error(error.what());
}

void KeyManager::prv_change(const std::string& label, const std::string* key) {
  if (changes_) {
    // An entry without a key means that the label is to be removed, while no entry means that it
    // is unchanged. The last change wins: a key stored and then removed in one Batch leaves an
    // empty entry, not the key.
    auto& change = (*changes_)[label];
    change.reset();
    if (key) change.emplace() = *key;
  } else {
    key ? core_.keyStore.store(label, *key) : core_.keyStore.remove(label);
  }
}

void KeyManager::prv_load(const std::string& label, std::string& key) {
  // What waits in the Batch hides what the key store has. A label whose removal is waiting is
  // refused, although its key is still in the store.
  if (!changes_ || !changes_->contains(label)) return core_.keyStore.load(label, key);
  const auto& changed = changes_->at(label);
  if (!changed) refuse("The key has gone");
  key = *changed;
}

void KeyManager::generateSymmetricKey(const data::Group& group) {
  if (!group.isProtected()) {
    YUL_LOG(2) << logName << "::generateSymmetricKey: group is not protected=" << group;
    refuse("Group is not protected");
  }
  core_.keyStore.generateSymmetricKey(makeSymmetricKeyLabel(group.uniqueName()));
}

std::string KeyManager::loadSymmetricKey(const data::Group& group) {
  std::string key;
  prv_load(makeSymmetricKeyLabel(group.uniqueName()), key);
  return key;
}

void KeyManager::storeSymmetricKey(const data::Group& group, const std::string& key) {
  YUL_LOG(5) << logName << " Received new symmetric key: " << group;
  // An empty key would take the place of the one in use, and the group's messages could no longer
  // be read.
  if (key.empty()) refuse("Empty key");
  prv_change(makeSymmetricKeyLabel(group.uniqueName()), &key);
}

void KeyManager::updateSymmetricKeyFromRecord(std::uint32_t groupId,
                                              const database::Record& record) {
  constexpr char operation[] = "::updateSymmetricKeyFromRecord: ";
  YUL_LOG(6) << logName << operation;
  // The group is read for its unique name, since the label is made from that and not from the id.
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << operation << "Can't load group=" << groupId;
    refuse("Can't load group");
  }
  if (!record.bytes()) {
    YUL_LOG(2) << logName << operation << "member key record has wrong value type";
    refuse("Can't get key from record");
  }
  storeSymmetricKey(*group, *record.bytes());
}

// What both sides of a join derive from its secret.
struct KeyManager::JoinKeys {
  // The sum of its parts: bytes 0 to 31 are the wrapping key, 32 to 63 the confirmation key, and
  // 64 to 71 begin the iv.
  static constexpr std::size_t size = 72;

  // A view into derived, valid as long as this object lives.
  std::string_view wrappingKey() const { return std::string_view(derived).substr(0, 32); }
  std::string confirmationKey() const { return derived.substr(32, 32); }
  // Eight derived bytes and eight zeros make 16.
  std::string iv() const { return derived.substr(64).append(8, '\0'); }

  Secret derived;
};

KeyManager::JoinKeys KeyManager::prv_findSymmetricComponents(const std::string& uniqueName,
                                                             const Pin& inviter, const Pin& joiner,
                                                             const std::string& secret) const {
  // The prefix ties the keys to this inviter, joiner and group. Both sides must pass the PINs in
  // the same roles: if they are swapped, the derived keys no longer match.
  const auto prefix = yul::crypto::makeGroupPrefix(inviter, joiner, uniqueName, {}, {},
                                                   yul::crypto::PrefixFlags::None);
  Secret input;
  // With the full length reserved, appending needs no larger buffer and so does not copy the
  // secret once more.
  input.reserve(prefix.size() + secret.size());
  JoinKeys keys;
  core_.crypto.deriveKey(yul::crypto::shared::groupJoinLabel, input.append(prefix).append(secret),
                         JoinKeys::size, keys.derived);
  YUL_LOG(6) << logName << "::prv_findSymmetricComponents:\nInviter: " << inviter
             << "\nJoiner: " << joiner
             << "\nSecret: *sensitive*\nPrefix: " << yul::string::Hex{prefix.data(), prefix.size()}
             << "\nDerived: *sensitive*";
  return keys;
}

KeyManager::JoinKeyExchange KeyManager::createJoinKeyExchange(const std::string& uniqueName,
                                                              const Pin& inviter, const Pin& joiner,
                                                              const std::string& secret) {
  const JoinKeys keys = prv_findSymmetricComponents(uniqueName, inviter, joiner, secret);
  Secret groupKey;
  // Read from the key store itself, so a group key still waiting in an open Batch is not the one
  // that is sent.
  core_.keyStore.load(makeSymmetricKeyLabel(uniqueName), groupKey);
  JoinKeyExchange exchange{keys.confirmationKey(), {}};
  core_.crypto.encrypt(keys.wrappingKey(), groupKey, keys.iv(), exchange.encryptedGroupKey);
  return exchange;
}

std::string KeyManager::saveSymmetricKeyFromExchange(const std::string& uniqueName,
                                                     const Pin& inviter, const Pin& joiner,
                                                     const std::string& secret,
                                                     const std::string& encryptedGroupKey) {
  const JoinKeys keys = prv_findSymmetricComponents(uniqueName, inviter, joiner, secret);
  Secret groupKey;
  core_.crypto.decrypt(keys.wrappingKey(), encryptedGroupKey, keys.iv(), groupKey);
  // Reached once decryption has succeeded; if that throws, the earlier key stays. The key is
  // stored at once, not through prv_change, and so does not wait for an open Batch.
  core_.keyStore.store(makeSymmetricKeyLabel(uniqueName), groupKey);
  YUL_LOG(5) << logName << ": New symmetric key saved for group";
  // It equals the inviter's confirmation key if both sides derived from the same name, PINs and
  // secret.
  return keys.confirmationKey();
}

std::string KeyManager::sign(std::string_view prefix, std::string_view data) {
  std::string s, r;
  // The key store gives s before r, but the signature is put together as r, then s. verify relies
  // on that order.
  core_.keyStore.sign(prefix, data, s, r);
  return r + s;
}

bool KeyManager::verify(std::uint32_t groupId, const Pin& member, std::string_view prefix,
                        std::string_view data, std::string_view signature) {
  // Of a signature of 8 bytes, the first 4 are r and the last 4 are s; the key store takes s
  // first. It gets a label instead of a key, so the member's key must have been written, not just
  // added to an open Batch.
  const std::size_t half = signature.size() / 2;
  return core_.keyStore.verify(signature.substr(half), signature.substr(0, half), prefix, data,
                               prv_labelsOfMember(groupId, member).signingKey);
}

std::string KeyManager::sharedSecretWithMember(std::uint32_t groupId, const Pin& member) {
  std::string secret;
  core_.keyStore.sharedSecret(prv_labelsOfMember(groupId, member).encryptionKey, secret);
  return secret;
}

// Nobody checks what it signs, so that any key will do.
const std::string& KeyManager::prv_grouplessSigningKey() try {
  // The key is found on first use and then kept, so later signatures use the same one. The one
  // from the options comes first, and a random one is drawn if that is empty.
  if (grouplessSigningKey_.empty())
    grouplessSigningKey_ = boost::algorithm::unhex(options.grouplessSigningKey);
  if (grouplessSigningKey_.empty()) {
    if (auto keys = crypto::generateRandomKeyPair()) grouplessSigningKey_ = keys->privateKey;
  }
  return grouplessSigningKey_;
} catch (const boost::algorithm::hex_decode_error&) {
  refuse("Cannot find privateSigningKey");
}

std::string KeyManager::signUnprotected(std::uint32_t groupId, std::string_view data) {
  Secret key;
  if (!groupId) {
    key = prv_grouplessSigningKey();
  } else if (!core_.db.readMemberPrivateSigningKey(groupId, key)) {
    YUL_LOG(2) << logName
               << "::signUnprotected: Can't load privateSigningKey for groupID=" << groupId;
    refuse("Cannot find privateSigningKey");
  }
  // calculateMessageSignature logs its error and gives nothing, which is turned into an exception
  // here.
  if (auto signature = crypto::calculateMessageSignature(key, data)) return std::move(*signature);
  YUL_LOG(2) << logName << "::signUnprotected: Can't sign for groupID=" << groupId;
  refuse("Cannot sign");
}

bool KeyManager::verifySignature(std::uint32_t groupId, const Pin& member, std::string_view data,
                                 std::string_view signature) {
  // The signing key is used just as the record has it, so this is for plain groups: in a protected
  // one it would be a label. A wrong signature gives false, while a missing record or a signature
  // of the wrong length throws.
  if (const auto key = prv_readMemberKey(groupId, member))
    return crypto::verifyMessageSignature(key->signingKey, data, signature);
  YUL_LOG(2) << logName << "::verifySignature: Cannot get keys for group=" << groupId
             << " Pin=" << member;
  refuse("Cannot find keys for pin");
}

}  // namespace kgx::core
