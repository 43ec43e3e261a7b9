#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/forward.h"

namespace yul::db {
class StatementCache;
}
namespace yul::os {
struct Permissions;
}

namespace kgx::data {

// A group of users: a row of the table Groups, and what its records say, read when it is asked for.
// Whether it is protected, and the user its admin, stays as it was first read, also when the group
// is deleted.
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

  bool isProtected() const;
  std::string getPassphrase() const;
  bool autoPassphraseEnabled() const;
  std::string getServerGroupId() const;  // empty until a member has sent it

  // The user's rights.
  bool isAdmin() const;
  bool canRequestAdminByPassword() const;
  bool canAssumeAdmin() const;  // there is none, and no password
  bool allowNonAdminToInvite() const;

  // Settings of this device.
  std::uint16_t getGroupIconIndex() const;
  std::string getCustomIcon() const;  // a path; empty: none
  bool showThisGroupsChatMessagesInTheMessageApp() const;
  bool showThisGroupsPicturesInTheMessageApp() const;
  bool isDeletePictureFromMessageAppInvoked() const;
  bool ignoreUpdatesForThisGroup() const;

  std::uint64_t loadLatestGroupUpdateTimestamp() const;  // milliseconds

  static constexpr char listType[] = "group";
  void toJson(JsonWriter& element) const;

  static std::string makeUri(std::uint32_t groupId);
  static std::uint32_t getGroupIdFromUri(const std::string& uri);  // 0 for what names no group

  // With a hash in place of the display name.
  friend std::ostream& operator<<(std::ostream& out, const Group& group);

 private:
  // The first argument names the value for the log.
  bool prv_hasSetting(const char* value, const char* key) const;
  bool prv_hasAdminRecord(const char* value, const char* key) const;
  std::string prv_text(const char* value, const char* table, const char* key) const;
  bool prv_isUpdated(const char* value, const char* suffix) const;

  database::AccessInterface* db_;
  std::uint32_t id_;
  std::string uniqueName_, displayName_, description_;
  std::int64_t availability_;
  mutable std::optional<bool> isProtected_, isAdmin_;
  mutable std::string hashedName_;
};

}  // namespace kgx::data
