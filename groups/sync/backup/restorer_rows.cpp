// The list of restores, and the end of those that have stalled.
#include "groups/common/log_prefix.h"
#include "groups/common/text.h"
#include "groups/core/ui/removed_element.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "runtime/io/async_loop.h"

namespace kgx::core {

namespace {

using data::GroupRestore;

constexpr auto& logName = BackupManager::logName;
constexpr utils::LogPrefix scheduling{logName, "::prv_scheduleStalledRestoresReset: "};
// Two hours, and half a minute more for a timer set from a list, so that it fires once the strict
// comparison in prv_resetStalledRestores holds.
constexpr std::uint64_t stalledRestoreTimeout = 7200000, resetTimerSlack = 30000;  // milliseconds

// In these two states the restore waits for somebody else's answer; the timer leaves restores in
// other states alone.
bool isInProgress(const GroupRestore& restore) {
  return restore.state == GroupRestore::State::SharedGroupRecoveryRequestSent ||
         restore.state == GroupRestore::State::NegotiatingReEntryWithDevice;
}

// Its time, and none after now.
std::optional<std::uint64_t> findOldestInProgressRestore(const Restorer::Restores& restores,
                                                         std::uint64_t now) {
  std::optional<std::uint64_t> oldest;
  for (const auto& restore : restores) {
    // Starting from now also caps timestamps that lie ahead: with now at 1000, the times 1200 and
    // 900 give 1000, then 900. Without a restore in progress the result stays empty.
    if (isInProgress(restore)) oldest = std::min(oldest.value_or(now), restore.timestamp);
  }
  return oldest;
}

}  // namespace

Restorer::~Restorer() {
  // The timer's callback holds a bare this, so it mustn't run after the object is gone.
  if (resetTimer_) resetTimer_->cancel();
}

void Restorer::prv_updateGroupRestore(GroupRestore& restore, State::type state) {
  restore.previousState = std::exchange(restore.state, state);
  YUL_LOG(6) << logName << "::prv_updateGroupRestore: serverGroupId=" << restore.restoreStatusId
             << " state=" << state << " previousState=" << restore.previousState;
  // The interface hears only of a change that was stored.
  if (core_.db.updateGroupRestoreState(restore.restoreStatusId, state, restore.previousState))
    core_.ui.sendList(ListKind::listChange, restore);
}

bool Restorer::prv_deleteGroupRestore(const std::string& serverGroupId) {
  YUL_LOG(5) << logName << "::prv_deleteGroupRestore "
             << "preparing to delete GroupRestore for ServerGroupId=" << serverGroupId;
  if (!core_.db.deleteGroupRestore(serverGroupId)) return false;
  core_.ui.sendList(ListKind::listRemove,
                    data::RemovedElement<GroupRestore>{"restoreStatusId", serverGroupId});
  return true;
}

bool Restorer::deleteGroupRestore(const std::string& serverGroupId, bool removeFromBackup) {
  const auto restore = core_.db.getGroupRestore(serverGroupId);
  if (!restore) {
    YUL_LOG(6) << logName
               << "::deleteGroupRestore no GroupRestore with groupRestoreId=" << serverGroupId;
    return true;
  }
  if (removeFromBackup)
    owner_.requestRemoveMemberFromGroupBackup(restore->groupName, serverGroupId);
  return prv_deleteGroupRestore(serverGroupId);
}

bool Restorer::getGroupRestores(Restores& restores) {
  const std::uint64_t now = utils::nowMs();
  // Stalled restores are failed before the list is read, so the caller sees them as failed and the
  // timer is set for what is left. If either step fails, the timer stays as it was.
  if (!core_.db.resetAllStalledRestores(stalledRestoreTimeout, now) ||
      !core_.db.listRestorableGroups(restores))
    return false;
  prv_scheduleStalledRestoresReset(restores, now);
  return true;
}

void Restorer::prv_scheduleStalledRestoresReset() {
  // A pending timer is enough: when it fires, prv_resetStalledRestores sets the next one by the
  // oldest restore still in progress.
  if (!resetTimer_) return prv_startResetTimer(stalledRestoreTimeout);
  YUL_LOG(5) << scheduling << "timer already scheduled";
}

void Restorer::prv_scheduleStalledRestoresReset(const Restores& restores, std::uint64_t now) {
  // Cleared even if nothing is in progress, since the overload without arguments starts a timer
  // only when there is none.
  if (const auto timer = std::exchange(resetTimer_, nullptr)) timer->cancel();
  // A restore begun 90 minutes ago gives 1800000 + 30000 ms. For an overdue one, max yields now
  // and only the slack remains; without max the unsigned subtraction would wrap.
  if (const auto oldest = findOldestInProgressRestore(restores, now))
    return prv_startResetTimer(std::max(*oldest + stalledRestoreTimeout, now) - now +
                               resetTimerSlack);
  YUL_LOG(5) << scheduling << (restores.empty() ? "no restores" : "no in-progress restores");
}

void Restorer::prv_startResetTimer(std::uint64_t delay) {
  YUL_LOG(5) << scheduling << "reset timer scheduled " << delay << " ms from now";
  resetTimer_ = core_.loop.schedule(
      [this] { yul::guarded(logName, [this] { prv_resetStalledRestores(); }); },
      "BackupManager_prv_resetStalledRestores", std::chrono::milliseconds(delay));
}

void Restorer::prv_resetStalledRestores() {
  Restores restores;
  core_.db.listRestorableGroups(restores);
  const std::uint64_t now = utils::nowMs();
  // By reference, because prv_updateGroupRestore changes the state in the list itself, and the
  // scheduling below must no longer count that restore as in progress.
  for (auto& restore : restores) {
    if (isInProgress(restore) && restore.timestamp + stalledRestoreTimeout < now)
      prv_updateGroupRestore(restore, State::RecoveryFailedSuggestManualRetry);
  }
  prv_scheduleStalledRestoresReset(restores, now);
}

}  // namespace kgx::core
