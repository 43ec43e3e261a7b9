#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "groups/common/member_set.h"
#include "groups/common/pin_set.h"
#include "groups/storage/access_interface.h"
#include "groups/storage/records/database_group_table.h"

namespace kgx::core {
struct Profile;
}

namespace kgx::database {

class Connection;

// A key, or all that begin with one text and end with another.
struct KeyPattern {
  static KeyPattern startingWith(std::string start) { return {std::move(start), ""}; }

  std::string start;
  std::optional<std::string> end = {};  // without it, the start is the whole key
};

// What the members of a group share: records in named tables. Unless a line says otherwise, a
// failure of the database is logged, and the answer is false, 0 or empty. Lists are added to, not
// cleared.
class SharedDatabase : public AccessInterface {
 public:
  using Records = std::vector<Record>;
  using TableNames = std::vector<std::pair<std::string, std::uint32_t>>;  // with their ids
  struct GroupChanges {
    std::optional<std::string> displayName = {};
    std::optional<std::string> description = {};
    std::optional<std::int64_t> availability = {};
  };
  // Records between two others in time, at most so many of those next to them, or of the newest.
  struct Range {
    bool oldestFirst = false;
    std::optional<std::string> after = {};  // keys
    std::optional<std::string> before = {};
    std::optional<std::uint32_t> limit = {};
  };
  struct RegistrationIdInfo {
    std::uint32_t groupId;
    std::int64_t registrationId;
    std::uint64_t time;
    yul::pin::Pin pin;
  };

  SharedDatabase(Connection& db, const core::Profile& profile) : db_(db), profile_(profile) {}

  const yul::pin::Pin& localPin() const override;

  // Groups
  std::uint32_t getNumberOfGroups();
  bool readGroupIds(std::vector<std::uint32_t>& ids);
  bool readGroups(std::vector<data::Group>& groups) override;
  std::optional<data::Group> readGroup(std::uint32_t groupId);
  std::optional<data::Group> readGroupByServerId(const std::string& serverGroupId);
  std::string readGroupDisplayName(std::uint32_t groupId);
  bool updateGroup(std::uint32_t groupId, const GroupChanges& changes);

  // Tables
  std::uint32_t createTable(std::uint32_t groupId, const std::string& name);  // its id
  std::uint32_t getTableId(std::uint32_t groupId, std::string_view name);     // 0: there is none
  bool tableExists(std::uint32_t groupId, const std::string& name);
  bool findTablesLike(std::uint32_t groupId, const std::string& prefix, TableNames& tables);
  std::uint32_t getTableSize(std::uint32_t groupId, Table table);
  bool clearGroupTable(std::uint32_t groupId, Table table);  // both: true also when there is none
  bool deleteGroupTable(std::uint32_t groupId, Table table);
  // The table with its records, or only those that are newer.
  std::optional<DatabaseGroupTable> getTable(std::uint32_t groupId, const std::string& name,
                                             std::optional<std::uint64_t> newerThan = {});

  // Records. Those that are written are stamped with the time and the user, where they have none.
  bool hasRecord(std::uint32_t groupId, Table table, const std::string& key) override;
  std::optional<Record> getRecord(std::uint32_t groupId, Table table,
                                  const std::string& key) override;
  bool getRecords(std::uint32_t groupId, Table table, Records& records);
  bool getRecords(std::uint32_t groupId, Table table, const std::vector<std::string>& keys,
                  Records& records);
  bool getRecordsInRange(std::uint32_t groupId, Table table, const Range& range, Records& records);
  std::optional<Record> getLatestTaskItemRecord(std::uint32_t groupId, Table table);  // the newest
  yul::pin::Pin findRecordCreatorPin(std::uint32_t groupId, Table table, const std::string& key);
  bool createRecord(std::uint32_t groupId, Table table, Record& record);
  bool createRecord(std::uint32_t groupId, Table table, Record&& record) {
    return createRecord(groupId, table, record);
  }
  bool updateRecord(std::uint32_t groupId, Table table, Record& record);
  bool updateRecord(std::uint32_t groupId, Table table, Record&& record) {
    return updateRecord(groupId, table, record);
  }
  bool deleteRecord(std::uint32_t groupId, Table table, const std::string& key);
  // Those as old as that or older; answers how many went.
  std::uint32_t deleteExpiredRecords(std::uint32_t groupId, Table table, std::uint64_t time);
  std::uint32_t deleteRecordsOlderThan(std::uint32_t groupId,
                                       const std::vector<std::uint32_t>& tableIds,
                                       std::uint64_t time);  // the same, but only older ones

