/*
 * Carries out the operations on groups, members, hellos and contacts that need several stores at
 * once. The stores are base classes that share one connection, so their changes can be joined in a
 * single transaction, as when a group is created or deleted. Much of the data lives in tables that
 * belong to a group, as records found by a key such as a pin. Other parts of the program are told
 * of changes through callbacks. Database failures are mostly logged and answered with false or an
 * empty value, while the constructor, and getGroup on request, pass them on.
 */
#include "groups/storage/database_manager.h"

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/storage/device/member_repair.h"
#include "groups/storage/records/group.h"
#include "runtime/db/transaction.h"
#include "runtime/io/clock.h"
#include "runtime/text/hex.h"
#include "security/kp_crypto.h"

namespace kgx::database {

namespace {

using data::Group;
using yul::db::Transaction;
using yul::pin::Pin;

// Has exactly 64 characters, one for each value of six bits. The mask in
// createGroupAndGenerateUniqueName relies on that.
constexpr std::string_view nameAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// What the messages of a join have room for, without the suffix.
constexpr std::size_t maxNameSize = 255 - 8;

// In the order in which a new group gets them.
constexpr const char* standardTables[] = {tables::memberInfo,
                                          tables::admin,
                                          tables::groupMembers,
                                          tables::notifications,
                                          tables::statusMessage,
                                          tables::server,
                                          tables::pictureCaptions,
                                          tables::pictures,
                                          tables::displaySizes,
                                          tables::pictureFiles,
                                          tables::pictureConversations,
                                          tables::calendar,
                                          tables::settings,
                                          tables::hello,
                                          tables::earlyHello,
                                          tables::favorites,
                                          tables::updates,
                                          tables::joinTime,
                                          tables::inactiveContacts};

// Cuts at the last tilde, so "a~b~1234567" gives "a~b". A name without one comes back whole, since
// rfind then gives npos, and "~1234567" gives an empty text.
std::string withoutSuffix(const std::string& uniqueName) {
  return uniqueName.substr(0, uniqueName.rfind('~'));
}

}  // namespace

// Connection has to be the first base, because the stores are handed connection() while they are
// built. Bases are built in the order of the class declaration, whatever the order of this list.
// If the settings can't be read, the error is logged and thrown on, and there is no manager.
DatabaseManager::DatabaseManager(const Neighbours& neighbours, Callbacks callbacks, Options options)
    : Connection(neighbours.sqlite, options.file, std::move(options.database)),
      SharedDatabase(connection(), neighbours.profile),
      ChatStore(connection()),
      GeneralDatabase(connection(), neighbours.profile),
      ConversationStore(connection()),
      ContactStore(connection(), neighbours.profile),
      RestoreStore(connection()),
      UnsentMessageStore(connection()),
      InvitationDatabase(connection(), neighbours.profile, neighbours.crypto),
      profile_(neighbours.profile),
      crypto_(neighbours.crypto),
      callbacks_(std::move(callbacks)),
      picturesDirectory_(std::move(options.picturesDirectory)),
      picturesDirectoryMode_(options.picturesDirectoryMode) {
  try {
    readSettings();
  } catch (const yul::db::db_error& e) {
    YUL_LOG(2) << managerName << "::prv_readSettings: " << e.what();
    throw;
  }
  profiler_.log("ready");
}

// Starts over with an empty database. The order matters: pending messages go while the database is
// still open, the files are deleted only after it is closed, and the list of groups is cleared
// before a new database is made.
void DatabaseManager::eraseAndRestartDatabase() {
  const auto log = [](const char* step) {
    YUL_LOG(5) << managerName << "::eraseAndRestartDatabase: " << step;
  };
  log("erasing pending KGXD messages");
  callbacks_.erasePendingMessages({});
  log("closing database connection");
  // Copied now, because database() throws once prv_close has run.
  const std::filesystem::path file = database().file();
  prv_forgetTables();
  prv_close();
  log("deleting database files");
  try {
    std::filesystem::remove(file);
    // The journal is often not there, and removing a missing file is not an error.
    std::filesystem::remove(file.native() + "-journal");
  } catch (const std::filesystem::filesystem_error& e) {
    YUL_LOG(2) << managerName
               << "::prv_eraseDatabaseFiles: Error deleting KGX data files: " << e.what();
  }
  log("informing UI all groups are deleted");
  callbacks_.groupListCleared();
  log("restarting and recreating database");
  prv_open();
}

// Groups

std::optional<Group> DatabaseManager::createGroupAndGenerateUniqueName(
    const std::string& displayName, const std::string& description) {
  std::string suffix;
  try {
    // Seven bytes become seven characters. With the tilde that makes the 8 that maxNameSize leaves
    // room for.
    crypto_.randomBytes(7, suffix);
  } catch (const yul::crypto::crypto_error& e) {
    YUL_LOG(2) << managerName << "::createGroupAndGenerateUniqueName: " << e.what();
    return {};
  }
  // Keeps the low six bits: byte 65 gives 1, a "B". As 256 is a multiple of 64, random bytes give
  // each character equally often, and the mask keeps the index in range even where char is signed.
  for (char& c : suffix) c = nameAlphabet[c & 63];
  std::string uniqueName = displayName;
  // Only the unique name is shortened, to 247 bytes; the display name is passed on as it was
  // given.
  utils::truncateUtf8(uniqueName, maxNameSize);
  return prv_createGroup("::createGroupAndGenerateUniqueName: ", uniqueName + '~' + suffix,
                         displayName, description, 0);
}

std::optional<Group> DatabaseManager::createGroupFromUniqueName(
    const std::string& uniqueName, const std::string& description, std::int64_t availability,
    const std::optional<std::string>& displayName) {
  // Without a display name, the part of the unique name before the last tilde is used. If the
  // result is empty, as for "~1234567", no group is made.
  const std::string name = displayName.value_or(withoutSuffix(uniqueName));
  if (name.empty()) {
    YUL_LOG(2) << managerName << "::createGroupFromUniqueName: couldn't generate unique display "
               << "name from unique name";
    return {};
  }
  return prv_createGroup("::createGroupFromUniqueName: ", uniqueName, name, description,
                         availability);
}

// Both ways to create a group end here. The group and its tables belong to one transaction, so a
// failure in either leaves before the commit, is logged under the name of the operation, and gives
// an empty answer.
std::optional<Group> DatabaseManager::prv_createGroup(const char* operation,
                                                      const std::string& uniqueName,
                                                      const std::string& displayName,
                                                      const std::string& description,
                                                      std::int64_t availability) {
  return orElse(std::optional<Group>(), Failure(2, operation), [&] {
    Transaction transaction(database());
    const Group group(*this, *this, uniqueName, displayName, description, availability,
                      picturesDirectory_, picturesDirectoryMode_);
    createStandardTables(group.id());
    transaction.commit();
    YUL_LOG(5) << managerName << operation << "created " << group;
    return std::optional(group);
  });
}

// Opens no transaction of its own; prv_createGroup calls it inside one.
void DatabaseManager::createStandardTables(std::uint32_t groupId) {
  for (const char* name : standardTables) prv_createTable(groupId, name);
}

// A group that doesn't exist and a failed read both give an empty answer. A caller that must tell
// them apart sets rethrow and gets the exception.
std::optional<Group> DatabaseManager::getGroup(const std::string& uniqueName, bool rethrow) try {
  auto group = prv_readGroupByName(uniqueName);
  if (!group) {
    YUL_LOG(6) << managerName << "::getGroup: cannot find group with name=" << uniqueName;
  }
  return group;
} catch (const yul::db::db_error& e) {
  YUL_LOG(2) << managerName << "::getGroup: " << e.what();
  if (rethrow) throw;
  return {};
}

std::optional<Group> DatabaseManager::getGroupByUri(const std::string& uri) {
  // An id of 0 means that the uri names no group.
  if (const std::uint32_t id = Group::getGroupIdFromUri(uri)) return readGroup(id);
  YUL_LOG(5) << managerName << "::getGroupByUri: Bad uri: " << uri;
  return {};
}

// Members are listed and told first, while the database still knows them; if the list can't be
// read, nothing is deleted. Everything stored about the group then goes in one transaction, and
// the answer is whether that was committed.
bool DatabaseManager::deleteGroup(const Group& group, bool notifyMembers) {
  const std::uint32_t id = group.id();
  YUL_LOG(5) << managerName << "::deleteGroup: delete all group records for group id=" << id
             << (notifyMembers ? " - DO" : " - DO NOT") << " notify members we are leaving";
  if (notifyMembers) {
    utils::PinSet pins;
    if (!listGroupMemberPins(id, pins, true)) return false;
    for (const auto& pin : pins.pins()) callbacks_.sendKickMessage(id, pin);
  }
  // Optional, unlike the other callbacks used here. It runs before the transaction, so it doesn't
  // tell whether the deletion succeeded.
  if (callbacks_.groupRemoved) callbacks_.groupRemoved(group.uri());
  return succeeds(Failure(2, "::deleteGroup: error deleting group with groupId=", id, ": "), [&] {
    Transaction transaction(database(), true);
    prv_deleteGroup(id);
    callbacks_.erasePendingMessages(id);
    prv_deleteSentGroupInvitations(group.uri());
    prv_deleteQuestionableGroupMembers(id);
    prv_deleteConversations(id);
    // These two report a failure by their answer. The exception turns it into one that skips the
    // commit and reaches succeeds, which logs it and returns false.
    if (!deleteMembershipRequest(id) || !data::MemberRepair::remove(*this, id)) {
      throw yul::db::db_error("cannot delete its member requests");
    }
    transaction.commit();
  });
}

std::string DatabaseManager::getCustomGroupIconPath(std::uint32_t groupId) {
  const auto record = getRecord(groupId, tables::settings, keys::customGroupIconPath);
  if (!record || !record->text()) return {};
  // Only the last part of the path counts: "a/b/icon.png" becomes "icon.png", looked up in the
  // group's own directory. A path that ends in a slash has an empty last part, and "." and ".."
  // count as names for filename(), so the next line refuses all three.
  const auto name = std::filesystem::path(*record->text()).filename();  // any member may write it
  if (name.empty() || name == "." || name == "..") return {};
  return picturesDirectory_ / std::to_string(groupId) / name;
}

// With cutAtTilde, names that differ only in their suffix get the same hash. SHA-256 gives 64 hex
// digits, of which the first 30 are kept, which is 120 bits.
std::string DatabaseManager::getHashedName(const std::string& name, bool cutAtTilde) {
  std::string digest, text;
  crypto_.sha256(cutAtTilde ? withoutSuffix(name) : name, digest);
  yul::string::hex::encode(text, digest);
  return text.substr(0, 30);
}

// Members

void DatabaseManager::setSelfJoinTimeForGroup(std::uint32_t groupId) {
  Record joined(profile_.pin.text(), "");
  // Nothing older is news. By a clock that is ahead, that would be all that comes next.
  const auto network = yul::io::WallClock::network();
  // The network's time is used only if the device is more than a minute ahead: five minutes ahead
  // is corrected, thirty seconds is not. A clock that is behind, or a network time that isn't
  // known, leaves the record's own time.
  if (network && yul::io::WallClock::now() > *network + std::chrono::minutes(1))
    joined.time = network->count();
  check(createRecord(groupId, tables::joinTime, joined), 2,
        "::setSelfJoinTimeForGroup: failed to insert record");
}

bool DatabaseManager::hasGroupMemberRecord(std::uint32_t groupId, const Pin& pin) {
  return hasRecord(groupId, TableId::GroupMembers, pin.text());
}

// A member has several records in this table, with keys made of the pin, a slash and a letter,
// such as "0000000b/T".
void DatabaseManager::deleteMemberInfoTempName(const Pin& pin, std::uint32_t groupId) {
  check(deleteRecord(groupId, TableId::MemberInfo, pin.text() + "/T"), 2,
        "::deleteMemberInfoTempName: Failed to delete temp ");
}

// The table is keyed by pin, so this goes through all its records and compares the stored bytes
// with the id in the same encoding. The first match wins, and an empty Pin means that there was
// none.
Pin DatabaseManager::findPinByRegistrationId(std::uint32_t groupId, std::int64_t registrationId) {
  const std::string wanted = utils::fromUint64(registrationId);
  Records records;
  getRecords(groupId, TableId::MemberInfo, records);
  for (const auto& record : records) {
    if (record.key.ends_with("/R") && record.bytes() && *record.bytes() == wanted) {
      // The key is the pin's eight characters and then "/R".
      return utils::pin::fromString(record.key.substr(0, 8));
    }
  }
  return {};
}

// Adds to the list without clearing it. A group without former members answers true; false means
// that the records couldn't be loaded.
bool DatabaseManager::listFormerGroupMembers(std::uint32_t groupId,
                                             std::vector<data::GroupContactInactive>& members) {
  Records records;
  if (!check(getRecords(groupId, tables::inactiveContacts, records), 2,
             "::listFormerGroupMembers: could not load the records of group ", groupId)) {
    return false;
  }
  for (const auto& record : records) {
    const Pin pin = utils::pin::fromString(record.key);
    // The time is stored as text. If it is missing or not a number it becomes 0, and the member is
    // still listed.
    const auto time =
        record.text() ? utils::toNumberOr<std::uint64_t>(*record.text(), 0) : std::uint64_t{0};
    members.push_back({getContactURI(groupId, pin), time});
    YUL_LOG(7) << managerName << "::listInactiveGroupContacts: pin=" << pin
               << " timestamp=" << time;
  }
  YUL_LOG(6) << managerName << "::listInactiveGroupContacts: found " << members.size()
             << " former members";
  return true;
}

// The time is kept for the pin alone, whatever the group; the group is needed only for the uri.
// Empty when there is no such time.
std::optional<data::GroupContactInactive> DatabaseManager::getContactOutOfCoverage(
    std::uint32_t groupId, const Pin& pin) {
  const auto time = getOutOfCoverageTime(pin);
  if (!time) return {};
  return data::GroupContactInactive{getContactURI(groupId, pin), *time};
}

// Hellos

bool DatabaseManager::hasHello(const Pin& pin, std::uint32_t groupId) {
  return hasRecord(groupId, tables::hello, pin.text());
}

// The text of the record tells the states apart: "InProgress" here, empty once completed. hasHello
// is true for both.
bool DatabaseManager::setHelloInProgress(const Pin& pin, std::uint32_t groupId) {
  return prv_setHello("::setHelloInProgress: ", pin, groupId, "InProgress");
}

bool DatabaseManager::setHelloCompleted(const Pin& pin, std::uint32_t groupId) {
  return prv_setHello("::setHelloCompleted: ", pin, groupId, "");
}

// Updates the record if there is one and creates it otherwise, so a hello can change state in
// either direction. The result is the answer of that write.
bool DatabaseManager::prv_setHello(const char* operation, const Pin& pin, std::uint32_t groupId,
                                   const std::string& text) {
  const bool exists = hasHello(pin, groupId);
  Record record(pin.text(), text);
  return check(exists ? updateRecord(groupId, tables::hello, record)
                      : createRecord(groupId, tables::hello, record),
               6, operation, exists ? "Error updating" : "Error creating",
               " hello with key pin=", pin, " in database for groupId=", groupId);
}

bool DatabaseManager::deleteHello(const Pin& pin, std::uint32_t groupId) {
  return check(deleteRecord(groupId, tables::hello, pin.text()), 2,
               "::deleteHello: Error deleting hello with key pin=", pin,
               " in database for groupId=", groupId);
}

void DatabaseManager::addEarlyHello(const Pin& pin, std::uint32_t groupId) {
  check(createRecord(groupId, tables::earlyHello, Record(pin.text(), "")), 2,
        "::addEarlyHello: Error creating hello with key pin=", pin,
        " in database for groupId=", groupId);
}

// More than a question: it creates the table if the group has none, and deletes hellos that have
// expired. A table made just now is empty, so the answer is false.
bool DatabaseManager::getEarlyHello(const Pin& pin, std::uint32_t groupId) {
  constexpr std::uint64_t lifetime = 604800000;  // a week
  if (!getTableId(groupId, tables::earlyHello)) {
    createTable(groupId, tables::earlyHello);
    return false;
  }
  // Has to come before the check, or a hello older than a week would still count. The lifetime is
  // 7 * 24 * 60 * 60 * 1000 milliseconds.
  deleteExpiredRecords(groupId, tables::earlyHello, utils::certainNowMs() - lifetime);
  return hasRecord(groupId, tables::earlyHello, pin.text());
}

void DatabaseManager::deleteEarlyHello(const Pin& pin, std::uint32_t groupId) {
  check(deleteRecord(groupId, tables::earlyHello, pin.text()), 2,
        "::deleteEarlyHello: Error deleting hello with key pin=", pin,
        " in database for groupId=", groupId);
}

// The epoch is kept in a second table, whose name is a prefix followed by that of the
// conversation's table.
bool DatabaseManager::deleteConversationEpoch(std::uint32_t groupId, const std::string& table) {
  return deleteRecord(groupId, tables::metadata + table, keys::epoch);
}

// Contacts

utils::Uri DatabaseManager::getContactURI(std::int64_t registrationId) {
  // A registration id of 0 stands for none and isn't looked up. The empty Uri returned at the end
  // has no type, which is how the overload below notices it.
  if (const auto id = registrationId ? getKGXContactId(registrationId) : std::nullopt) {
    return utils::Uri::contact(*id);
  }
  YUL_LOG(5) << managerName << "::getContactURI(regId): Cannot get a contactUri for "
             << registrationId;
  return {};
}

// Prefers the contact, which is the same in all groups, and falls back on a uri made of pin and
// group, so there is always an answer. An empty pin is logged but goes the same way.
utils::Uri DatabaseManager::getContactURI(std::uint32_t groupId, const Pin& pin) {
  if (pin == Pin()) YUL_LOG(5) << managerName << "::getContactURI(g/p): Empty Pin.";
  if (const std::int64_t id = getRegistrationIdFromPin(groupId, pin)) {
    const auto uri = getContactURI(id);
    if (uri.type()) return uri;
    YUL_LOG(2) << managerName << "::getContactURI(g/p): MI/R found, but no contact.";
  }
  return utils::Uri::member(pin, groupId);
}

// Like getContactURI, but a registration id that came with the message goes before the one stored
// for the pin, and a missing contact may be created.
utils::Uri DatabaseManager::getCreatorUri(std::uint32_t groupId, const Pin& pin,
                                          std::int64_t registrationId) {
  const std::int64_t id = registrationId ? registrationId : getRegistrationIdFromPin(groupId, pin);
  auto contactId = id ? getKGXContactId(id) : std::nullopt;
  // Creates a contact only if the caller gave an id and the group has one for this pin too. The
  // two needn't be equal; the contact gets the caller's.
  if (!contactId && registrationId && getRegistrationIdFromPin(groupId, pin)) {
    // Stands in until something newer is known, and that is everything.
    createKGXContact({.registrationId = registrationId,
                      .registrationIdTime = 3,
                      .pin = {},
                      .nameTime = 3,
                      .avatarTime = 3});
    // Read again, because the creation may have failed. Then there is still no id, the log shows
    // 0, and the uri of the member is used.
    contactId = getKGXContactId(registrationId);
    YUL_LOG(5) << managerName << "::prv_getContactUri(g/recInfo): Creating KGXContact, contactId="
               << contactId.value_or(0);
  }
  const auto uri = contactId ? utils::Uri::contact(*contactId) : utils::Uri::member(pin, groupId);
  YUL_LOG(6) << managerName << "::prv_getContactUri(g/recInfo): Uri: " << uri;
  return uri;
}

}  // namespace kgx::database
