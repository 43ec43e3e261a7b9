/*
 * Sets or clears the stored doubt about a member of a group, and tells the UI when it changes.
 * Before a doubt is set, a removal that was once ignored gets its turn: if one is on record, the
 * member is deleted and no doubt is stored. Otherwise a membership check is asked for first.
 * Rejections comes here when a member answers that he hasn't the group.
 */
#include "groups/common/record_names.h"
#include "groups/core/members/group_members.h"
#include "groups/core/members/membership_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::invite {

namespace {

constexpr char logPrefix[] = "KGX::invite::InvitationManager::updateGroupMemberQuestionable: ";

// A removal that was ignored for its age holds after all when the member hasn't the group.
bool applyIgnoredRemoval(const InvitationManager::Neighbours& core, const data::Group& group,
                         const Pin& member) {
  const std::string key = special_records::ignoreDeleteOf(group.id(), member);
  if (std::string time; !core.db.getSpecialRecord(key, time)) return false;
  YUL_LOG(5) << logPrefix << "delete SpecialRecord with key=" << key;
  // Deleted before the removal is carried out, so that it is applied once.
  core.db.deleteSpecialRecord(key);
  // Both of his records, as admin and as member, are queued and processed while he is still in the
  // group; deleteGroupMember comes last.
  auto queue = core.syncSender.createSyncQueue(group);
  queue.addKey(tables::admin, keys::admin(member));
  queue.addKey(tables::groupMembers, member.text());
  queue.process();
  YUL_LOG(5) << logPrefix << "delete group member with pin=" << member;
  core.groups.members->deleteGroupMember(group, member, false);
  return true;
}

}  // namespace

void InvitationManager::updateGroupMemberQuestionable(const std::string& uniqueName,
                                                      const Pin& member, bool questionable) {
  const auto group = core_.db.getGroup(uniqueName);
  if (!group) {
    YUL_LOG(5) << logPrefix << "Cannot get group=" << groupLogName(uniqueName);
    return;
  }
  if (questionable) {
    if (!core_.db.hasGroupMemberRecord(group->id(), member)) {
      YUL_LOG(5) << logPrefix
                 << "not making group member Questionable because they are not in group.";
      return;
    }
    if (applyIgnoredRemoval(core_, *group, member)) return;
    core_.membership.checkMembership(group->id(), group->getServerGroupId(),
                                     core::MembershipManager::RequestReason::Nack);
  }
  // Stands after the check on purpose of order: a second NoGroup from the same member asks for
  // another check, but writes nothing and sends nothing to the UI.
  if (core_.db.isGroupMemberQuestionable(group->id(), member) == questionable) return;
  core_.db.setGroupMemberQuestionable(group->id(), member, questionable, utils::certainNowMs());
  utils::PinSet only;
  only.add(member);
  for (const auto& changed : core_.groups.members->listGroupMembers(group->id(), &only))
    core_.ui.sendList(core::ListKind::listChange, changed, group->uri());
}

}  // namespace kgx::invite
