#include "groups/core/group/group_creation.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

data::Group GroupCreation::createGroup(const NewGroup& wanted, const protocol::Request& request) {
  yul::unbuilt("kgx::core::GroupCreation::createGroup", wanted, request);
}

data::Group GroupCreation::createDummyGroupFromInvitation(const data::GroupInvitation& invitation) {
  yul::unbuilt("kgx::core::GroupCreation::createDummyGroupFromInvitation", invitation);
}

std::optional<data::Group> GroupCreation::updateGroupFromInvitation(
    const data::GroupInvitation& invitation) {
  yul::unbuilt("kgx::core::GroupCreation::updateGroupFromInvitation", invitation);
}

}  // namespace kgx::core
