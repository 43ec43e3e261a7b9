#include "groups/core/group/group_manager.h"

#include "groups/core/group/group_creation.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/group/group_repairs.h"
#include "groups/core/group/group_settings.h"
#include "groups/core/group/group_versions.h"
#include "groups/core/members/group_members.h"
#include "groups/core/members/member_records.h"
#include "runtime/unbuilt.h"

namespace kgx::core {

GroupManager::GroupManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      creation(std::make_unique<GroupCreation>(*this, core_)),
      settings(std::make_unique<GroupSettings>(*this, core_)),
      icons(std::make_unique<GroupIcons>(*this, core_)),
      members(std::make_unique<GroupMembers>(*this, core_)),
      memberRecords(std::make_unique<MemberRecords>(*this, core_)),
      versions(std::make_unique<GroupVersions>(*this, core_)),
      repairs(std::make_unique<GroupRepairs>(*this, core_)),
      leaving(std::make_unique<GroupLeaving>(*this, core_)) {}

GroupManager::~GroupManager() = default;

bool GroupManager::isMaxGroupsReached() const {
  yul::unbuilt("kgx::core::GroupManager::isMaxGroupsReached", core_);
}

std::uint32_t GroupManager::getRemainingMemberCapacity(std::uint32_t groupId) const {
  yul::unbuilt("kgx::core::GroupManager::getRemainingMemberCapacity", groupId);
}

}  // namespace kgx::core
