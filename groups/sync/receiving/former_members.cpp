/*
 * Sends somebody who was removed the record of his removal, two minutes after he has written.
 * hasWritten looks for that record and asks the quota, then schedules prv_tell, which reads the
 * record again and sends it to him alone.
 */
#include "groups/sync/receiving/former_members.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

constexpr auto& logName = GroupSyncReceiver::logName;
// Who has just joined again may write before his inviter does.
constexpr std::chrono::minutes grace{2};

}  // namespace

FormerMembers::~FormerMembers() {
  // The callbacks hold a bare this, so those still waiting must be cancelled before it goes.
  for (const auto& timer : timers_) {
    if (const auto waiting = timer.lock()) waiting->cancel();
  }
}

void FormerMembers::hasWritten(const data::Group& group, const Pin& sender) {
  const std::uint32_t groupId = group.id();
  // The quota is asked last: a sender without a removal on record does not use it up.
  if (!core_.db.hasRecord(groupId, tables::settings, keys::removal(sender)) ||
      !reminders_.take(utils::joinIdAndPin(groupId, sender)))
    return;
  std::erase_if(timers_, [](const auto& timer) { return timer.expired(); });
  timers_.push_back(
      core_.loop.schedule([=, this] { yul::guarded(logName, [&] { prv_tell(groupId, sender); }); },
                          "GroupSyncReceiver_tellFormerMember", grace));
}

// With the removal's own time: a later joining counts for more.
void FormerMembers::prv_tell(std::uint32_t groupId, const Pin& member) {
  const auto removed = core_.db.getRecord(groupId, tables::settings, keys::removal(member));
  // The removal may have been deleted during the grace period, and then there is nothing to tell.
  if (!removed) return;
  YUL_LOG(5) << logName << "::prv_tell: pin=" << member << " was removed from groupId=" << groupId;
  database::Record removal(member.text());
  removal.time = removed->time;
  removal.setAuthor(core_.profile.pin, core_.profile.registrationId);
  auto queue = core_.syncSender.createSyncQueue(groupId);
  queue.add(tables::groupMembers, std::move(removal), OpType::Send);
  queue.addDestination(member);
  queue.sendOptions = {.noDeliveryConfirmation = true};
  queue.process();
}

}  // namespace kgx::sync
