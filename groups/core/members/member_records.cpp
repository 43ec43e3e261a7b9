/*
 * Writes the records by which the members of a group know one another, and answers requests for
 * them. For the user's own, describeSelf fills a queue that its caller has to process, as
 * addSelfToGroup does; his screen size goes separately as a single record. membersRequest reads
 * the stored records of others and sends them on, after checking that the registration id asked
 * for belongs to the PIN.
 */
#include "groups/core/members/member_records.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr auto& logName = GroupManager::logName;

}  // namespace

void MemberRecords::describeSelf(sync::SyncQueue& queue, const data::Contact& self,
                                 bool isAdmin) const {
  const Profile& profile = core_.profile;
  queue.add(tables::memberInfo, Record(keys::name(profile.pin), profile.displayName));
  // membersRequest compares these bytes with its own fromUint64 result, so the two must keep the
  // same encoding.
  queue.add(tables::memberInfo, Record::ofBytes(keys::registrationId(profile.pin),
                                                utils::fromUint64(profile.registrationId)));
  // A missing, unreadable or empty picture file just means no avatar record; the others are queued
  // regardless.
  if (std::string bytes;
      self.avatar && utils::file::readFromFile(*self.avatar, bytes) && !bytes.empty()) {
    queue.add(tables::memberInfo, Record::ofBytes(keys::avatar(profile.pin), bytes));
  }
  queue.add(tables::statusMessage, Record(profile.pin.text(), ""));
  if (isAdmin) queue.add(tables::admin, Record(keys::admin(profile.pin), ""));
}

std::optional<data::GroupMember> MemberRecords::addSelfToGroup(const data::Group& group,
                                                               const data::Contact& self,
                                                               bool isAdmin) {
  constexpr char operation[] = "::addSelfToGroup: ";
  const Profile& profile = core_.profile;
  YUL_LOG(5) << logName << operation << group << ' ' << self << " isAdmin=" << isAdmin;
  // Keeps a second call from writing the records, and announcing the user, again.
  if (core_.db.isMemberInGroup(group.id(), profile.pin, true)) {
    YUL_LOG(5) << logName << operation << "Group contains " << self << " already";
    return {};
  }
  // A registration id of 0 means that there is none yet. With ignoreServiceReady set, the user is
  // added even so, and 0 is what describeSelf writes.
  if (!profile.registrationId && !core_.globals.options.ignoreServiceReady) {
    YUL_LOG(2) << logName << operation << "Cannot obtain valid registrationId";
    return {};
  }
  try {
    auto queue = core_.syncSender.createSyncQueue(group);
    describeSelf(queue, self, isAdmin);
    // No recipient has been added to the queue, so this call by itself sends the records to
    // nobody.
    queue.process();
  } catch (const sync::exception&) {
    YUL_LOG(2) << logName << operation << "Failed to persist new group member " << self;
    return {};
  }
  YUL_LOG(6) << logName << operation << "Group member added successfully! " << self;
  // Reached only after the queue was processed without a sync exception, so neither the user
  // interface nor the analytics hear of a join that failed.
  core_.ui.sendList(ListKind::listAdd, self);
  core_.emitter.groupEvent(Event::GroupJoin, profile.pin.text(), group.displayName(),
                           group.isProtected(), group.description(), group.getCustomIcon());
  return data::GroupMember{profile.pin, profile.uri, isAdmin};
}

void MemberRecords::addResolutionOfSelf(const data::Group& group, bool sendToAll) {
  using To = sync::GroupSyncSender::To;
  const Profile& profile = core_.profile;
  YUL_LOG(7) << logName << "::addResolutionOfSelf: Starting";
  // Stored under the user's PIN, the key by which GroupMembers deletes it when a member goes. The
  // height is passed before the width.
  const Record size(profile.pin.text(), PictureManager::makeResolutionValue(profile.displayHeight,
                                                                            profile.displayWidth));
  core_.syncSender.processRecord(group.id(), tables::displaySizes, size, sync::OpType::Update,
                                 sendToAll ? To::AllMembers : To::Nobody);
}

void MemberRecords::membersRequest(const std::vector<utils::Member>& members,
                                   const data::Group& group, const Pin& requester) try {
  constexpr char operation[] = "::membersRequest: ";
  YUL_LOG(5) << logName << operation;
  auto queue = core_.syncSender.createSyncQueue(group);
  const auto info = [&](const std::string& key) {
    return core_.db.getRecord(group.id(), TableId::MemberInfo, key);
  };
  const auto send = [&](const char* table, const std::optional<Record>& record) {
    // Not everybody has a name or an avatar stored; what is missing is left out and the rest still
    // goes.
    if (record) queue.add(table, *record, sync::OpType::Send);
  };
  for (const auto& [registrationId, pin] : members) {
    const auto registration = info(keys::registrationId(pin));
    // Skips this member alone; the others asked for are still answered.
    if (!registration || !registration->bytes()) {
      YUL_LOG(3) << logName << operation << "Could not find regId for pin=" << pin;
      continue;
    }
    // Guards against a PIN that now belongs to another registration: if 7 is asked for with PIN A,
    // but the record of A says 9, nothing about A is sent.
    const bool isRight = *registration->bytes() == utils::fromUint64(registrationId);
    // One answer a minute for the same group, requester and member; another requester has a quota
    // of his own. A wrong registration id doesn't use it up, since take() is not reached then.
    if (isRight && !answers_.take(utils::joinIdAndPin(group.id(), requester) + pin.text()))
      continue;
    const auto key = isRight ? core_.keyManager.getMemberKeyRecord(group.id(), pin) : std::nullopt;
    // Both a wrong registration id and a missing key end here, under the same message. Without his
    // key the member's other records aren't sent either.
    if (!key) {
      YUL_LOG(3) << logName << operation << "regId didn't match member with pin=" << pin;
      continue;
    }
    send(tables::memberInfo, registration);
    send(tables::groupMembers, key);
    send(tables::memberInfo, info(keys::name(pin)));
    send(tables::memberInfo, info(keys::avatar(pin)));
  }
  // When the user is himself the requester, no recipient is added.
  if (requester != core_.profile.pin) queue.addDestination(requester);
  queue.process();
} catch (const sync::exception&) {
  YUL_LOG(6) << logName << "::membersRequest: cannot process records";
}

}  // namespace kgx::core
