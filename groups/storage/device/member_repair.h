#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "groups/common/pin_set.h"

namespace kgx::database {
class DatabaseManager;
}

namespace kgx::data {

// The members of a group whose records are still missing here, and who was asked for them already.
// Each group has one such entry at most, kept until nobody is missing. Failures of the database are
// logged.
class MemberRepair {
 public:
  struct Member {
    std::int64_t registrationId;
    std::string pin;  // as it was told

    friend bool operator==(const Member&, const Member&) = default;
  };

  // Stores a new entry in place of the group's old one.
  MemberRepair(database::DatabaseManager& db, std::uint32_t groupId, std::vector<Member> members);
  // One that was stored; throws yul::json::parser::exception for a text that is none.
  MemberRepair(std::uint32_t groupId, const std::string& json);

  static std::vector<MemberRepair> loadAll(database::DatabaseManager& db);
  static bool remove(database::DatabaseManager& db, std::uint32_t groupId);

  std::uint32_t groupId() const { return groupId_; }
  const std::vector<Member>& members() const { return members_; }
  const utils::PinSet& destinations() const { return pins_; }  // who was asked
  void getPins(utils::PinSet& pins) const;                     // of the members

  // Strikes off who is a member by now. True when nobody is left; then the entry is gone.
  bool checkMembers(database::DatabaseManager& db);
  void addDestination(database::DatabaseManager& db, const yul::pin::Pin& pin);

 private:
  std::string prv_emit() const;
  void prv_add(database::DatabaseManager& db) const;
  void prv_update(database::DatabaseManager& db) const;

  std::uint32_t groupId_;
  std::vector<Member> members_;
  utils::PinSet pins_;
};

}  // namespace kgx::data
