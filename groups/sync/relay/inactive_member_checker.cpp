#include "groups/sync/relay/inactive_member_checker.h"

#include <algorithm>

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/members/group_members.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

using core::ListKind;
using database::Record;
using To = GroupSyncSender::To;

constexpr char logName[] = "KGX::sync::InactiveMemberChecker";

}  // namespace

InactiveMemberChecker::InactiveMemberChecker(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

utils::PinSet InactiveMemberChecker::checkMembers(const data::Group& group,
                                                  const utils::PinSet& members) {
  constexpr char operation[] = "::checkMembers: ";
  YUL_LOG(6) << logName << operation << "members=" << members;
  utils::PinSet reachable = members;
  if (prv_isTimeForCheck(group.id())) {
    checkInProgress_ = true;
    yul::guarded(logName, [&] { prv_kickInactiveMembers(group, reachable); });
    checkInProgress_ = false;
  }
  reachable.removeAll(core_.db.getQuestionableGroupMembers(group.id(), 0));
  if (reachable.pins().size() != members.pins().size()) {
    YUL_LOG(5) << logName << operation << reachable.pins().size() << '/' << members.pins().size()
               << " destination(s) reachable";
  }
  YUL_LOG(6) << logName << operation << "reachable=" << reachable;
  return reachable;
}

bool InactiveMemberChecker::prv_isTimeForCheck(std::uint32_t groupId) {
  constexpr char operation[] = "::prv_kickInactiveMembers: ";
  if (!options.checkInterval.count() || checkInProgress_) {
    YUL_LOG(6) << logName << operation
               << (checkInProgress_ ? "inactive check in progress" : "inactive check disabled");
    return false;
  }
  const auto now = yul::io::Clock::now();
  const auto [last, isFirst] = lastChecks_.try_emplace(groupId, now);
  if (!isFirst && now - last->second < options.checkInterval) {
    YUL_LOG(6) << logName << operation << "not time for check groupId=" << groupId;
    return false;
  }
  YUL_LOG(4) << logName << operation << "time for check groupId=" << groupId;
  last->second = now;
  return true;
}

utils::PinSet InactiveMemberChecker::prv_longOffline(const utils::PinSet& members) const {
  utils::PinSet offline;
  if (!options.offlineThreshold.count()) return offline;
  const std::uint64_t now = utils::certainNowMs();
  for (const auto& member : members.pins()) {
    const std::uint64_t since = core_.db.getOutOfCoverageTime(member).value_or(0);
    if (since && since < now && std::chrono::milliseconds(now - since) > options.offlineThreshold)
      offline.add(member);
  }
  return offline;
}

void InactiveMemberChecker::prv_kickInactiveMembers(const data::Group& group,
                                                    utils::PinSet& reachable) {
  utils::PinSet inactive;
  if (options.questionableThreshold.count())
    inactive =
        core_.db.getQuestionableGroupMembers(group.id(), options.questionableThreshold.count());
  reachable.removeAll(inactive);
  const utils::PinSet offline = prv_longOffline(reachable);
  if (!group.isAdmin()) {
    for (const auto& member : offline.pins()) inactive.add(member);
    return prv_checkAdminStatus(group, inactive);
  }
  reachable.removeAll(offline);
  for (const auto& member : inactive.pins()) prv_removeGroupMember(group, member, "questionable");
  for (const auto& member : offline.pins()) prv_removeGroupMember(group, member, "offline");
}

void InactiveMemberChecker::prv_removeGroupMember(const data::Group& group, const Pin& member,
                                                  const char* state) {
  YUL_LOG(4) << logName << "::prv_removeGroupMember: removing pin=" << member << " from " << group
             << "; member has been " << state << " for too long";
  const std::uint64_t now = utils::nowMs();
  core_.db.setGroupMemberQuestionable(group.id(), member, false, now);
  if (!core_.syncSender.processRecord(group.id(), tables::groupMembers, Record(member.text()),
                                      OpType::Delete, To::AllMembers)) {
    return;
  }
  core_.syncSender.processRecord(group.id(), tables::inactiveContacts,
                                 {member.text(), std::to_string(now)}, OpType::Update, To::Nobody);
  core_.ui.sendList(
      ListKind::listAdd,
      data::GroupContactInactive{core_.contacts.getContactURI(group.id(), member), now},
      group.uri());
  core_.groups.members->deleteGroupMember(group, member, true);
  core_.db.deleteSpecialRecord(special_records::ignoreDeleteOf(group.id(), member));
}

// A group whose admins are all gone gets a new one.
void InactiveMemberChecker::prv_checkAdminStatus(const data::Group& group,
                                                 const utils::PinSet& inactive) {
  const auto inactiveAdmins = std::ranges::count_if(inactive.pins(), [&](const Pin& member) {
    return core_.db.isMemberAdmin(group.id(), member);
  });
  if (!inactiveAdmins || inactiveAdmins != core_.db.getNumAdmins(group.id()) ||
      group.canRequestAdminByPassword()) {
    return;
  }
  YUL_LOG(5) << logName << "::prv_checkAdminStatus: becoming admin";
  const Pin& user = core_.profile.pin;
  if (!core_.syncSender.processRecord(group.id(), tables::admin, {keys::admin(user), ""},
                                      OpType::Update, To::AllMembers)) {
    return;
  }
  core_.ui.sendList(ListKind::listChange,
                    data::GroupMember{user, core_.contacts.getContactURI(group.id(), user), true},
                    group.uri());
}

void InactiveMemberChecker::memberReady(const data::Group& group, const Pin& member, bool isAdmin,
                                        bool joinedAfterSelf) {
  const std::uint64_t now = utils::nowMs();
  core_.db.setGroupMemberQuestionable(group.id(), member, false, now);
  const utils::Uri uri = core_.contacts.getContactURI(group.id(), member);
  if (joinedAfterSelf) {
    core_.updates.sendUpdate({.groupId = group.id(),
                              .timestamp = now,
                              .updateType = data::GroupUpdateType::SomebodyNewJoinsTheGroup,
                              .contactUri = uri.text(),
                              .contactPin = member});
  }
  if (const auto former = core_.db.getRecord(group.id(), tables::inactiveContacts, member.text())) {
    const auto removed = utils::toNumberOr<std::uint64_t>(former->text() ? *former->text() : "", 0);
    core_.db.deleteFormerGroupMember(group.id(), member);
    core_.ui.sendList(ListKind::listRemove, data::GroupContactInactive{uri, removed}, group.uri());
  }
  if (const auto contact = core_.contacts.getContact(group.id(), member)) {
    YUL_LOG(4) << logName << "::memberReady: Contact that is ready: " << *contact;
    core_.ui.sendList(ListKind::listAdd, *contact);
  }
  core_.ui.sendList(ListKind::listAdd, data::GroupMember{member, uri, isAdmin}, group.uri());
  core_.emitter.groupEvent(metrics::Emitter::Event::GroupJoin, member.text(), group.displayName(),
                           group.isProtected(), group.description(), group.getCustomIcon());
}

void InactiveMemberChecker::setOutOfCoverage(const Pin& member, bool outOfCoverage) {
  core_.db.updateContactOutOfCoverage(member, outOfCoverage, utils::certainNowMs());
}

bool InactiveMemberChecker::deleteInactiveGroupContact(std::uint32_t groupId,
                                                       const utils::Uri& contact) {
  const Pin member = core_.contacts.getPinFromUri(contact);
  if (member != Pin()) return core_.db.deleteFormerGroupMember(groupId, member);
  YUL_LOG(2) << logName << "::deleteInactiveGroupContact: unable to delete contact, could not "
             << "resolve pin from contact uri.";
  return false;
}

}  // namespace kgx::sync
