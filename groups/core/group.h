#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <string>

namespace yul::db {
class StatementCache;
}
namespace yul::os {
struct Permissions;
}
namespace kgx::database {
class AccessInterface;
}

namespace kgx::data {

// A group of users, a row of the table Groups.
class Group {
 public:
  // Of a row that exists. The database outlives this object.
  Group(database::AccessInterface& db, std::uint32_t id, std::string uniqueName,
        std::string displayName, std::string description, std::int64_t availability);

  // Adds a row, within the open transaction, and makes the folder of the group's pictures. Throws
  // yul::db::db_error when a name is empty or the unique one is taken.
  Group(database::AccessInterface& db, yul::db::StatementCache& statements, std::string uniqueName,
        std::string displayName, std::string description, std::int64_t availability,
        const std::filesystem::path& picturesDirectory, const yul::os::Permissions& mode);

  std::uint32_t id() const { return id_; }
  const std::string& uniqueName() const { return uniqueName_; }  // "Climbers~Ab3_x9Q"
  const std::string& displayName() const { return displayName_; }
  const std::string& description() const { return description_; }
  std::int64_t availability() const { return availability_; }  // 0: shown to the user
  std::string uri() const { return makeUri(id_); }

  static std::string makeUri(std::uint32_t groupId);
  static std::uint32_t getGroupIdFromUri(const std::string& uri);  // 0 for what names no group

  // With a hash in place of the display name.
  friend std::ostream& operator<<(std::ostream& out, const Group& group);

 private:
  database::AccessInterface* db_;
  std::uint32_t id_;
  std::string uniqueName_, displayName_, description_;
  std::int64_t availability_;
};

}  // namespace kgx::data
