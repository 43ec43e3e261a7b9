#pragma once

#include <memory>
#include <string>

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
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

class ConversationManager;

// Writes all chats into an encrypted file, now and then, and reads them back.
class BackupManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    data::Profile& profile;
    kmxds::MessageSender& ui;
    ConversationManager& conversations;
  };

  // The first folder is the default one; throws init_error when there is none.
  BackupManager(Neighbours neighbours, DirectoryWhitelist directories);
  ~BackupManager();
  BackupManager(const BackupManager&) = delete;
  BackupManager& operator=(const BackupManager&) = delete;
  void removeBackupFile(const std::string& path);  // throws yul::os::system_error
  bool backup();  // whether there is a new file; the record tells what went wrong
  bool restore(const std::string& path);  // whether all of it was read

 private:
  const Neighbours core_;
  const DirectoryWhitelist directories_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
