#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/common/pin_set.h"

namespace kgx::core {
struct Profile;
}
namespace kgx::msg {
struct MessageContext;
}

namespace kgx::database {

class Connection;

// What is the device's own in the groups database. A failure of the database is logged, and the
// answer is false, 0 or empty. Times are milliseconds since 1970.
class GeneralDatabase {
 public:
  GeneralDatabase(Connection& db, core::Profile& profile) : db_(db), profile_(profile) {}

  // The user's profile, as it was when the engine last ran. Reading throws yul::db::db_error.
  void readSettings();
  void storeProfileSettings(const core::Profile& profile);

  // Flags and times by name.
  void setSpecialRecord(const std::string& key, const std::string& value);
  bool getSpecialRecord(const std::string& key, std::string& value);
  bool deleteSpecialRecord(const std::string& key);
  bool deleteSpecialRecords(const std::string& text);  // all whose key contains the text

  // Marks of what is new, for the whole device.
  bool addGlobalSplat(const std::string& key, std::optional<std::uint32_t> count);
  bool hasGlobalSplat(const std::string& key);
  std::int32_t getGlobalSplatCount(const std::string& key);
  bool removeGlobalSplat(const std::string& key);

  // The server's answers about a group's members; a new request has none.
  bool setMembershipRequest(std::uint32_t groupId, const std::string& serverGroupId,
                            std::uint64_t time);
  bool getMembershipRequestTimestamps(const std::string& serverGroupId, std::uint64_t& requestTime,
                                      std::uint64_t& responseTime);
  bool setMembershipResponseTimestamp(const std::string& serverGroupId, std::uint64_t time);
  bool deleteMembershipRequest(std::uint32_t groupId);

  // Contacts that can't be reached, with the time since when.
  void updateContactOutOfCoverage(const yul::pin::Pin& pin, bool outOfCoverage, std::uint64_t time);
  void deleteContactOutOfCoverage(const std::optional<yul::pin::Pin>& pin = {});  // or all
  // This long, nobody could be heard: for all who are missed or questionable, it doesn't count.
  void forgiveAbsence(std::uint64_t length);
  std::optional<std::uint64_t> getOutOfCoverageTime(const yul::pin::Pin& pin);

  // Members that may have left.
  void setGroupMemberQuestionable(std::uint32_t groupId, const yul::pin::Pin& pin,
                                  bool questionable, std::uint64_t time);
  bool isGroupMemberQuestionable(std::uint32_t groupId, const yul::pin::Pin& pin);
  // With an age, only those that have been so for longer.
  utils::PinSet getQuestionableGroupMembers(std::uint32_t groupId, std::uint64_t age);

  // Messages of members that aren't processed yet. Each is handed out twice at most.
  // Each sender counts for itself: a message whose id is taken gets a free one, which is answered.
  std::optional<std::uint32_t> addIncomingMessage(const msg::MessageContext& message);
  bool getAllIncomingMessages(std::vector<msg::MessageContext>& messages);
  bool deleteIncomingMessage(std::uint32_t messageId);

 protected:
  ~GeneralDatabase() = default;
  void prv_deleteQuestionableGroupMembers(std::uint32_t groupId);  // throws yul::db::db_error

 private:
  void prv_setSetting(int key, const std::string& value);

  Connection& db_;
  core::Profile& profile_;
};

}  // namespace kgx::database
