#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "groups/common/constants.h"
#include "groups/common/text.h"
#include "groups/forward.h"

namespace kgx {

// The names of tables and records that are put together.
namespace tables {
inline std::string messagesOf(const std::string& conversation) { return messages + conversation; }
inline std::string contextsOf(const std::string& conversation) { return contexts + conversation; }
inline std::string metadataOf(const std::string& table) { return metadata + table; }
inline std::string commentsOf(std::uint64_t picture) {
  return pictureComments + std::to_string(picture);
}
inline bool isLocal(std::string_view table) { return table.starts_with('#'); }
}  // namespace tables

namespace keys {
inline std::string admin(const Pin& member) { return adminPrefix + member.text(); }

// In MemberInfo.
inline std::string name(const Pin& member) { return member.text() + "/N"; }
inline std::string temporaryName(const Pin& member) { return member.text() + "/T"; }
inline std::string avatar(const Pin& member) { return member.text() + "/A"; }
inline std::string registrationId(const Pin& member) { return member.text() + "/R"; }

// In Version.
inline std::string serviceVersion(const Pin& member) { return member.text() + "/V"; }
inline std::string build(const Pin& member) { return member.text() + "/B"; }

// In #DATA: this registration was an admin when it was removed.
inline std::string savedAdmin(std::int64_t registrationId) {
  return std::to_string(registrationId) + "/Admin";
}

// In #DATA: when this member was removed.
inline std::string removal(const Pin& member) { return member.text() + "/Removed"; }

// Of a chat message or a comment. Pictures and task items have their times in decimal.
inline std::string message(std::uint64_t time, const Pin& author) {
  return utils::toString(time) + '/' + author.text();
}
}  // namespace keys

namespace special_records {
// The group's all begin with the first.
inline std::string ignoreDeleteOf(std::uint32_t groupId) {
  return ignoreDelete + std::to_string(groupId) + '_';
}
inline std::string ignoreDeleteOf(std::uint32_t groupId, const Pin& member) {
  return ignoreDeleteOf(groupId) + member.text();
}
}  // namespace special_records

}  // namespace kgx
