/*
 * Backs up and restores the chats of one profile, with a timer on the loop that starts each next
 * backup. A run loads the settings from the database, streams the document through a
 * BackupFile::Writer, then records the outcome in the database and tells the UI. Success arms the
 * timer again, while a failure empties the stored path and so ends the chain of runs. A restore
 * goes the other way and arms the timer when it has succeeded. Names from callers pass
 * prv_resolvePath() before a file is touched.
 */
#include "services/backup/backup_manager.h"

#include <unistd.h>

#include <array>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "services/backup/backup_file.h"
#include "services/backup/document.h"
#include "store/files.h"
#include "store/profile/profile.h"
#include "store/profile/settings.h"

namespace kmx::core {
namespace {

using backup::logName;
using data::DataBackup;

// A read that returns fewer bytes than this marks the end of the document, so the request and the
// comparison in restore() must use the same number.
constexpr std::size_t readSize = 16384;

// Code 0 stands for a failure without an errno and becomes GeneralFailure without a log line.
DataBackup::Error::type errorFor(int code) {
  if (code == EACCES) return DataBackup::Error::AccessDenied;
  if (code == ENOENT) return DataBackup::Error::DirectoryNotFound;
  if (code == ENOSPC) return DataBackup::Error::InsufficientDiskSpace;
  if (code) YUL_LOG(2) << logName << ": Unexpected system error: " << yul::os::errorText(code);
  return DataBackup::Error::GeneralFailure;
}

int errnoOf(const std::runtime_error& error) {
  if (const auto* const own = dynamic_cast<const backup_error*>(&error)) return own->code;
  const auto* const system = dynamic_cast<const yul::os::system_error*>(&error);
  return system ? system->code() : 0;
}

}  // namespace

BackupManager::BackupManager(Neighbours neighbours, DirectoryWhitelist directories)
    : core_(std::move(neighbours)), directories_(std::move(directories)) {
  if (directories_.directories().empty()) throw init_error("Backup whitelist is empty");
  data::files::createDirectory(directories_.directories().front(), {0700});
  std::int64_t delay = 0;
  data::succeeds([&] {
    const auto settings = DataBackup::load(core_.db);
    const std::int64_t now = data::now();
    // With no usable time the delay stays 0 and a backup is tried at once. A last backup 3600
    // seconds ago and a period of 86400 give 82800.
    if (settings.last && *settings.last >= 0 && *settings.last <= now)  // else the clock was ahead
      delay = *settings.last + settings.period - now;
  });
  // An overdue backup gives a negative delay, such as -3600 when 90000 seconds have passed of
  // 86400.
  prv_resetTimer(std::max<std::int64_t>(delay, 0));
}

// The timer's callback holds this object's address, so it must not outlive it.
BackupManager::~BackupManager() { timer_->cancel(); }

bool BackupManager::backup() {
  std::int64_t period = 24 * 3600;
  try {
    const auto settings = DataBackup::load(core_.db);
    // A period of 0 would start the next backup as soon as one ends, and each blocks the loop.
    period = std::max<std::int64_t>(settings.period, 1);
    // No timer is armed here, so the runs stop until a restore succeeds or a new manager is made.
    if (settings.path.empty()) {
      YUL_LOG(5) << logName << ": Not performing backup; backups not enabled";
      return false;
    }
    if (!core_.profile->restoreFile.empty()) {  // it may be the same file
      YUL_LOG(4) << logName << ": Not performing backup; the last one is yet to be restored";
      prv_resetTimer(period);
      return false;
    }
    const std::string path = prv_resolvePath(settings.path);
    YUL_LOG(5) << logName << ": Performing backup to " << path;
    BackupFile::Writer file(core_.profile, core_.crypto, path);
    backup::writeDocument(core_.db, [&](std::string_view piece) { file.write(piece); });
    file.finish();
    // Comes after finish(), so that the time of the last backup stands for a whole file.
    prv_record({.error = std::optional<DataBackup::Error::type>(), .last = data::now()});
    prv_resetTimer(period);
    YUL_LOG(5) << logName << ": Completed backup to file";
    return true;
  } catch (const yul::fatal_error&) {
    throw;
  } catch (const std::runtime_error& error) {
    YUL_LOG(2) << logName << ": Failed to perform backup: " << error.what();
    // The empty path is what turns backups off. If it can't be stored, the old path still counts,
    // and the timer is armed to try again.
    const bool isOff = data::succeeds(logName, ": Error disabling backup: ", [&] {
      prv_record({.path = "", .error = errorFor(errnoOf(error))});
    });
    if (!isOff) prv_resetTimer(period);
    return false;
  }
}

bool BackupManager::restore(const std::string& name) {
  try {
    const std::string path = prv_resolvePath(name);
    YUL_LOG(5) << logName << ": Restoring backup file from " << path;
    BackupFile::Reader file(core_.profile, core_.crypto, path);
    // A restore that was cut short after three chats finds 3 here and goes on with the fourth. The
    // Reader is made first, so a file it refuses leaves the record alone.
    const std::int64_t done = DataBackup::load(core_.db).restoredChats.value_or(0);
    DataBackup::update(core_.db, {.restoredChats = done});
    // A document of exactly 16384 bytes takes two calls: a full piece, then an empty one that ends
    // it.
    backup::readDocument(
        {core_.db, core_.ui, core_.onExpiringMessages, done},
        [&](std::string& piece) { return file.read(piece, readSize) == readSize; });
    YUL_LOG(5) << logName << ": Completed restore from backup";
    // The caller turns backups on again.
    prv_resetTimer(std::max<std::int64_t>(DataBackup::load(core_.db).period, 1));
    return true;
  } catch (const yul::fatal_error&) {
    throw;
  } catch (const std::runtime_error& error) {
    if (errnoOf(error) == ENOENT) {
      YUL_LOG(4) << logName << ": Skipping restore since restore file=" << name
                 << " does not exist";
    } else {
      YUL_LOG(2) << logName << ": Can't restore: " << error.what();
    }
    return false;
  }
}

void BackupManager::removeBackupFile(const std::string& name) {
  const std::string path = prv_resolvePath(name);
  ::unlink(BackupFile::unfinishedPath(path).c_str());
  if (::unlink(path.c_str()) == 0)
    YUL_LOG(5) << logName << ": Removed existing backup file " << path;
}

// A bare name lies in the default folder.
std::string BackupManager::prv_resolvePath(const std::string& path) const {
  // The two dot names have no slash but lead to a folder, so they must pass the whitelist like a
  // full path.
  if (path.find('/') == path.npos && path != "." && path != "..") {
    return std::filesystem::path(directories_.directories().front()) / path;
  }
  std::optional<DirectoryWhitelist::SymlinkRules> rules;
  if (directories_.isAllowed(path, rules)) return path;
  YUL_LOG(2) << logName << ": Path " << path << " is not whitelisted";
  // The same code as a refusal by the system, so backup() records AccessDenied for both.
  throw yul::os::system_error(EACCES);
}

// Stores before it sends, so the UI doesn't hear of a change that the database refused.
void BackupManager::prv_record(const DataBackup::Changes& changes) {
  DataBackup::update(core_.db, changes);
  sendList(core_.ui, kmxds::ListMessage::listChange, kmxds::list::global, std::array{changes},
           {.logType = "dataBackup"});
}

// Cancelling first keeps at most one backup pending. The pointer is null just for the
// constructor's call.
void BackupManager::prv_resetTimer(std::int64_t seconds) {
  if (timer_) timer_->cancel();
  timer_ = core_.loop.schedule([this] { yul::guarded(logName, [this] { backup(); }); }, "backup",
                               std::chrono::seconds(seconds));
}

}  // namespace kmx::core
