#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"
#include "runtime/db/sql.h"
#include "runtime/pin/pin.h"

namespace yul::db {
class Query;
}

namespace kgx::data {

// Somebody whom the groups engine knows, a row of the table KGXContacts. Times are milliseconds
// since 1970.
struct Contact {
  static constexpr yul::db::Sql columns =
      "ContactId, RegistrationId, RegistrationIdTime, Pin, Name, NameTime, Avatar, AvatarTime";
  Contact() = default;
  explicit Contact(yul::db::Query& row);  // does without a column that can't be read
  Contact(std::string name, const yul::pin::Pin& pin, utils::Uri uri, std::int64_t registrationId);

  static constexpr char listType[] = "groupContact";
  void toJson(JsonWriter& element) const;
  bool hasDisplayName() const;  // one that is more than the PIN

  utils::Uri uri;  // by its id; of a member without a row, by PIN and group
  std::uint32_t contactId = 0;
  std::int64_t registrationId = 0;
  std::uint64_t registrationIdTime = 0;
  yul::pin::Pin pin;
  std::string displayName;  // the PIN when there is no name
  std::uint64_t nameTime = 0;
  std::optional<std::filesystem::path> avatar;
  std::optional<std::uint64_t> avatarTime;
};

std::ostream& operator<<(std::ostream& out, const Contact& contact);

// Somebody who is no longer a member of a group, or can't be reached.
struct GroupContactInactive {
  static constexpr char listType[] = "groupContactInactive";
  void toJson(JsonWriter& element) const;

  utils::Uri uri;
  std::uint64_t timestamp;
};

std::ostream& operator<<(std::ostream& out, const GroupContactInactive& contact);

}  // namespace kgx::data
