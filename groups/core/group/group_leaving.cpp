/*
 * Takes the user out of a group and wipes the group from this device. Leaving first hands on what
 * the others still need, the names of recent joiners and the admin role, then queues the user's
 * own keys for all members, and ends in deleteGroup. That one can also be called by itself. It
 * depends on order: whatever has to be known about members, conversations and pictures is read
 * while the group's rows still exist, and the coverage table is tidied after they have gone.
 */
#include "groups/core/group/group_leaving.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/contacts/contact_updates.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/messages/group_message.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/tasks/group_task_item.h"
#include "groups/core/tasks/group_task_list.h"
#include "groups/core/tasks/task_lists.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/appointments/group_calendar.h"
#include "groups/media/appointments/group_calendar_manager.h"
#include "groups/media/pictures/group_picture_comment.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/relay/persisted_hvx_connection.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr auto& logName = GroupManager::logName;

}  // namespace

bool GroupLeaving::leaveGroup(const data::Group& group) {
  YUL_LOG(5) << logName << "::leaveGroup: leaving group=" << group.id();
  const bool isAdmin = group.isAdmin();
  // Goes first, while the user is still a member for the others.
  prv_sendRecentJoinerNamesToMembers(group.id());
  try {
    auto queue = core_.syncSender.createSyncQueue(group);
    // The successors' records are queued ahead of the user's own keys, in the same queue.
    prv_findNewAdmin(group, queue);
    if (isAdmin) queue.addKey(tables::admin, keys::admin(core_.profile.pin));
    queue.addKey(tables::groupMembers, core_.profile.pin.text());
    queue.addAllMembers();
    queue.process();
  } catch (const sync::exception& e) {
    // Failing to tell the others doesn't keep the user in: the group is still deleted here, and
    // the result speaks of that deletion alone.
    YUL_LOG(2) << logName << "::leaveGroup: cannot leave group: " << e.what();
  }
  // No sending this time, as the queue above was for telling the members.
  const bool isDeleted = deleteGroup(group, false, true);
  if (!isDeleted) YUL_LOG(2) << logName << "::leaveGroup: cannot delete group";
  return isDeleted;
}

// The other admins stay. Without any, and without a password, the highest PIN inherits.
void GroupLeaving::prv_findNewAdmin(const data::Group& group, sync::SyncQueue& queue) {
  constexpr char operation[] = "::prv_findNewAdmin: ";
  utils::PinSet members;
  if (group.isAdmin()) core_.db.listGroupMemberPins(group.id(), members, false);
  // Empty for either of two reasons: the user is no admin, so the list was never read, or nobody
  // else is in the group. Neither case needs a successor.
  if (members.pins().empty()) {
    YUL_LOG(6) << logName << operation
               << (group.isAdmin() ? "local user only member" : "local user not an admin");
    return;
  }
  const auto appoint = [&](const Pin& member, const char* how) {
    queue.add(tables::admin, Record(keys::admin(member), ""));
    YUL_LOG(5) << logName << operation << "leaving group=" << group.id() << how << member
               << " an admin";
  };
  // If admin rights can be requested by password, nobody has to inherit. Present admins are still
  // recorded again in the loop.
  bool needsHeir = !group.canRequestAdminByPassword();
  std::optional<Pin> heir;
  for (const Pin& member : members.pins()) {
    if (core_.db.isMemberAdmin(group.id(), member)) {
      appoint(member, " recording pin=");
      // Also drops an heir noted earlier in the loop, since the last line checks this flag again.
      needsHeir = false;
    } else if (needsHeir && !core_.db.isGroupMemberQuestionable(group.id(), member)) {
      YUL_LOG(6) << logName << operation << "found non-questionable pin";
      // Each later candidate replaces the one before. With members 10, 20 and 30, no admin, no
      // password and 30 questionable, the heir is first 10, then 20, and 20 is appointed. Were 20
      // an admin, it would be recorded again and 10 passed over.
      heir = member;
    }
  }
  // If every member is questionable, there is no heir and nobody is appointed.
  if (needsHeir && heir) appoint(*heir, " making pin=");
}

