/*
 * Turns records on a group's members, its settings, statuses and server id into calls on the
 * managers concerned and into list updates for the UI. The public handlers run after a record was
 * weighed against the stored one, so they read in.operation to learn what became of it and find
 * the database already changed. Each returns false when its handling failed, and true also for
 * records that need nothing done. handleAdminMessage branches into the admin flag and icon helpers
 * and shows the group from a fresh read; the quota for server ids is the one state kept here.
 */
#include "groups/sync/receiving/membership_records.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/group/group_settings.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/receiving/greetings.h"
#include "groups/sync/receiving/received_record.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

using core::ListKind;
using To = GroupSyncSender::To;
using enum RecordOperation;

constexpr auto& logName = GroupSyncReceiver::logName;
constexpr char ofAdmin[] = "::prv_handleAdminMessage: ";

}  // namespace

// This table's kind is Always, so records that lost against the stored one arrive as well. An
// ignored update ends at once, while an ignored deletion goes on, to set up the member's greeting
// again. A plain Updated matches no branch and counts as handled.
bool MembershipRecords::handleGroupMembersMessage(const ReceivedRecord& in) {
  constexpr char operation[] = "::prv_handleGroupMembersMessage: ";
  if (in.operation == UpdateIgnored) return true;
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(2) << logName << operation << "cannot find group " << in.groupId;
    return false;
  }
  YUL_LOG(6) << logName << operation << *group;
  const Pin member = utils::pin::fromString(in.record.key);
  if (member == Pin()) {
    YUL_LOG(2) << logName << operation << "Cannot process change.  Bad Pin=" << member;
    return false;
  }
  if (in.operation == DeleteIgnored) {
    owner_.greetings->reinitHello(*group, member);
  } else if (in.operation == Created) {
    // Created also stands for a real record that replaced a placeholder. The last argument tells
    // whether the member came after the user: a join time of 100 and a record time of 150 give
    // true, equal times give false.
    core_.inactiveMembers.memberReady(
        *group, member, core_.db.isMemberAdmin(in.groupId, member),
        core_.db.getSelfJoinTimeForGroup(in.groupId) < in.record.time);
    owner_.greetings->initHello(*group, member);
  } else if (in.operation == Deleted && member != core_.profile.pin) {
    // This branch takes the removal of anyone else, so the next one meets Deleted only for the
    // user's own pin, and there the whole group is deleted.
    core_.groups.members->deleteGroupMember(*group, member, false);
  } else if (in.operation == Deleted && !core_.groups.leaving->deleteGroup(*group, false, true)) {
    YUL_LOG(5) << logName << operation << "could not delete group locally and notify UI";
    return false;
  }
  return true;
}

// The admin table also holds the group's description, name and icon. Keys with the admin prefix
// leave early; the rest end by showing the group, even when the key is none of those handled here.
bool MembershipRecords::handleAdminMessage(const ReceivedRecord& in) {
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(2) << logName << ofAdmin << "couldn't load groupId=" << in.groupId;
    return false;
  }
  const database::Record& record = in.record;
  if (record.key.starts_with(keys::adminPrefix)) return prv_handleAdminFlag(in, *group);
  // A deletion has no text, so a deleted description is set to empty, whereas the name is changed
  // only if there is text, and a deleted name leaves the current one.
  const std::string text = record.text() ? *record.text() : "";
  if (record.key == keys::groupDescription) {
    core_.groups.settings->updateGroupDescription(*group, text, record.pinAuthor);
  } else if (record.key == keys::groupName && record.text()) {
    core_.groups.settings->updateGroupName(*group, text, record.pinAuthor);
  } else if (record.key == keys::icon && !prv_handleIcon(record, *group)) {
    return false;
  }
  return prv_showGroup(in.groupId);
}

bool MembershipRecords::prv_showGroup(std::uint32_t groupId) {
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << ofAdmin << "failed to load group=" << groupId;
    return false;
  }
  core_.ui.sendList(ListKind::listChange, *group);
  return true;
}

