/*
 * Lists a group's members, changes who is admin, and brings the local members into line with the
 * server's list. Changes are queued as records in a SyncQueue and take effect when it is
 * processed; a failure there is logged and the work goes on, so the database is read back where
 * the outcome matters. The functions that take a MemberSet find the group by its server id and do
 * nothing more without one. Removals and changed PINs both go through deleteGroupMember, whose
 * callers queue the deletion of the membership record themselves.
 */
#include "groups/core/members/group_members.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/contacts/contact_updates.h"
#include "groups/core/group/group_leaving.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/member_requests.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr auto& logName = GroupManager::logName;

// The user interface is told what follows all the same.
void process(sync::SyncQueue& queue, const char* operation, bool toAll) try {
  // Without this no recipient is added, and the change stays on this device.
  if (toAll) queue.addAllMembers();
  queue.process();
} catch (const sync::exception& e) {
  // Other exceptions than those of sync still reach the caller.
  YUL_LOG(2) << logName << operation << "cannot process records: " << e.what();
}

}  // namespace

std::vector<data::GroupMember> GroupMembers::listGroupMembers(std::uint32_t groupId,
                                                              const utils::PinSet* only) {
  constexpr char operation[] = "::listGroupMembers: ";
  YUL_LOG(7) << logName << operation << "load Admin table";
  const auto admins = core_.db.getTable(groupId, tables::admin);
  utils::PinSet pins;
  // An unreadable admin table would make everybody look like an ordinary member, and unreadable
  // PINs like an empty group, so either one throws.
  if (!admins || !core_.db.listGroupMemberPins(groupId, pins, true)) {
    YUL_LOG(2) << logName << operation << "Failed to read group admin table";
    throw yul::db::db_error("Failed to read group admin table");
  }
  std::vector<data::GroupMember> members;
  for (const Pin& pin : pins.pins()) {
    // The loop goes over the group's own PINs, so a PIN in the filter that isn't in the group adds
    // nothing to the result.
    if (only && !only->pins().contains(pin)) continue;
    // A record under the admin key is enough to make an admin; its value is empty and isn't looked
    // at.
    members.push_back({.pin = pin,
                       .uri = core_.contacts.getContactURI(groupId, pin),
                       .isAdmin = !admins->getRecords({keys::admin(pin)}).empty(),
                       .isQuestionable = core_.db.isGroupMemberQuestionable(groupId, pin)});
    YUL_LOG(7) << logName << operation << "uri=" << members.back().uri;
    YUL_LOG(7) << logName << operation << "pin=" << pin << " isAdmin=" << members.back().isAdmin;
  }
  YUL_LOG(6) << logName << operation << "found " << members.size() << " members";
  return members;
}

void GroupMembers::sendMember(ListKind kind, const data::Group& group,
                              const data::GroupMember& member, const protocol::Request& request) {
  core_.ui.sendList(kind, member, group.uri(), request);
  // The same entry goes out a second time with nothing but the URI changed, so one change may
  // reach the user interface as two.
  if (const auto other = core_.contacts.otherUri(group.id(), member.pin, member.uri)) {
    data::GroupMember copy = member;
    copy.uri = *other;
    core_.ui.sendList(kind, copy, group.uri(), request);
  }
}

bool GroupMembers::groupMemberAdminAdd(const Pin& member, const data::Group& group) {
  return prv_groupMemberAdminAddRemove(member, group, true);
}

bool GroupMembers::groupMemberAdminRemove(const Pin& member, const data::Group& group) {
  return prv_groupMemberAdminAddRemove(member, group, false);
}

bool GroupMembers::prv_groupMemberAdminAddRemove(const Pin& member, const data::Group& group,
                                                 bool add) {
  constexpr char operation[] = "::prv_groupMemberAdminAddRemove: ";
  // The user can't take away his own rights, and can give them to himself only where the group
  // lets him assume them.
  if (member == core_.profile.pin && !(add && group.canAssumeAdmin())) {
    YUL_LOG(6) << logName << operation << "Unable to modify own admin privileges.";
    return false;
  }
  if (!core_.db.isMemberInGroup(group.id(), member)) {
    YUL_LOG(2) << logName << operation << member << " is not a member of " << group;
    return false;
  }
  // Adding has no such test: for somebody who is an admin already the record is written again, and
  // the result is true.
  if (!add && !core_.db.isMemberAdmin(group.id(), member)) {
    YUL_LOG(2) << logName << operation << member << " is not an admin of " << group;
    return false;
  }
  auto queue = core_.syncSender.createSyncQueue(group);
  // A record under the key makes the admin; a key queued without a record deletes what is there.
  add ? queue.add(tables::admin, Record(keys::admin(member), ""))
      : queue.addKey(tables::admin, keys::admin(member));
  process(queue, operation, true);
  // process() hides a failure, so the result comes from the database. If a removal failed, isAdmin
  // is still true while add is false: the user interface is shown an admin as before, and the
  // caller gets false.
  const bool isAdmin = core_.db.isMemberAdmin(group.id(), member);
  sendMember(ListKind::listChange, group,
             {member, core_.contacts.getContactURI(group.id(), member), isAdmin});
  return isAdmin == add;
}