// Their names would follow their keys' delivery, which the user won't be there to hear of.
void GroupLeaving::prv_sendRecentJoinerNamesToMembers(std::uint32_t groupId) {
  constexpr char operation[] = "::prv_sendRecentJoinerNamesToMembers: ";
  const auto isOfGroup = [&](const std::string& groupAndJoiner) {
    return utils::splitIdAndPin(groupAndJoiner).first == groupId;
  };
  // Takes the messages out of the undelivered ones, so that their delivery no longer triggers
  // anything here; the loop does the follow-up work at once. Messages of other groups stay.
  for (const auto& message : core_.kgxd.takeUndelivered(unsent::keyDistribution, isOfGroup)) {
    const Pin joiner = utils::splitIdAndPin(*message.foreignKeyData).second;
    if (const auto key = core_.keyManager.getMemberKeyRecord(groupId, joiner)) {
      Record name(keys::name(joiner), core_.contacts.getContactNameFromPin(groupId, joiner));
      // The name carries the time of the key record, not the present one.
      name.time = key->time;
      // Inside the loop, so that a failure for one joiner doesn't hold up the next.
      try {
        auto queue = core_.syncSender.createSyncQueue(groupId);
        // Only the members whom the undelivered message was meant for, not the whole group.
        queue.destinations = message.destinations.value_or(utils::PinSet());
        YUL_LOG(5) << logName << operation
                   << "Canceling delivery callback of recent joiner's keys pin=" << joiner
                   << " to members=" << queue.destinations << ". Sending joiner's name \""
                   << *name.text() << "\" to members for group " << groupId;
        // The key is sent again, ahead of the name, because its first delivery is unconfirmed.
        queue.add(tables::groupMembers, *key, sync::OpType::Send);
        queue.add(tables::memberInfo, name, sync::OpType::Send);
        queue.process();
      } catch (const sync::exception& e) {
        YUL_LOG(3) << logName << operation << "cannot send records: " << e.what();
      }
    } else {
      YUL_LOG(3) << logName << operation
                 << "can't find name record for recent joiner with pin=" << joiner
                 << ": can't send name to group members to continue joiner's sync.";
    }
  }
}

bool GroupLeaving::deleteGroup(const data::Group& group, bool send, bool removeFromServer) {
  YUL_LOG(5) << logName << "::deleteGroup: " << group << " send=" << send;
  const bool isProtected = group.isProtected();
  if (removeFromServer && group.availability() == 0) {
    core_.backup.requestRemoveMemberFromGroupBackup(group.displayName(), group.getServerGroupId());
  }
  utils::PinSet members;
  // Read before the group is deleted from the database; the list is used twice afterwards.
  core_.db.listGroupMemberPins(group.id(), members, false);
  // Has to run before the database deletion, because it looks up there which lists the user
  // interface may be showing.
  clearGroupFromUi(group);
  const bool isDeleted = core_.db.deleteGroup(group, send);
  if (!isDeleted) core_.ui.sendList(ListKind::listAdd, group);  // it can be deleted again
  for (const Pin& member : members.pins())
    core_.contacts.incoming->handleMemberLeft(member, group.id());
  // Comes after the deletion, so that this group no longer counts among those that remain. The
  // list can be moved, as the loop above was its last other use.
  prv_deleteOutOfCoverageForMembers(std::move(members));
  core_.pictures.files->deleteGroupPictureFiles(group.id());
  // Asks for the whole folder, which also keeps a file name from being recorded for a group that
  // is gone.
  owner_.icons->deleteCustomAvatars(group.id(), true);
  core_.db.deleteSpecialRecords(special_records::ignoreDeleteOf(group.id()));
  core_.emitter.groupEvent(Event::GroupDelete, core_.profile.pin.text(), group.displayName(),
                           isProtected, "", "");
  YUL_LOG(5) << logName << "::deleteGroup: finished";
  return isDeleted;
}

