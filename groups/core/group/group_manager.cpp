/*
 * Builds the concerns that do the work on groups, gives each the same neighbours and a way back to
 * this manager, and answers the questions of capacity itself from table sizes and the global
 * limits.
 */
#include "groups/core/group/group_manager.h"

#include "groups/common/text.h"
#include "groups/core/group/group_creation.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/group/group_repairs.h"
#include "groups/core/group/group_settings.h"
#include "groups/core/group/group_versions.h"
#include "groups/core/members/group_members.h"
#include "groups/core/members/member_records.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/storage/database_manager.h"

namespace kgx::core {

// The concerns receive this object while it is still being built, so their constructors may rely
// only on members declared before them.
GroupManager::GroupManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      newMembers_(4 * core_.globals.options.maxMembersPerGroup, std::chrono::hours(1)),
      options(std::move(options)),
      creation(std::make_unique<GroupCreation>(*this, core_)),
      settings(std::make_unique<GroupSettings>(*this, core_)),
      icons(std::make_unique<GroupIcons>(*this, core_)),
      members(std::make_unique<GroupMembers>(*this, core_)),
      memberRecords(std::make_unique<MemberRecords>(*this, core_)),
      versions(std::make_unique<GroupVersions>(*this, core_)),
      repairs(std::make_unique<GroupRepairs>(*this, core_)),
      leaving(std::make_unique<GroupLeaving>(*this, core_)) {
  profiler_.log("ready");
}

// Defined here, where the concerns are complete types, as unique_ptr needs to delete them.
GroupManager::~GroupManager() = default;

bool GroupManager::isMaxGroupsReached() const {
  return core_.db.getNumberOfGroups() >= core_.globals.options.maxGroups;
}

std::uint32_t GroupManager::getRemainingMemberCapacity(std::uint32_t groupId) const {
  const std::uint32_t limit = core_.globals.options.maxMembersPerGroup;
  // The min keeps the unsigned subtraction from wrapping: with a limit of 30 and 35 members the
  // result is 0.
  return limit - std::min(limit, core_.db.getTableSize(groupId, TableId::GroupMembers));
}

bool GroupManager::takesNewMember(std::uint32_t groupId, const Pin& teller) {
  // With a limit of 30, a table of 59 passes and one of 60 doesn't. The size is checked first, so
  // a full group uses up none of the teller's quota.
  return core_.db.getTableSize(groupId, TableId::GroupMembers) <
             2 * core_.globals.options.maxMembersPerGroup &&
         newMembers_.take(utils::joinIdAndPin(groupId, teller));
}

}  // namespace kgx::core