void GroupMembers::prv_deleteRecordsOf(const data::Group& group, const Pin& member) {
  constexpr char operation[] = "::deleteGroupMember: ";
  auto queue = core_.syncSender.createSyncQueue(group);
  if (core_.db.isMemberAdmin(group.id(), member)) {  // and will be again, should he return
    // Saved by registration id and not by PIN, so that it still fits if he comes back with another
    // PIN. An id of 0 means that none is known; his rights are then not saved, but the deletion
    // goes on.
    if (const auto registrationId = core_.db.getRegistrationIdFromPin(group.id(), member)) {
      queue.add(tables::settings, Record(keys::savedAdmin(registrationId), ""));
    } else {
      YUL_LOG(5) << logName << operation << " PIN=" << member
                 << " is an admin but no registration id found";
    }
  }
  // The member's name and registration id in the memberInfo table are not among these, nor is his
  // membership record, which is the caller's to delete.
  queue.addKey(tables::statusMessage, member.text());
  queue.addKey(tables::admin, keys::admin(member));
  queue.addKey(tables::hello, member.text());
  queue.addKey(tables::displaySizes, member.text());
  queue.addKey(tables::version, keys::build(member));
  queue.addKey(tables::version, keys::serviceVersion(member));
  process(queue, operation, false);
}

void GroupMembers::deleteGroupMember(const data::Group& group, const Pin& member,
                                     bool removeFromServer, const protocol::Request& request) {
  auto& db = core_.db;
  YUL_LOG(7) << logName << "::deleteGroupMember: " << group << " PIN=" << member;
  if (removeFromServer) {
    // The server knows members by registration id, so without one it can't be asked. The member is
    // removed here all the same.
    if (const auto registrationId = db.getRegistrationIdFromPin(group.id(), member)) {
      core_.backup.requestRemoveMemberFromGroupBackup(group.displayName(), group.getServerGroupId(),
                                                      registrationId);
    } else {
      YUL_LOG(2) << logName << "::deleteGroupMember: " << group
                 << " Unable to be removed member from group on server.  No regId found.";
    }
  }
  prv_deleteRecordsOf(group, member);
  // He has left for certain now, so the mark that he may have left is cleared.
  db.setGroupMemberQuestionable(group.id(), member, false, utils::nowMs());
  core_.contacts.incoming->handleMemberLeft(member, group.id());
  // Contacts are shared between groups, so his is kept while any group still has him.
  if (!db.isMemberInAnyGroup(member)) {
    db.deleteContactOutOfCoverage(member);
    // prv_deleteRecordsOf leaves this table alone, so the name can still be read; the event gets
    // an empty one if there is none.
    const auto name = db.getRecord(group.id(), tables::memberInfo, keys::name(member));
    core_.emitter.memberEvent(Event::GroupContactDelete, member.text(),
                              name && name->text() ? *name->text() : "", {});
  }
  sendMember(ListKind::listRemove, group,
             {member, core_.contacts.getContactURI(group.id(), member)}, request);
  // Reported under the PIN of the member who goes, whether or not that is the user.
  core_.emitter.groupEvent(Event::GroupLeave, member.text(), group.displayName(),
                           group.isProtected(), group.description(), group.getCustomIcon());
}

std::optional<data::Group> GroupMembers::prv_groupOf(const utils::MemberSet& members,
                                                     const char* operation, const char* complaint) {
  YUL_LOG(6) << logName << operation << "serverGroupId=" << members.serverGroupId;
  // Empty when no local group has this server id. The complaint is logged here, so callers just
  // return.
  auto group = core_.db.readGroupByServerId(members.serverGroupId);
  if (!group) YUL_LOG(3) << logName << operation << complaint;
  return group;
}

void GroupMembers::getLocalGroupMembers(utils::MemberSet& members) {
  constexpr char operation[] = "::getLocalGroupMembers: ";
  YUL_LOG(6) << logName << operation
             << "get local members, serverGroupId=" << members.serverGroupId;
  const auto group = core_.db.readGroupByServerId(members.serverGroupId);
  if (!group) {
    YUL_LOG(3) << logName << operation
               << "Cannot find group with ServerGroupId=" << members.serverGroupId;
  } else if (core_.db.listMembers(group->id(), members)) {
    YUL_LOG(6) << logName << operation << "fetched Member count: " << members.members().size();
  } else {
    YUL_LOG(3) << logName << operation << "error fetching all Members for the group";
    const std::string serverGroupId = members.serverGroupId;
    // Drops whatever was read before the failure. The server id is copied first because this
    // assignment clears it too, and the caller's set must still say which group it is for.
    members = {};
    members.serverGroupId = serverGroupId;
  }
}

