/*
 * Keeps the public keys of each group's members as groupMembers records, and the user's private
 * keys for plain groups as settings. In a protected group the record holds labels and the keys
 * themselves go to the key store through prv_change; in a plain one the record holds the keys. New
 * keys of members pass through prv_saveKeys, and readers take the record first, then let
 * prv_getKeysFromLabels turn labels into keys. While a Batch is open, changes to the key store
 * wait in it, but records are processed at once. Most failures are logged and answered with false
 * or nothing, while prv_labelsOfMember throws.
 */
#include <algorithm>

#include "groups/common/errors.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/keys/key_labels.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/keys/primitives.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store.h"

// The key pairs of the user, and the records with the members' public keys.
namespace kgx::core {

namespace {

using database::Record;
using utils::MemberKey;
using yul::crypto::crypto_error;
using Use = KeyManager::Use;

// For a member whose PIN reads P, in group 7, the labels end in e_P_7 and s_P_7. As the group is
// part of the name, deleting the pair of one group leaves that of another alone.
MemberKey labelsOf(const Pin& member, std::uint32_t groupId) {
  return {.pin = member,
          .keysAreLabels = true,
          .encryptionKey = makeKeyLabel(Use::Encryption, member, groupId),
          .signingKey = makeKeyLabel(Use::Signing, member, groupId)};
}

// These end in e_P and s_P, without a group. New keys are not saved under them; they serve to
// recognise, read and remove a pair that several groups may still use.
MemberKey sharedLabelsOf(const Pin& member) {
  return {.pin = member,
          .keysAreLabels = true,
          .encryptionKey = makeSharedKeyLabel(Use::Encryption, member),
          .signingKey = makeSharedKeyLabel(Use::Signing, member)};
}

// Those that follow from the PIN: no record can have another secret read and sent.
MemberKey labelsIn(std::uint32_t groupId, const MemberKey& stored) {
  // The stored labels count for this comparison alone. If they are anything but the shared pair,
  // even labels of another member or group, the answer is built from the PIN and groupId and the
  // stored text is ignored.
  const MemberKey shared = sharedLabelsOf(stored.pin);
  return stored == shared ? shared : labelsOf(stored.pin, groupId);
}

// With a source, its times and PINs are kept, so exchanging keys for labels or back does not make
// a record look newer or written by someone else.
Record toRecord(const MemberKey& key, const Record* source = nullptr) {
  auto record = Record::ofBytes(key.pin.text(), key.toBytes());
  if (source) {
    record.time = source->time;
    record.timeReceived = source->timeReceived;
    record.pinAuthor = source->pinAuthor;
    record.pinCreator = source->pinCreator;
  }
  return record;
}

// There are three outcomes: readable bytes give the stored keys or labels, a record of another
// value type gives a member with just its PIN, and bytes that cannot be read give nothing.
std::optional<MemberKey> constructMemberKeys(const Pin& member, const Record& record) try {
  if (record.bytes()) return MemberKey::deserialize(member, *record.bytes());
  YUL_LOG(2) << KeyManager::logName
             << "::prv_constructMemberKeys: member key record has wrong value type";
  return MemberKey{.pin = member};
} catch (const utils::io_error& error) {
  YUL_LOG(2) << KeyManager::logName
             << "::prv_constructMemberKeys: Cannot read keys: " << error.what();
  return {};
}

std::optional<data::Group> loadGroup(database::DatabaseManager& db, std::uint32_t groupId,
                                     const char* operation) {
  auto group = db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << KeyManager::logName << operation << "Can't load Group with id=" << groupId;
  }
  return group;
}

// Turns a sync::exception into false, with the caller's text in the log. An unrelated exception
// passes through.
bool process(sync::SyncQueue& queue, const char* failure) try {
  queue.process();
  return true;
} catch (const sync::exception& error) {
  YUL_LOG(2) << KeyManager::logName << failure << error.what();
  return false;
}

}  // namespace

KeyManager::KeyManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

// In a plain group the use makes no difference: each call draws a new random pair, so the caller
// must keep what it gets. In a protected group the key store is asked for the device's public key,
// which is the same for all groups, and the private key stays empty.
std::optional<crypto::PublicPrivateKeyPair> KeyManager::generateKeyPair(bool isProtected,
                                                                        Use use) try {
  if (!isProtected) return crypto::generateRandomKeyPair();
  crypto::PublicPrivateKeyPair keys;
  use == Use::Signing ? core_.keyStore.signingPublicKey(keys.publicKey)
                      : core_.keyStore.encryptionPublicKey(keys.publicKey);
  return keys;
} catch (const crypto_error& error) {
  YUL_LOG(2) << logName
             << "::prv_generateKeyPair: Can't get public key from keystore: " << error.what();
  return {};
}

