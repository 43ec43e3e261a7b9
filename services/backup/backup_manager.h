#pragma once

#include <functional>
#include <memory>
#include <string>

#include "store/profile/settings.h"
#include "transfer/directory_whitelist.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io
namespace kmx::data {
class Profile;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

// Writes all chats into an encrypted file, now and then, and reads them back. Either blocks the
// loop until it is done. A backup that fails turns backups off, and leaves the last file as it was.
class BackupManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    data::Profile& profile;
    kmxds::MessageSender& ui;
    std::function<void()> onExpiringMessages;  // have been restored
  };

  // The first folder is the default one; throws init_error when there is none.
  BackupManager(Neighbours neighbours, DirectoryWhitelist directories);
  ~BackupManager();
  BackupManager(const BackupManager&) = delete;
  BackupManager& operator=(const BackupManager&) = delete;
  void removeBackupFile(const std::string& path);  // throws yul::os::system_error
  bool backup();  // whether there is a new file; the record tells what went wrong
  // Whether all of it was read and stored. Goes on after the chats that the record says are there,
  // which is for the caller to reset.
  bool restore(const std::string& path);

 private:
  std::string prv_resolvePath(const std::string& path) const;
  void prv_record(const data::DataBackup::Changes& changes);
  void prv_resetTimer(std::int64_t seconds);

  const Neighbours core_;
  const DirectoryWhitelist directories_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