  // Members
  bool isMemberInGroup(std::uint32_t groupId, const yul::pin::Pin& pin,
                       bool withRegistrationId = false);
  bool isMemberInAnyGroup(const yul::pin::Pin& pin);
  bool isMemberAdmin(std::uint32_t groupId, const yul::pin::Pin& pin);
  int getNumAdmins(std::uint32_t groupId) override;
  bool listGroupMemberPins(std::uint32_t groupId, utils::PinSet& pins, bool withUser);
  bool listMembers(std::uint32_t groupId, utils::MemberSet& members);
  std::string getContactNameFromPinOrNothing(std::uint32_t groupId, const yul::pin::Pin& pin);
  std::int64_t getRegistrationIdFromPin(std::uint32_t groupId, const yul::pin::Pin& pin);
  // For each registration id in any group, where it was seen last.
  bool getRegistrationIdInfo(std::vector<RegistrationIdInfo>& found);
  // Of all groups in which this account is a member, the newest record first.
  std::vector<RegistrationIdInfo> findMemberships(std::int64_t registrationId);
  // Whether it is one under this PIN in another group.
  bool isMemberElsewhere(std::int64_t registrationId, const yul::pin::Pin& pin,
                         std::uint32_t groupId);
  // All that are said to have this account, members or not.
  std::vector<RegistrationIdInfo> findHolders(std::uint32_t groupId, std::int64_t registrationId);
  bool getMemberKeyRecords(std::uint32_t groupId, Records& records);
  bool readMemberPrivateSigningKey(std::uint32_t groupId, std::string& key);
  bool readMemberPrivateEncryptingKey(std::uint32_t groupId, std::string& key);
  bool deleteFormerGroupMember(std::uint32_t groupId, const yul::pin::Pin& pin);
  std::uint64_t getSelfJoinTimeForGroup(std::uint32_t groupId);  // 0: unknown

  // Unread marks: records by the URI of what is unread. In them a time of receipt counts what else
  // happened there.
  void markNotificationsSeen(std::uint32_t groupId, const std::string& key, bool isPrefix,
                             bool seen);
  // Group 0: of all groups.
  std::uint32_t getUnseenUpdatesContributorCount(std::uint32_t groupId, const std::string& uri,
                                                 bool isPrefix);
  bool clearUnseenUpdatesContributors();

 protected:
  ~SharedDatabase() = default;

  // All these throw yul::db::db_error.
  std::uint32_t prv_tableId(std::uint32_t groupId, Table table);  // 0: there is none
  std::uint32_t prv_tableSize(std::uint32_t groupId, Table table);
  std::uint32_t prv_expectTableId(std::uint32_t groupId, Table table);
  std::optional<Record> prv_getRecord(std::uint32_t groupId, Table table, const std::string& key);
  std::optional<Record> prv_getLatestRecord(std::uint32_t groupId, Table table);
  void prv_getRecordsInRange(std::uint32_t groupId, Table table, const Range&, Records& records);
  std::optional<data::Group> prv_readGroupByName(const std::string& uniqueName);
  void prv_createTable(std::uint32_t groupId, const std::string& name);
  void prv_deleteGroup(std::uint32_t groupId);  // its row, tables and records
  bool prv_hasNotifications(std::optional<std::uint32_t> groupId, const KeyPattern& keys,
                            bool withSeen = false);
  std::int64_t prv_deleteNotifications(std::uint32_t groupId, const KeyPattern& keys);
  void prv_forgetTables();  // with the transaction that was open

 private:
  std::uint32_t prv_existingTable(std::uint32_t groupId, Table table, const char* operation);
  void prv_writeRecord(const yul::db::SqlText& sql, std::uint32_t groupId, std::uint32_t tableId,
                       Record& record);
  bool prv_readKey(std::uint32_t groupId, const char* record, const char* name, std::string& key);

  Connection& db_;
  const core::Profile& profile_;
  std::map<std::pair<std::uint32_t, std::string>, std::uint32_t> tableIds_;  // by group and name
  bool watching_ = false;  // a transaction whose rollback ends the ids
};

}  // namespace kgx::database