bool KeyManager::generateLocalKeyRecords(const data::Group& group, bool isProtected) {
  const Pin& user = core_.profile.pin;
  if (isProtected) {
    auto queue = core_.syncSender.createSyncQueue(group);
    // Labels are enough here, since the keys already lie in the key store. For the user's own PIN,
    // prv_getKeysFromLabels doesn't look at their text but fetches the device's public keys.
    queue.add(tables::groupMembers, toRecord(labelsOf(user, group.id())));
    return process(queue, "::generateLocalKeyRecords: Can't add keys to database: ");
  }
  const auto fail = [](const char* why) {
    YUL_LOG(2) << logName << "::generateLocalKeyRecords: " << why;
    return false;
  };
  const auto signing = generateKeyPair(false, Use::Signing);
  const auto encryption = generateKeyPair(false, Use::Encryption);
  if (!signing || !encryption) return fail("Can't generate key pairs.");
  // The private keys go first. If they can't be written, no public record follows, and the user
  // does not become a member who is unable to sign.
  if (!addPrivateKeys(group, signing->privateKey, encryption->privateKey))
    return fail(" Cannot add keys");
  return addPublicKeys(group.id(), user, signing->publicKey, encryption->publicKey) ||
         fail(" Cannot add public keys");
}

bool KeyManager::addPrivateKeys(const data::Group& group, const std::string& signingKey,
                                const std::string& encryptionKey) {
  // Both keys go through one queue, so a single result stands for the pair.
  auto queue = core_.syncSender.createSyncQueue(group);
  queue.add(tables::settings, Record::ofBytes(keys::signingKey, signingKey));
  queue.add(tables::settings, Record::ofBytes(keys::encryptingKey, encryptionKey));
  return process(queue, "::addPrivateKeys: Can't add key to database: ");
}

bool KeyManager::addPublicKeys(std::uint32_t groupId, const Pin& member,
                               const std::string& signingKey, const std::string& encryptionKey,
                               const utils::PinSet& destinations,
                               const hvx::SendOptions& sendOptions) {
  YUL_LOG(6) << logName << "::addPublicKeys: Adding public keys for member pin=" << member;
  const auto group = loadGroup(core_.db, groupId, "::addPublicKeys: ");
  if (!group) return false;
  const MemberKey key{.pin = member, .encryptionKey = encryptionKey, .signingKey = signingKey};
  // The copy for the destinations holds the keys themselves, also in a protected group, because a
  // label means nothing outside this device's key store. With no destinations, nothing is sent
  // from here.
  if (const auto count = destinations.pins().size()) {
    YUL_LOG(6) << logName << "::addPublicKeys: Sending keys to " << count << " destinations";
    auto queue = core_.syncSender.createSyncQueue(*group);
    queue.add(tables::groupMembers, toRecord(key));
    queue.destinations = destinations;
    queue.sendOptions = sendOptions;
    // A failed sending is logged but does not change the result, which tells whether the keys were
    // saved here.
    process(queue, "::addPublicKeys: Can't send keys to members: ");
  }
  return prv_saveKeys(*group, key);
}

bool KeyManager::createMemberKeyRecord(std::uint32_t groupId, const Record& received) {
  constexpr char operation[] = "::createMemberKeyRecord: ";
  const Pin member = utils::pin::fromString(received.key);
  // An empty Pin stands for a key that could not be read as one. Without this check the record
  // would be saved for nobody.
  if (member == Pin()) {
    YUL_LOG(2) << logName << operation
               << " Could not construct Pin from key=" << utils::escape(received.key);
    return false;
  }
  const auto group = loadGroup(core_.db, groupId, operation);
  if (!group) return false;
  const auto key = constructMemberKeys(member, received);
  if (!key) YUL_LOG(2) << logName << operation << "Cannot get memberKey: pin=" << member;
  // The received record goes along as the source, so that the saved one keeps its times and
  // author.
  return key && prv_saveKeys(*group, *key, &received);
}