// The pin is what follows the prefix in the key. That the record exists makes the member an admin,
// whatever its value.
bool MembershipRecords::prv_handleAdminFlag(const ReceivedRecord& in, const data::Group& group) {
  const std::string& key = in.record.key;
  // sizeof counts the terminating zero: a prefix of six characters has size 7, and the pin starts
  // at 6.
  const Pin member = utils::pin::fromString(key.substr(sizeof keys::adminPrefix - 1));
  if (member == Pin()) {
    YUL_LOG(2) << logName << ofAdmin << "couldn't handle admin message, bad PIN=" << member;
    return false;
  }
  // The flag was stored before this runs, so one for somebody outside the group is taken out of
  // the table again.
  if (!core_.db.isMemberInGroup(in.groupId, member)) {
    YUL_LOG(5) << logName << ofAdmin << "member could not be found";
    return core_.db.deleteRecord(in.groupId, tables::admin, key);
  }
  YUL_LOG(7) << logName << ofAdmin << "key=" << key << " pin=" << member;
  const bool isUser = member == core_.profile.pin, isAdmin = in.operation != Deleted;
  // The user's flag is already deleted here, so a count of 0 means it was the last one; with a
  // second admin the count is 1 and the removal stands. The flag is then written anew and sent to
  // all members, and the UI hears of no change.
  if (isUser && !isAdmin && core_.db.getNumAdmins(in.groupId) == 0) {
    YUL_LOG(5) << logName << ofAdmin
               << "ignoring request to delete our own admin record because we are last admin";
    const bool added = core_.syncSender.processRecord(
        in.groupId, tables::admin, {keys::admin(member), ""}, OpType::Update, To::AllMembers);
    if (!added) YUL_LOG(3) << logName << ofAdmin << "failed to add ourselves back as an admin";
    return added;
  }
  YUL_LOG(5) << logName << ofAdmin << "changing admin status of member " << key << " for group "
             << group.uri();
  core_.groups.members->sendMember(
      ListKind::listChange, group,
      {member, core_.contacts.getContactURI(in.groupId, member), isAdmin,
       core_.db.isGroupMemberQuestionable(in.groupId, member)});
  if (!isUser) return true;

  // The right to delete conversations follows the flag, as prv_isAdmitted in RecordRules drops the
  // epoch record of a non-admin.
  core_.conversations.sendCanDelete(in.groupId, isAdmin);
  return prv_showGroup(in.groupId);
}

// One byte names a stock icon; anything else is a picture.
bool MembershipRecords::prv_handleIcon(const database::Record& record, const data::Group& group) {
  // Null for a deletion or a text value: the icon stays as it is, and the caller doesn't show the
  // group.
  const std::string* bytes = record.bytes();
  if (!bytes) {
    YUL_LOG(3) << logName << ofAdmin << "Skipping invalid group icon " << record;
    return false;
  }
  const bool isStock = bytes->size() == 1;
  if (isStock) {
    // The cast keeps a byte above 127 from turning negative where char is signed: 0xC8 is read as
    // 200. The index can't be below 0, so the upper bound is the one to check.
    const unsigned index = static_cast<std::uint8_t>(bytes->front());
    if (index > core::GroupIcons::maxIconIndex) {
      YUL_LOG(3) << logName << ofAdmin << "received invalid group icon index icon=" << index
                 << ", skipping change";
      return false;
    }
    YUL_LOG(7) << logName << ofAdmin << "group icon index received icon=" << index;
    // The index is kept as decimal text, byte 7 as "7", and addressed to nobody. It must be stored
    // before the avatar is touched, so that a failure leaves the old icon whole.
    if (!core_.syncSender.processRecord(group.id(), tables::settings,
                                        {keys::groupIcon, std::to_string(index)}, OpType::Update,
                                        To::Nobody)) {
      YUL_LOG(3) << logName << ofAdmin << "received valid group icon index icon=" << index
                 << " but could not update the db, skipping change";
      return false;
    }
  }
  core_.groups.icons->processCustomAvatarChange(group, isStock ? "" : *bytes, record.pinAuthor);
  return true;
}

bool MembershipRecords::handleStatusMessageMessage(const ReceivedRecord& in) {
  constexpr char operation[] = "::prv_handleStatusMessageMessage: ";
  if (in.operation == Deleted) return true;
  const Pin member = utils::pin::fromString(in.record.key);
  if (member == Pin()) {
    YUL_LOG(2) << logName << operation << "Cannot process change.  Bad Pin=" << member;
    return false;
  }
  // The UI gets the whole contact, not the status alone. A member without a contact is no failure.
  if (const auto contact = core_.contacts.getContact(in.groupId, member)) {
    core_.ui.sendList(ListKind::listAdd, *contact);
  } else {
    YUL_LOG(in.operation == Updated ? 5 : 7)
        << logName << operation << "contact could not be found!";
  }
  return true;
}

// With the server's id of the group, the user can be entered in its backup.
bool MembershipRecords::handleServerMessage(const ReceivedRecord& in) {
  constexpr char operation[] = "::prv_handleServerMessage: ";
  // It is told to all, and who deletes it can create it again.
  if (in.operation != Created || in.record.key != keys::serverGroupId ||
      !announcements_.take(std::to_string(in.groupId))) {
    // The quota is asked last, so other keys and operations use none of it. A fourth creation for
    // one group within the hour ends here: stored, but not announced.
    return true;
  }
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(2) << logName << operation << "Cannot find group " << in.groupId;
    return false;
  }
  core_.backup.requestAddSelfToGroupBackup(*group);
  core_.backup.restorer->deleteGroupRestore(group->getServerGroupId(), false);
  // What is announced is the record as read back from the database, not the one received.
  if (const auto id = core_.db.getRecord(in.groupId, tables::server, keys::serverGroupId)) {
    YUL_LOG(5) << logName << operation << " groupId=" << in.groupId << ' ' << *id;
    core_.syncSender.processRecord(in.groupId, tables::server, *id, OpType::Send, To::AllMembers);
  }
  return true;
}

}  // namespace kgx::sync
