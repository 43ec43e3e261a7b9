/*
 * Writes a member, and the answer to an admin password, as JSON and as text for streams such as
 * the log.
 */
#include "groups/core/members/group_member.h"

#include <ostream>

#include "runtime/json/writer.h"

namespace kgx::data {

// The PIN stays out of the JSON, and isQuestionable goes by another name there.
void GroupMember::toJson(JsonWriter& element) const {
  element.add("uri", uri.text()).add("isAdmin", isAdmin).add("noLongerMember", isQuestionable);
}

void AdminPasswordResponse::toJson(JsonWriter& body) const {
  body.add("groupUri", groupUri).add("isPasswordAccepted", isAccepted);
}

std::ostream& operator<<(std::ostream& out, const GroupMember& member) {
  return out << "GroupMember(pin=" << member.pin << " uri=" << member.uri
             << (member.isAdmin ? " isAdmin" : "")
             << (member.isQuestionable ? " isQuestionable" : "") << ')';
}

// Whether the password was accepted shows in the JSON but not here.
std::ostream& operator<<(std::ostream& out, const AdminPasswordResponse& response) {
  return out << "AdminPasswordResponse(uri=" << response.groupUri << ')';
}

}  // namespace kgx::data
