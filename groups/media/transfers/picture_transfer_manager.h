#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>

#include "groups/media/transfers/connection.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "runtime/concern.h"

namespace kgx::image {

struct PictureTransfer {
  bool isUpload() const { return fileId.empty(); }
  std::filesystem::path original() const;  // of an upload, until that is resized into the file
  std::string printableMd5() const;

  data::PictureId id;
  std::filesystem::path path;  // to send, or to write
  std::string fileId = {};
  std::string md5 = {};  // bytes; of an upload's original, once that is resized
};

// What came of beginning a transfer.
enum class TransferStatus {
  Success,  // nothing is left to do: the group is gone
  InProgress,
  FailedResizeUnsuccessful,
  FailedServerOrTransmissionError,  // it may begin later
};

// The steps of an attempt. Those are left out whose result is still at hand.
enum class State {
  Initialized,
  MccRequest,        // the device's mobile country code, by which the server chooses a store
  TokenRequest,      // the group's token, from the messaging server
  PinRegistration,   // for some tokens: the user's PIN with the store,
  HttpTokenRequest,  // and then a token for this one use
  Upload,
  Download,
};
std::ostream& operator<<(std::ostream& out, State state);

}  // namespace kgx::image

namespace kgx::core {

// The transfers that are under way, each in one attempt: a few, for which the others wait. The
// owner hears how an attempt ends, never within the call that begins it.
class PictureTransferManager : public yul::Concern<PersistedPictureTransferManager> {
 public:
  using Concern::Concern;
  using Transfer = image::PictureTransfer;

  image::TransferStatus uploadPicture(Transfer& transfer, std::uint32_t requestId);
  image::TransferStatus downloadPicture(const Transfer& transfer, std::uint32_t requestId);
  // Resizes the original, if it is still there, and enters its digest. It is gone afterwards.
  bool compressOriginalPicture(Transfer& transfer);

  void addRequest(std::uint32_t requestId, Transfer transfer, std::string serverGroupId);
  void removeRequest(std::uint32_t requestId);
  bool hasRequest(std::uint32_t requestId) const { return requests_.contains(requestId); }
  void handleGroupTokenAdded(const yul::yul_im::SharedGroupAccessResponse& response);

  static bool isPermanent(std::uint32_t status);  // another attempt would fare no better

 private:
  using Access = corvina::Connection::Access;
  struct Request : Transfer, std::enable_shared_from_this<Request> {
    Request(Transfer transfer, std::uint32_t requestId, std::string serverGroupId)
        : Transfer(std::move(transfer)),
          requestId(requestId),
          serverGroupId(std::move(serverGroupId)) {}

    const std::uint32_t requestId;
    const std::string serverGroupId;
    image::State state = image::State::Initialized;
    bool hasBegun = false;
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

  void prv_beginWaiting();
  void prv_tryToTransferGroupPicture(Request& request, std::uint32_t attempt);
  void prv_delay(Request& request, std::uint32_t attempt);
  void prv_updateMcc(const std::string& text);
  void prv_authorize(Request& request);
  void prv_checkForWaitingRequests(std::uint32_t groupId);
  void prv_transfer(Request& request, const Access& access);
  Pin prv_creatorOf(const Request& request) const;

  corvina::Connection::Caller prv_enter(Request& request, image::State state);
  void prv_endAfter(Request& request, std::chrono::seconds time);
  void prv_groupPictureCloudCallCompleted(Request& request, std::uint32_t status,
                                          const std::string& result);
  void prv_useToken(Request& request, const std::string& result);
  void prv_handleErrors(Request& request, std::uint32_t status);
  void prv_end(Request& request, std::uint32_t status, const std::string& fileId = {});

  std::map<std::uint32_t, std::shared_ptr<Request>> requests_;
  std::map<std::uint32_t, GroupToken> tokens_;          // by group
  std::map<std::uint32_t, std::uint32_t> tokensAsked_;  // the group, by the id of who asked
  MccStatus mcc_;
};

}  // namespace kgx::core
