#include "groups/core/members/group_member.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupMember::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupMember::toJson", element);
}

}  // namespace kgx::data
