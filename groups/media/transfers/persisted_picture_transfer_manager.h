#pragma once

#include <chrono>
#include <filesystem>
#include <string>

#include "groups/forward.h"
#include "groups/storage/outbox/persisted_connection.h"
#include "runtime/os/permissions.h"

namespace kgx::core {

// Moves pictures to and from the file store. Each transfer is stored, and tried again until it has
// succeeded or is given up.
class PersistedPictureTransferManager : public database::PersistedConnection {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Outside& outside;
    const Profile& profile;
    database::DatabaseManager& db;
    corvina::ImageHelper& imageHelper;
    corvina::Connection& fileStore;
    PictureManager& pictures;
    KeyManager& keyManager;
    proxy::MessageSender& server;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    Settings retries;
    std::string mccServiceUrl;
    std::chrono::seconds mccTimeToLive;
    std::filesystem::path photosDirectory;
    yul::os::Permissions directoryMode;
    std::chrono::seconds uploadDelay{10};
  };

  PersistedPictureTransferManager(Neighbours neighbours, Options options);

  // Makes the folder of the group's pictures, if it is missing.
  bool preparePictureDirectory(std::uint32_t groupId) const;

  // The server's answer to a request for access to a group's files.
  void handleGroupTokenAdded(const yul::yul_im::SharedGroupAccessResponse& response);

  const Options options;

 private:
  bool pro_retry() override;

  const Neighbours core_;
};

}  // namespace kgx::core