// Works from the inside out: the lists that hang on a conversation, picture or task list are
// emptied by that item's URI, then the group's own lists, and the group's entry goes last. The
// items come from storage, so the group must not be deleted yet.
void GroupLeaving::clearGroupFromUi(const data::Group& group) {
  using namespace data;
  const auto& ui = core_.ui;
  const std::string uri = group.uri();

  std::vector<GroupConversation> conversations;
  core_.conversations.listConversations(group.id(), conversations);
  for (const auto& conversation : conversations) {
    ui.sendEmptyList(GroupMessage::listType, conversation.uri());
    ui.sendEmptyList(GroupChat::listType, conversation.uri());
    ui.sendList(ListKind::listRemove, conversation, uri);
    core_.notifications.removeConversationSplat(group, conversation.uri());
  }

  std::vector<GroupPicture> pictures;
  core_.db.listAllPictures(group.id(), pictures);
  for (const auto& picture : pictures)
    ui.sendEmptyList(GroupPictureComment::listType, picture.getUri());
  ui.sendEmptyList(GroupPicture::listType, uri);

  std::vector<GroupTaskList> lists;
  core_.tasks.lists->readGroupTaskLists(group.id(), lists);
  for (const auto& list : lists) {
    ui.sendEmptyList(GroupTaskItem::listType, list.uri());
    ui.sendEmptyList(GroupTaskListComment::listType, list.uri());
  }
  ui.sendEmptyList(GroupTaskList::listType, uri);

  core_.notifications.removeAllSplats(group);
  GroupUpdateManager::Updates updates;
  core_.db.getGroupUpdates(group.id(), {}, updates);
  // The updates of all groups share one list, so this group's entries are taken out one by one;
  // emptying the list would hide the others' too.
  ui.sendList(ListKind::listRemove, updates, GroupUpdateManager::allGroups);
  core_.calendar.clearCalendarDataForGroup(group.id());
  ui.sendEmptyList(GroupCalendar::listType, uri);
  ui.sendEmptyList(GroupEventUpcoming::listType, uri);
  std::vector<GroupInvitationSent> invitations;  // this list is one for all groups
  core_.db.getSentInvitationRecords(invitations, false);
  // Keeps this group's invitations only: of three sent for groups A, B and A, clearing A leaves
  // two to remove.
  std::erase_if(invitations, [&](const auto& each) { return each.groupUri != uri; });
  ui.sendList(ListKind::listRemove, invitations);
  ui.sendList(ListKind::listRemove, group);
}

// Takes the set by value, since it is whittled down to the members whose entries must go.
void GroupLeaving::prv_deleteOutOfCoverageForMembers(utils::PinSet members) {
  constexpr char operation[] = "::prv_deleteOutOfCoverageForMembers: ";
  // With no group left, the whole table can go and nobody has to be looked up.
  if (!core_.db.getNumberOfGroups()) {
    YUL_LOG(7) << logName << operation << "no groups - clear coverage table";
    return core_.db.deleteContactOutOfCoverage();
  }
  std::vector<data::Contact> contacts;
  core_.db.getAllContacts(contacts);
  YUL_LOG(7) << logName << operation << "loaded contacts";
  for (const auto& contact : contacts) {
    // Contacts keep their entries. With members 1, 2 and 3, of whom 2 is a contact, only 1 and 3
    // are removed from the table.
    if (!members.pins().contains(contact.pin)) continue;
    members.remove(contact.pin);
    YUL_LOG(7) << logName << operation << "removed " << contact.pin << " from pin strings";
  }
  YUL_LOG(7) << logName << operation << "pins remain: " << members;
  for (const Pin& member : members.pins()) {
    core_.db.deleteContactOutOfCoverage(member);
    YUL_LOG(7) << logName << operation << "removed " << member << " from coverage table";
  }
}

}  // namespace kgx::core