void GroupMembers::addGroupMembers(const utils::MemberSet& added) {
  constexpr char operation[] = "::addGroupMembers: ";
  if (added.members().empty()) {
    YUL_LOG(5) << logName << operation
               << "no members to add, serverGroupId=" << added.serverGroupId;
    return;
  }
  const auto group = prv_groupOf(added, operation, "No Group");
  if (!group) return;
  YUL_LOG(5) << logName << operation << added.members().size()
             << " member(s) to add to groupId=" << group->id();
  core_.syncSender.memberRequests->repairMembers(*group, added);
}

void GroupMembers::removeGroupMembers(const utils::MemberSet& remaining) {
  constexpr char operation[] = "::removeGroupMembers: ";
  const auto group = prv_groupOf(remaining, operation, "No group");
  if (!group) return;
  // Comes before the comparison below, which would take an empty list to mean that all the others
  // had gone.
  if (remaining.members().empty()) {
    YUL_LOG(5) << logName << operation << "I am not a member; leaving groupId=" << group->id();
    owner_.leaving->leaveGroup(*group);
    return;
  }
  // Starts as all local members but the user, who is left out by the false below, and loses those
  // the server still lists. With A, B and C here and A and B on the server, C remains and is
  // deleted. If either local list can't be read, nobody is removed.
  utils::PinSet gone;
  utils::MemberSet local;
  if (!core_.db.listGroupMemberPins(group->id(), gone, false) ||
      !core_.db.listMembers(group->id(), local)) {
    return;
  }
  if (gone.pins().empty()) YUL_LOG(6) << logName << operation << "local user only member";
  for (const auto& [registrationId, pin] : remaining.members()) {
    gone.remove(pin);
    // The server may list a member without a PIN. His registration id then leads to the PIN known
    // here, so that he isn't taken for gone.
    if (pin != Pin()) continue;
    YUL_LOG(5) << logName << operation << "no Pin for regId=" << registrationId;
    if (const auto* known = local.find(registrationId)) gone.remove(known->pin);
  }
  if (gone.pins().empty()) return;
  auto queue = core_.syncSender.createSyncQueue(*group);
  for (const Pin& member : gone.pins()) {
    YUL_LOG(5) << logName << operation << "pin=" << member;
    queue.addKey(tables::groupMembers, member.text());
    // Clears his other records through a queue of its own, for this device alone. The membership
    // records collect in the outer queue, which goes to all members at the end. The server needs
    // no request, as the removal follows from its list.
    deleteGroupMember(*group, member, false);
  }
  process(queue, operation, true);
}

void GroupMembers::updateGroupMemberPins(const utils::MemberSet& changed) {
  constexpr char operation[] = "::updateGroupMemberPins: ";
  if (changed.members().empty()) {
    YUL_LOG(5) << logName << operation
               << "no members to update; serverGroupId=" << changed.serverGroupId;
    return;
  }
  const auto group = prv_groupOf(changed, operation, "No Group");
  if (!group) return;
  YUL_LOG(5) << logName << operation << changed.members().size()
             << " member(s) to update for groupId=" << group->id();
  auto queue = core_.syncSender.createSyncQueue(*group);
  utils::MemberSet local;
  core_.db.listMembers(group->id(), local);
  for (const auto& [registrationId, pin] : changed.members()) {
    // Without a new PIN there is nothing to replace, so the old records stay.
    if (pin == Pin()) {
      YUL_LOG(5) << logName << operation << "no Pin for regId=" << registrationId;
    } else if (const auto* former = local.find(registrationId)) {
      YUL_LOG(5) << logName << operation << "regId=" << registrationId << ", new pin=" << pin
                 << ", old pin=" << former->pin;
      // The old PIN is removed like a member who left. If registration id 7 was A here and is now
      // B, the records of A go, and B is left to repairMembers. An id not known here has nothing
      // to delete.
      queue.addKey(tables::groupMembers, former->pin.text());
      deleteGroupMember(*group, former->pin, false);
    }
  }
  // The old PINs are cleared before the new ones are requested. The whole set is passed on, with
  // the entries that the loop passed over.
  process(queue, operation, false);
  core_.syncSender.memberRequests->repairMembers(*group, changed);
}

}  // namespace kgx::core
