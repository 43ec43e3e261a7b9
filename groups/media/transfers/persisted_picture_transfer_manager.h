#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/storage/outbox/persisted_connection.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/os/permissions.h"

namespace kgx::image {
struct PictureTransfer;
enum class TransferStatus;
}  // namespace kgx::image

namespace kgx::core {

class PictureTransferManager;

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
  ~PersistedPictureTransferManager() override;

  // Makes the folder of the group's pictures, if it is missing.
  bool preparePictureDirectory(std::uint32_t groupId) const;

  // Keeps a copy of the source; a little later that is resized into the file, which is uploaded.
  void uploadGroupPicture(data::PictureId id, const std::filesystem::path& file,
                          const std::filesystem::path& source);
  void downloadGroupPicture(data::PictureId id, const std::filesystem::path& file,
                            const std::string& fileId);
  void cancelTransfers(data::PictureId id);
  bool cancelDownloads(data::PictureId id);  // whether an upload goes on

  // The server's answer to a request for access to a group's files.
  void handleGroupTokenAdded(const yul::yul_im::SharedGroupAccessResponse& response);

  // For the running transfers: how one has ended.
  void onTransferEnded(std::uint32_t requestId, const image::PictureTransfer& transfer,
                       std::uint32_t status, const std::string& fileId);

  const Options options;

 private:
  using Message = database::UnsentMessage;

  void prv_uploadGroupPicture(std::uint32_t messageId);
  std::optional<Message> prv_store(const image::PictureTransfer& transfer, const char* operation);
  std::optional<image::PictureTransfer> prv_read(Message& message);
  bool prv_noteAttempt(Message& message, const image::PictureTransfer& transfer,
                       image::TransferStatus status);
  bool prv_cancel(data::PictureId id, bool uploadsToo);
  void prv_giveUp(Message& message);
  void prv_removeUnwanted(const image::PictureTransfer& transfer) const;
  void prv_handleErrors(std::uint32_t requestId, std::uint32_t status);

  bool pro_retry() override;
  std::optional<std::string> prv_findServerId(const Message& message) const;
  bool prv_mayRetry(const Message& message) const;
  bool prv_retry(Message& message, const std::string& serverId);

  const Neighbours core_;
  const std::unique_ptr<PictureTransferManager> running_;
  std::map<std::uint32_t, std::shared_ptr<yul::io::TimerTask>> uploadTimers_;  // by message id
};

}  // namespace kgx::core
