#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "groups/media/transfers/connection.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "runtime/concern.h"

namespace kgx::image {

struct PictureTransfer {
  bool isUpload() const { return fileId.empty(); }

  data::PictureId id;
  std::filesystem::path path;  // to send, or to write
  std::string fileId = {};
  std::string md5 = {};  // bytes; of an upload's original, once that is resized
};

}  // namespace kgx::image

namespace kgx::core {

// The transfers that are under way, each in one attempt. Its steps, left out where their result is
// still at hand:
//
//   the device's mobile country code (MCC), by which the server chooses a store
//   the group's token, from the messaging server
//   for some tokens: the registration of the user's PIN, and a token for this one use
//   the upload or download
//
// The owner hears how an attempt ends. One that gets no answer stays until it is removed.
class PictureTransferManager : public yul::Concern<PersistedPictureTransferManager> {
 public:
  using Concern::Concern;

  void addRequest(std::uint32_t requestId, image::PictureTransfer transfer,
                  std::string serverGroupId);
  void removeRequest(std::uint32_t requestId) { requests_.erase(requestId); }
  void handleGroupTokenAdded(const yul::yul_im::SharedGroupAccessResponse& response);

 private:
  using Access = corvina::Connection::Access;
  struct Request : image::PictureTransfer, std::enable_shared_from_this<Request> {
    Request(PictureTransfer transfer, std::uint32_t requestId, std::string serverGroupId)
        : PictureTransfer(std::move(transfer)),
          requestId(requestId),
          serverGroupId(std::move(serverGroupId)) {}

    const std::uint32_t requestId;
    const std::string serverGroupId;
    bool waitsForToken = false;
  };
  struct GroupToken {
    Access access;
    bool oneTimeTokens;
    bool pinRegistered = false;
  };
  struct MccStatus {
    std::int32_t code = 0;
    std::uint64_t expiry = 0;  // milliseconds since 1970
    bool pending = false;      // a request is looking it up
  };
  using Step = std::function<void(Request& request, const std::string& result)>;

  void prv_tryToTransferGroupPicture(Request& request, std::uint32_t attempt);
  void prv_lookUpMcc(Request& request);
  void prv_updateMcc(const std::string& text);
  void prv_authorize(Request& request);
  void prv_transfer(Request& request, const Access& access);
  corvina::Connection::Caller prv_then(Request& request, Step next);
  void prv_end(Request& request, std::uint32_t status, const std::string& fileId);

  std::map<std::uint32_t, std::shared_ptr<Request>> requests_;
  std::map<std::uint32_t, GroupToken> tokens_;          // by group
  std::map<std::uint32_t, std::uint32_t> tokensAsked_;  // the group, by the id of who asked
  MccStatus mcc_;
};

}  // namespace kgx::core
