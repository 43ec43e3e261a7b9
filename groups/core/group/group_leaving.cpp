#include "groups/core/group/group_leaving.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool GroupLeaving::leaveGroup(const data::Group& group) {
  yul::unbuilt("kgx::core::GroupLeaving::leaveGroup", group);
}

bool GroupLeaving::deleteGroup(const data::Group& group, bool send, bool removeFromServer) {
  yul::unbuilt("kgx::core::GroupLeaving::deleteGroup", group, send, removeFromServer);
}

void GroupLeaving::clearGroupFromUi(const data::Group& group) {
  yul::unbuilt("kgx::core::GroupLeaving::clearGroupFromUi", group);
}

}  // namespace kgx::core
