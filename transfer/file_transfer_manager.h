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

class CloudTransfers;
class IncomingTransfers;
class LargePictures;
class OutgoingTransfers;
class TransferExchange;
class TransferRecords;

// Sends files and pictures in chats, and receives them: in one packet, in chunks, or through a
// store in the cloud.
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
    } autoReceive;
    struct Cloud {
      std::chrono::milliseconds responseTimeout;
      std::chrono::milliseconds uploadRetryPeriod;
      bool verifyCertificate;
    } cloud;

    bool autoLargePicturesAllowed = true;
    std::chrono::milliseconds earlyChunkTimeout{10000};  // of chunks that come before their offer
  };

  FileTransferManager(Neighbours neighbours, Options options);
  ~FileTransferManager();
  FileTransferManager(const FileTransferManager&) = delete;
  FileTransferManager& operator=(const FileTransferManager&) = delete;

 private:
  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<TransferRecords> records;  // and what the user sees of them
  const std::unique_ptr<OutgoingTransfers> outgoing;
  const std::unique_ptr<IncomingTransfers> incoming;
  const std::unique_ptr<TransferExchange> exchange;    // the talk between both ends, chunk by chunk
  const std::unique_ptr<LargePictures> largePictures;  // after their small form
  const std::unique_ptr<CloudTransfers> cloud;
};

}  // namespace kmx::core