bool KeyManager::prv_saveKeys(const data::Group& group, MemberKey key, const Record* source) try {
  // Whatever a received record claims, its contents are taken as keys. Otherwise it could bring
  // labels of its own, which would be stored as if they pointed to keys held here.
  key.keysAreLabels = false;
  if (group.isProtected()) {
    const MemberKey labels = labelsOf(key.pin, group.id());
    // The user's own keys are the device's, so just the labels are recorded for him and the key
    // store is left as it is.
    if (key.pin != core_.profile.pin) {
      // The key store comes before the record: if it throws, no record is made whose labels lead
      // nowhere. In an open Batch these calls merely gather the keys, and a failure shows in
      // Batch::write.
      prv_change(labels.encryptionKey, &key.encryptionKey);
      prv_change(labels.signingKey, &key.signingKey);
    }
    key = labels;
  }
  auto queue = core_.syncSender.createSyncQueue(group);
  // Under this name prv_noteRemoval keeps the time of an earlier removal. It is queued with the
  // new record, because the note ends when the member joins again.
  queue.addKey(tables::settings, keys::removal(key.pin));
  queue.add(tables::groupMembers, toRecord(key, source));
  return process(queue, "::prv_saveKeys: Can't update keys to database: ");
} catch (const crypto_error& error) {
  YUL_LOG(2) << logName << "::prv_saveKeys: Can't add keys to the keystore:" << error.what();
  return false;
}

bool KeyManager::deleteMemberKey(std::uint32_t groupId, const Pin& member,
                                 std::optional<std::uint64_t> removed) {
  // For the user himself just the record goes: the device's keys serve his other protected groups
  // too.
  if (member != core_.profile.pin) {
    const auto record = core_.db.getRecord(groupId, TableId::GroupMembers, member.text());
    const auto stored = record ? constructMemberKeys(member, *record) : std::nullopt;
    // A missing or unreadable record does not end the deletion. There is nothing to find labels or
    // a time in, but deleteRecord still runs and decides the result.
    if (!stored) {
      YUL_LOG(2) << logName
                 << "::deleteMemberKey: Can't get member labels from DB for pin=" << member;
    } else if (const auto group = loadGroup(core_.db, groupId, "::deleteMemberKey: "); !group) {
      // Without the group one can't tell whether keys lie in the key store, so the record stays.
      return false;
    } else {
      if (group->isProtected()) prv_removeLabels(groupId, *stored);
      // This needs the time in the member's record, and so comes before that record is deleted.
      if (removed) prv_noteRemoval(groupId, *record, *removed);
    }
  }
  return core_.db.deleteRecord(groupId, TableId::GroupMembers, member.text());
}

// By a clock that was ahead, it would count for more than a later joining.
void KeyManager::prv_noteRemoval(std::uint32_t groupId, const Record& member, std::uint64_t time) {
  Record removal(keys::removal(utils::pin::fromString(member.key)), "");
  // The time is held down to the present, yet not below the moment after the member's own record.
  // With a record of 1000 and a clock at 5000, a removal at 9000 becomes 5000 and one at 3000
  // stays. If the clock shows 800, 9000 becomes 1001, so the removal still counts as later than
  // the joining.
  removal.time = std::min(time, std::max(utils::nowMs(), member.time + 1));
  core_.syncSender.processRecord(groupId, tables::settings, removal, sync::OpType::Update,
                                 sync::GroupSyncSender::To::Nobody);
}

// Errors of the key store are logged and end here, so the member's record is deleted even if its
// keys could not be.
void KeyManager::prv_removeLabels(std::uint32_t groupId, const MemberKey& stored) try {
  const Pin& member = stored.pin;
  const MemberKey shared = sharedLabelsOf(member);
  std::vector<data::Group> groups;
  // Other groups matter just for the shared pair. For a pair of this group alone the list stays
  // empty, and the search below finds nothing. If the list can't be read, the keys stay, since
  // another group may need them.
  if (stored == shared && !core_.db.readGroups(groups)) {
    YUL_LOG(2) << logName << "::deleteMemberKey: Failed to load list of Groups";
    return;
  }
  // This group is left out because its record still exists at this point. If a member has the
  // shared pair in groups 3 and 5, leaving 3 finds the record of 5 and keeps the keys; leaving 5
  // later finds no other and removes them.
  if (std::ranges::any_of(groups, [&](const data::Group& other) {
        return other.id() != groupId && prv_readMemberKey(other.id(), member) == shared;
      })) {
    YUL_LOG(5) << logName << "::deleteMemberKey: Will not remove keys for pin=" << member
               << " as they are part of another protected group";
    return;
  }
  const MemberKey labels = labelsIn(groupId, stored);
  prv_change(labels.encryptionKey, nullptr);
  prv_change(labels.signingKey, nullptr);
} catch (const crypto_error& error) {
  YUL_LOG(5) << logName
             << "::deleteMemberKey: Can't delete public keys from keystore pin=" << stored.pin
             << ":" << error.what();
}

