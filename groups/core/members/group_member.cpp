#include "groups/core/members/group_member.h"

#include "runtime/json/writer.h"

namespace kgx::data {

void GroupMember::toJson(JsonWriter& element) const {
  element.add("uri", uri.text()).add("isAdmin", isAdmin).add("noLongerMember", isQuestionable);
}

}  // namespace kgx::data
