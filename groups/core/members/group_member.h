/*
 * Plain values for a member of a group and for the answer to an admin password, each with its name
 * as a constant and a toJson for its content.
 */
#pragma once

#include <iosfwd>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"

namespace kgx::data {

struct GroupMember {
  static constexpr char listType[] = "groupMember";
  void toJson(JsonWriter& element) const;

  // Callers fill these by position, as in {pin, uri, isAdmin}, so the order matters.
  Pin pin;
  utils::Uri uri;
  bool isAdmin = false;
  bool isQuestionable = false;  // may have left
};

struct AdminPasswordResponse {
  static constexpr char messageName[] = "groupAdminRequestByPasswordResponse";
  void toJson(JsonWriter& body) const;

  std::string groupUri;
  // Has no default: whoever makes a response must set it.
  bool isAccepted;
};

std::ostream& operator<<(std::ostream& out, const GroupMember& member);
std::ostream& operator<<(std::ostream& out, const AdminPasswordResponse& response);

}  // namespace kgx::data