// Gives the record's contents as they are, without asking the key store, so the caller has to look
// at keysAreLabels before using them as keys.
std::optional<MemberKey> KeyManager::prv_readMemberKey(std::uint32_t groupId, const Pin& member) {
  const auto record = core_.db.getRecord(groupId, TableId::GroupMembers, member.text());
  return record ? constructMemberKeys(member, *record) : std::nullopt;
}

// Only what they signed for this group counts in it.
MemberKey KeyManager::prv_labelsOfMember(std::uint32_t groupId, const Pin& member) {
  // A record that holds keys is refused like a missing one, so verify and sharedSecretWithMember
  // throw for a member of a plain group.
  if (const auto stored = prv_readMemberKey(groupId, member); stored && stored->keysAreLabels)
    return labelsIn(groupId, *stored);
  throw crypto_error("Cannot find keys for pin", -1);
}

std::optional<MemberKey> KeyManager::prv_getKeysFromLabels(std::uint32_t groupId, MemberKey key,
                                                           const char* operation) try {
  if (!key.keysAreLabels) {
    YUL_LOG(7) << logName << "::prv_getKeysFromLabels: labels are already keys";
    return key;
  }
  // The result starts afresh instead of changing key in place, so no label can remain where a key
  // belongs. If either key fails to load, the caller gets nothing rather than half a pair.
  MemberKey resolved{.pin = key.pin};
  if (key.pin == core_.profile.pin) {
    YUL_LOG(6) << logName << "::prv_getLocalKeysFromLabels: Getting local keys from keystore";
    core_.keyStore.encryptionPublicKey(resolved.encryptionKey);
    core_.keyStore.signingPublicKey(resolved.signingKey);
  } else {
    YUL_LOG(6) << logName << "::prv_getKeysFromLabels: Getting remote keys from keystore";
    const MemberKey labels = labelsIn(groupId, key);
    // prv_load looks into an open Batch first, so keys that were added but not yet written are
    // found.
    prv_load(labels.encryptionKey, resolved.encryptionKey);
    prv_load(labels.signingKey, resolved.signingKey);
  }
  return resolved;
} catch (const crypto_error& error) {
  YUL_LOG(3) << logName << operation << "Can't get key from keystore: " << error.what();
  return {};
}

std::optional<MemberKey> KeyManager::getMemberKey(std::uint32_t groupId, const Pin& member) {
  constexpr char operation[] = "::getMemberKey: ";
  if (const auto key = prv_readMemberKey(groupId, member))
    return prv_getKeysFromLabels(groupId, *key, operation);
  YUL_LOG(2) << logName << operation << "Can't get member labels from DB for memberPin=" << member;
  return {};
}

std::optional<Record> KeyManager::prv_getKeyRecordFromLabelRecord(std::uint32_t groupId,
                                                                  const Record& stored) {
  constexpr char operation[] = "::prv_getKeyRecordFromLabelRecord: ";
  const Pin member = utils::pin::fromString(stored.key);
  const auto labelled = constructMemberKeys(member, stored);
  if (!labelled) {
    YUL_LOG(2) << logName << operation << "Can't get memberKey: pin=" << member;
    return {};
  }
  const auto key = prv_getKeysFromLabels(groupId, *labelled, operation);
  if (!key) {
    YUL_LOG(2) << logName << operation << "Can't create a MemberKey from labels" << member;
    return {};
  }
  // What goes out has the keys in place of the labels, but the times and PINs of the stored
  // record.
  auto record = toRecord(*key, &stored);
  // toRecord does not copy this field, so it is carried over separately.
  record.creatorRegistrationId = stored.creatorRegistrationId;
  return record;
}

std::optional<Record> KeyManager::getMemberKeyRecord(std::uint32_t groupId, const Pin& member) {
  if (const auto stored = core_.db.getRecord(groupId, TableId::GroupMembers, member.text()))
    return prv_getKeyRecordFromLabelRecord(groupId, *stored);
  YUL_LOG(5) << logName
             << "::getMemberKeyRecord: Can't get member key record from DB for memberPin="
             << member;
  return {};
}

std::vector<Record> KeyManager::getAllMemberKeyRecords(std::uint32_t groupId) {
  std::vector<Record> stored, records;
  core_.db.getMemberKeyRecords(groupId, stored);
  for (const auto& each : stored) {
    // A member whose keys can't be found is logged and left out, so the answer can be shorter than
    // the list of members.
    if (auto record = prv_getKeyRecordFromLabelRecord(groupId, each))
      records.push_back(std::move(*record));
  }
  return records;
}

}  // namespace kgx::core
