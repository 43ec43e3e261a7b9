#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "runtime/concern.h"
#include "runtime/os/permissions.h"
#include "transfer/directory_whitelist.h"

namespace yul::http {
class Multi;
}
namespace yul::io {
class AsyncLoop;
}
namespace kmx::data {
class IdGenerator;
class Profile;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
}
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::img {
class ImageProcessor;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::metrics {
class Emitter;
}

namespace kmx::core {

class ConversationManager;
class HvxMessenger;
class ProtectionManager;
class UserManager;

class BlobSender;
class CloudTransferManager;
class IncomingTransfers;
class LargePictures;
class OutgoingTransfers;
class TransferExchange;
class TransferRecords;

// Sends files and pictures in chats, and receives them: in one packet, in chunks, or through a
// store in the cloud. A transfer lives in memory only; those that a run leaves unfinished have
// failed, unless the relay has them.
//
// The way of a file in chunks, by member:
//
//   the offer    outgoing, blobs; there: incoming
//   the answer   incoming, exchange, blobs; here: incoming, exchange
//   each chunk   exchange, blobs; there: incoming, exchange; the relay's report: exchange
class FileTransferManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const data::Profile& profile;
    const data::IdGenerator& ids;
    metrics::Emitter& emitter;
    yul::http::Multi& http;
    img::ImageProcessor& images;
    kmxds::MessageSender& ui;
    hvx::YulImSender& sender;
    HvxMessenger& hvxMessenger;
    UserManager& users;
    ConversationManager& conversations;
    ProtectionManager& protection;
  };
  struct Options {
    std::uint32_t maxConcurrentTransfers;
    std::chrono::milliseconds offeredTimeout;
    std::chrono::milliseconds progressingTimeout;

    struct Staging {  // files on their way
      std::string directory;
      yul::os::Permissions permissions;
    } staging;
    struct Transmit {
      yul::os::Permissions permissions;
      std::uint32_t maxSize;  // bytes
      DirectoryWhitelist directories;
      std::uint32_t maxPictureSourceSize;
    } transmit;
    struct Receive {
      DirectoryWhitelist directories;
      yul::os::Permissions permissions;
      std::uint32_t maxSize;
      std::uint32_t maxSmallPictureSize;
    } receive;
    struct AutoReceive {  // without asking the user
      std::string directory;
      yul::os::Permissions directoryPermissions;
      yul::os::Permissions filePermissions;
      std::uint32_t maxSize;
      std::string previousDirectory = {};  // where an earlier version kept them
    } autoReceive;
    struct Cloud {
      std::chrono::milliseconds responseTimeout;
      std::chrono::milliseconds uploadRetryPeriod;
      bool verifyCertificate;
      std::string baseUrl;
      std::string service;
      std::string authType, authId, authToken;
    } cloud;

    bool autoLargePicturesAllowed = true;
    bool simulateLowMemory = false;  // a test switch: no picture can be made smaller
    std::chrono::milliseconds earlyChunkTimeout{10000};  // of chunks that come before their offer
    std::string cleanUpDirectory = {};  // another one whose files go unless a record has their name
  };

  // Sets up its folders, and fails what the last run has left. Throws init_error and
  // std::filesystem::filesystem_error.
  FileTransferManager(Neighbours neighbours, Options options);
  ~FileTransferManager();
  FileTransferManager(const FileTransferManager&) = delete;
  FileTransferManager& operator=(const FileTransferManager&) = delete;

  // Whether there is no place for one more beside so many; that is logged.
  bool isFull(std::size_t count) const;
  // What waits for somebody's answer doesn't count: offers have places of their own.
  bool tooManyTransfers() const;
  // Where the file of a record is kept that the user names no path for.
  std::string finalPath(std::int64_t recordId) const;

 private:
  void prv_verifyAutoReceiveDirectory() const;
  void prv_movePreviousDirectory() const;

  const Neighbours core_;

 public:
  const Options options;
  const DirectoryWhitelist autoReceiveWhitelist;

  const std::unique_ptr<TransferRecords> records;  // and what the user sees of them
  const std::unique_ptr<BlobSender> blobs;         // all that goes to peers
  const std::unique_ptr<OutgoingTransfers> outgoing;
  const std::unique_ptr<IncomingTransfers> incoming;
  const std::unique_ptr<TransferExchange> exchange;    // the talk between both ends, chunk by chunk
  const std::unique_ptr<LargePictures> largePictures;  // after their small form
  const std::unique_ptr<CloudTransferManager> cloud;
};

std::ostream& operator<<(std::ostream& out, const FileTransferManager&);

}  // namespace kmx::core
