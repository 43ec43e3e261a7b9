/*
 * Carries picture transfers step by step through one attempt each, from resizing to upload or
 * download. A request enters requests_, gets one of three places, makes sure of the MCC and then
 * of the group's token, and calls the store. Answers come back through the callback of prv_enter
 * or through handleGroupTokenAdded, and the request's state decides what follows. The MCC and the
 * tokens are shared between requests, so one request's lookup or refusal affects the others. An
 * attempt ends in prv_end, which tells the owner and gives the place to the next in line;
 * removeRequest drops a request without telling the owner.
 */
#include "groups/media/transfers/picture_transfer_manager.h"

#include <algorithm>

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/media/pictures/picture_sharing.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/server/message_sender.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/log/names.h"
#include "runtime/text/hex.h"
#include "security/crypto_error.h"

namespace kgx::image {

namespace {

// The extension becomes .jpg whatever it was: "a/b.png" with the mark "-orig" gives
// "a/b-orig.jpg". The result lies in the picture's own folder, so renaming it to the picture stays
// within one directory.
std::filesystem::path besides(const std::filesystem::path& picture, const char* mark) {
  return picture.parent_path() / (picture.stem().string() + mark + ".jpg");
}

}  // namespace

std::filesystem::path PictureTransfer::original() const { return besides(path, "-orig"); }

std::string PictureTransfer::printableMd5() const {
  std::string text;
  yul::string::hex::encode(text, md5, true);
  return text;
}

std::ostream& operator<<(std::ostream& out, State state) {
  return yul::log::printName(out << "KGX::image::state::", state,
                             {{State::Initialized, "InitializedState"},
                              {State::MccRequest, "MccRequestState"},
                              {State::TokenRequest, "TokenRequestState"},
                              {State::PinRegistration, "PinRegistrationState"},
                              {State::HttpTokenRequest, "HttpTokenRequestState"},
                              {State::Upload, "UploadState"},
                              {State::Download, "DownloadState"}});
}

}  // namespace kgx::image

namespace kgx::core {

namespace {

namespace file = utils::file;
using image::State;
using image::TransferStatus;

constexpr char logName[] = "KGX::core::PictureTransferManager";
constexpr char trying[] = "::tryToTransferGroupPicture: ";
constexpr char completed[] = "::groupPictureCloudCallCompleted: ";
constexpr char authHeaderName[] = "X-Corvina-Auth:";

// How a request waits for another's lookup of the MCC.
constexpr std::chrono::seconds delay{5};
// Attempts 0 to 5 wait while a lookup is pending, which makes six waits of 5 seconds, or about 30
// seconds. Attempt 6 goes on regardless.
constexpr std::uint32_t maxDelays = 5;

// Added to the store's time-out, so that our own timer fires only as a fallback, when the store
// has stayed silent.
constexpr std::chrono::seconds graceTime{30};  // in which the store's own time-out is told
constexpr std::ptrdiff_t maxAtOnce = 3;  // so that each gets through in its time on a slow line

// Answers and timers can outlive their request, as they hold it weakly or know just its id. They
// then end here, with a line in the log.
void logMissing(const char* operation, std::uint32_t requestId) {
  YUL_LOG(2) << logName << operation << "Could not find requestId=" << requestId;
}

}  // namespace

// Beginning

TransferStatus PictureTransferManager::uploadPicture(Transfer& transfer, std::uint32_t requestId) {
  constexpr char here[] = "::uploadPicture: ";
  YUL_LOG(7) << logName << here << "entered function";
  const auto group = core_.db.readGroup(transfer.id.groupId);
  if (!group) {
    YUL_LOG(2) << logName << "::uploadPicture : group does not exist "
               << "groupId=" << transfer.id.groupId;
    return TransferStatus::Success;
  }
  const std::string serverId = group->getServerGroupId();
  YUL_LOG(6) << logName << here << "groupId=" << group->id() << " groupServerId=" << serverId;
  // This comes before the check of the server id, so the picture is resized even while the group
  // has no such id. A later attempt finds no original and goes straight on, with the digest it was
  // given in the transfer.
  if (!compressOriginalPicture(transfer)) return TransferStatus::FailedResizeUnsuccessful;
  if (serverId.empty()) {
    YUL_LOG(5) << logName << here << "no group server id - try again later";
    return TransferStatus::FailedServerOrTransmissionError;
  }
  YUL_LOG(6) << logName << here << "starting picture upload...";
  addRequest(requestId, transfer, serverId);
  return TransferStatus::InProgress;
}

TransferStatus PictureTransferManager::downloadPicture(const Transfer& transfer,
                                                       std::uint32_t requestId) {
  constexpr char here[] = "::downloadPicture: ";
  YUL_LOG(6) << logName << here << "requestId=" << requestId;
  const auto group = core_.db.readGroup(transfer.id.groupId);
  // With the group gone there is nothing to fetch for, so this counts as done and not as a failure
  // to be repeated.
  if (!group) return TransferStatus::Success;
  const std::string serverId = group->getServerGroupId();
  if (serverId.empty()) {
    YUL_LOG(6) << logName << here << "Failed - No GroupServerID available for group " << group->id()
               << ", will retry later.";
    return TransferStatus::FailedServerOrTransmissionError;
  }
  YUL_LOG(5) << logName << here << "Starting download requestId=" << requestId;
  addRequest(requestId, transfer, serverId);
  return TransferStatus::InProgress;
}

bool PictureTransferManager::compressOriginalPicture(Transfer& transfer) {
  constexpr char here[] = "::compressGroupPicture: ";
  // The resized picture is written under a "-tmp" name and then renamed, so a half-written file
  // never stands at the transfer's path.
  const auto original = transfer.original(), resized = image::besides(transfer.path, "-tmp");
  // No original means that there is nothing to resize, as after an earlier attempt. The digest is
  // then left as it is.
  if (!file::exists(original)) return true;
  const std::uint64_t begun = utils::nowMs();
  bool done = false;
  try {
    core_.imageHelper.makeCorvinaPicture(original, resized);
    done = file::rename(resized, transfer.path);
    if (!done) file::remove(resized);
  } catch (const corvina::img_error&) {  // it is in the log
  }
  YUL_LOG(6) << logName << here << "duration= " << utils::nowMs() - begun;
  if (done) {
    // The digest is that of the original, not of the resized file, so it must be taken before the
    // original is removed below.
    transfer.md5 = core_.fileStore.computeMd5Hash(original);
    core_.pictures.sharing->corvinaImageCreated(transfer.id);
    YUL_LOG(6) << logName << here << "md5Hash=" << transfer.printableMd5();
  }
  // Reached after success and after a caught image error alike, so the original doesn't stay
  // behind in either case.
  file::remove(original);
  return done;
}

void PictureTransferManager::addRequest(std::uint32_t requestId, Transfer transfer,
                                        std::string serverGroupId) {
  const auto request =
      std::make_shared<Request>(std::move(transfer), requestId, std::move(serverGroupId));
  // A request already stored under this id is replaced. Callbacks hold requests weakly, so those
  // of the former one find nothing once it is released.
  requests_[requestId] = request;
  prv_beginWaiting();
}

void PictureTransferManager::removeRequest(std::uint32_t requestId) {
  // Calls already made to the store aren't stopped; their answers find the request gone. The freed
  // place is given away at once, and the owner isn't told.
  if (requests_.erase(requestId)) prv_beginWaiting();
}

// What the user shares doesn't wait behind all that others have shared.
void PictureTransferManager::prv_beginWaiting() {
  // A begun request keeps its place until it leaves requests_. With two begun, room is 1; if an
  // upload and a download wait, the upload gets it, even if its id is higher.
  auto room = maxAtOnce - std::ranges::count_if(
                              requests_, [](const auto& other) { return other.second->hasBegun; });
  for (const bool uploads : {true, false}) {
    for (const auto& [id, request] : requests_) {
      if (room <= 0) return;
      if (request->hasBegun || request->isUpload() != uploads) continue;
      // Set before the first step, so that the request counts as begun from here on. This loop
      // walks requests_ itself, so a step must not end a request directly; prv_transfer therefore
      // reports its failures through the loop's schedule.
      request->hasBegun = true;
      --room;
      prv_tryToTransferGroupPicture(*request, 0);
    }
  }
}

// The steps

void PictureTransferManager::prv_tryToTransferGroupPicture(Request& request,
                                                           std::uint32_t attempt) {
  YUL_LOG(6) << logName << trying << "requestId=" << request.requestId;
  // One lookup serves all: the others look again every 5 seconds instead of asking too.
  if (mcc_.pending && attempt <= maxDelays) return prv_delay(request, attempt);
  // If the request that looks up the MCC is removed or times out, prv_updateMcc isn't reached and
  // pending stays set. Clearing it here lets this request take over, or the rest would go on
  // waiting.
  if (std::exchange(mcc_.pending, false))
    YUL_LOG(3) << logName << trying << "not delaying requestId=" << request.requestId;

  // The expiry starts at 0, so the first request always makes a lookup.
  if (utils::nowMs() >= mcc_.expiry) {
    YUL_LOG(6) << logName << trying << "MCC not valid";
    // Must be set before the call, so that requests which begin meanwhile wait for this lookup.
    mcc_.pending = true;
    return core_.fileStore.getMccUrl(prv_enter(request, State::MccRequest),
                                     owner_.options.mccServiceUrl);
  }
  YUL_LOG(6) << logName << trying << "using MCC " << mcc_.code;
  prv_authorize(request);
}

void PictureTransferManager::prv_delay(Request& request, std::uint32_t attempt) {
  YUL_LOG(6) << logName << trying << "delaying requestId=" << request.requestId;
  // The request is held weakly, so a removal during the wait isn't undone by the timer. The state
  // is still Initialized, and no time-out of a step runs yet.
  core_.loop.schedule(
      [this, id = request.requestId, waiting = request.weak_from_this(), attempt] {
        const auto request = waiting.lock();
        if (!request) return logMissing(trying, id);
        yul::guarded(logName, [&] { prv_tryToTransferGroupPicture(*request, attempt + 1); });
      },
      "tryToTransferGroupPicture retry", delay);
}

void PictureTransferManager::prv_updateMcc(const std::string& text) {
  // The fallback value marks text that isn't a number. It is tested before the cast to a signed
  // code, and the code then becomes 0.
  constexpr std::uint32_t none = 0x80000000;
  const std::uint32_t number = utils::toNumberOr(text, none);
  if (number == none) {
    YUL_LOG(2) << State::MccRequest << completed
               << "MCC lookup received an invalid string - default to 0";
  }
  const auto code = number == none ? 0 : static_cast<std::int32_t>(number);
  // Tokens were asked for with the former code, so they are dropped when it changes and each group
  // has to ask again.
  if (code != mcc_.code) {
    tokens_.clear();
    YUL_LOG(6) << logName << "::updateMcc the new Mcc is: " << code;
  }
  const std::chrono::milliseconds timeToLive = owner_.options.mccTimeToLive;
  // Times are in milliseconds: a time to live of 60 seconds adds 60000. A failed lookup is kept
  // just as long, which spares a new one for each request. Leaving pending out resets it to false,
  // which releases the waiting requests.
  mcc_ = {.code = code, .expiry = utils::nowMs() + timeToLive.count()};
}

// Asks for the first thing that is still needed.
void PictureTransferManager::prv_authorize(Request& request) {
  const auto found = tokens_.find(request.id.groupId);
  if (found == tokens_.end()) {
    YUL_LOG(5) << State::Initialized << "::tryToTransferGroupPicture requesting access token";
    // The returned caller isn't needed, as the answer comes through handleGroupTokenAdded. The
    // call still sets the state by which waiting requests are found, and starts the time-out.
    prv_enter(request, State::TokenRequest);
    tokensAsked_[request.requestId] = request.id.groupId;
    core_.server.sendSharedGroupAccessRequest(request.serverGroupId, mcc_.code, request.requestId);
  } else if (const GroupToken& token = found->second; !token.oneTimeTokens) {
    prv_transfer(request, token.access);
  } else if (!token.pinRegistered) {
    core_.fileStore.registerId(prv_enter(request, State::PinRegistration), token.access);
  } else {
    core_.fileStore.getAuthToken(prv_enter(request, State::HttpTokenRequest), token.access);
  }
}

// The server is asked once for all requests of a group; who asked may be gone by now.
void PictureTransferManager::handleGroupTokenAdded(
    const yul::yul_im::SharedGroupAccessResponse& response) {
  constexpr char here[] = "::handleGroupTokenAdded: ";
  YUL_LOG(7) << logName << "::handleGroupTokenAdded";
  // Taking the entry out makes a second answer with the same id count as unknown.
  const auto asked = tokensAsked_.extract(response.requestId);
  if (response.resultCode)
    YUL_LOG(2) << logName << here << "bad result code: " << response.resultCode;
  if (!asked) return logMissing(here, response.requestId);
  if (const auto asker = requests_.find(asked.key()); asker != requests_.end())
    YUL_LOG(7) << logName << here << "request type " << asker->second->state;

  const std::uint32_t groupId = asked.mapped();
  // The first answer settles the matter for the group. Later answers to its other askers find no
  // entry and are just logged.
  std::erase_if(tokensAsked_, [&](const auto& other) { return other.second == groupId; });
  if (response.resultCode) return prv_checkForWaitingRequests(groupId);
  const GroupToken token{.access = {"https://" + response.cloudURL.value_or(""),
                                    authHeaderName + response.authHeader.value_or("")},
                         .oneTimeTokens = response.httpCode == 2};
  // insert leaves a token that is already there untouched, and with it the note that the PIN is
  // registered.
  const bool added = tokens_.insert({groupId, token}).second;
  YUL_LOG(6) << State::TokenRequest << here << "token received";
  YUL_LOG(6) << State::TokenRequest << here << (added ? "token added" : "token exists");
  prv_checkForWaitingRequests(groupId);
}

// Without a token they end, or they would keep their places from the pictures of other groups.
void PictureTransferManager::prv_checkForWaitingRequests(std::uint32_t groupId) {
  // The copy also holds each request by a shared pointer, so it stays alive for its turn even if
  // it has left requests_ by then.
  for (const auto& [id, request] : std::map(requests_)) {  // an end lets others begin
    YUL_LOG(6) << logName << "::pro_checkForWaitingRequests: "
               << "group=" << request->id.groupId << " state=" << request->state;
    // Requests in other steps are left alone: their own answers or timers move them on, and
    // authorizing them here would start a second step beside the first.
    if (request->id.groupId != groupId || request->state != State::TokenRequest) continue;
    tokens_.contains(groupId) ? prv_authorize(*request) : prv_handleErrors(*request, 500);
  }
}

void PictureTransferManager::prv_transfer(Request& request, const Access& access) {
  const char* here = request.isUpload() ? "::requestUpload: " : "::requestDownload: ";
  // The step is entered before anything can fail, since prv_endAfter notes the present state and
  // ends the request only if that still holds.
  const auto caller = prv_enter(request, request.isUpload() ? State::Upload : State::Download);
  const auto group = core_.db.readGroup(request.id.groupId);
  // The group is read again, because it may have been deleted while the earlier steps waited for
  // their answers.
  if (!group) {
    YUL_LOG(2) << logName << here << "no group for groupId=" << request.id.groupId;
    // A zero delay ends the attempt from the loop, with status 500. Ending it here would change
    // requests_ while prv_beginWaiting walks through it.
    return prv_endAfter(request, {});
  }
  corvina::Connection::Secret secret{
      prv_creatorOf(request), request.id.timestamp, group->uniqueName(), {}};
  try {
    // The key stays empty for a group that isn't protected. If loading it fails, the attempt ends
    // as a transitory error.
    if (group->isProtected()) secret.groupKey = core_.keyManager.loadSymmetricKey(*group);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << logName << here << "Cannot get symmetric key: " << error.what();
    return prv_endAfter(request, {});
  }
  request.isUpload()
      ? core_.fileStore.requestUpload(caller, access, secret, request.path, request.md5)
      : core_.fileStore.requestDownload(caller, access, secret, request.path, request.fileId);
}

// Who puts the file into the store, or has put it there.
Pin PictureTransferManager::prv_creatorOf(const Request& request) const {
  if (request.isUpload()) return core_.profile.pin;
  const auto record =
      core_.db.getRecord(request.id.groupId, tables::pictureFiles, request.id.key());
  // Without a record of the picture, the user's own PIN stands in for the creator.
  const Pin creator = record ? record->pinCreator : core_.profile.pin;
  YUL_LOG(7) << logName << "::pro_createPictureTransferRequest creator=" << creator;
  return creator;
}

// The store's answers

// Unless there is an answer to the present step by then.
void PictureTransferManager::prv_endAfter(Request& request, std::chrono::seconds time) {
  // Timers aren't cancelled. The steps of an attempt only move forward, so a changed state shows
  // that the answer came: a timer set in TokenRequest does nothing once the request is in Upload.
  core_.loop.schedule(
      [this, state = request.state, waiting = request.weak_from_this()] {
        const auto request = waiting.lock();
        if (request && request->state == state)
          yul::guarded(logName, [&] { prv_handleErrors(*request, 500); });
      },
      "PictureTransferManager_noAnswer", time);
}

// The request begins this step, for which the store is called. Some calls are never answered, as
// those of a user who is blocked.
corvina::Connection::Caller PictureTransferManager::prv_enter(Request& request, State state) {
  // The state must be set before the timer, which remembers it for comparison.
  request.state = state;
  prv_endAfter(request, core_.fileStore.options.timeout + graceTime);
  const auto complete = [this, id = request.requestId, waiting = request.weak_from_this()](
                            std::uint32_t status, const std::string& result) {
    YUL_LOG(7) << logName << completed << "requestId=" << id;
    // The lock keeps the request alive throughout the handling, even after prv_end has taken it
    // out of requests_.
    const auto request = waiting.lock();
    request ? prv_groupPictureCloudCallCompleted(*request, status, result)
            : logMissing(completed, id);
  };
  return {request.requestId, request.weak_from_this(), complete};
}

// Whatever comes of the lookup of the MCC, the transfer goes on; another failure ends the attempt.
void PictureTransferManager::prv_groupPictureCloudCallCompleted(Request& request,
                                                                std::uint32_t status,
                                                                const std::string& result) {
  const State state = request.state;
  // A failed lookup falls through to prv_updateMcc, whose fallback code lets the transfer
  // continue.
  if (status != 200 && state != State::MccRequest) return prv_handleErrors(request, status);
  YUL_LOG(7) << logName << completed << "Request type " << state;
  switch (state) {
    case State::MccRequest:
      prv_updateMcc(result);
      return prv_authorize(request);
    case State::PinRegistration:
    case State::HttpTokenRequest:
      return prv_useToken(request, result);
    case State::Upload:
      YUL_LOG(7) << state << completed << "upload succeeded";
      YUL_LOG(7) << state << "::groupPictureTransferSucceeded: upload succeeded. "
                 << "fileId=" << result;
      return prv_end(request, status, result);
    case State::Download:
      YUL_LOG(7) << state << completed << "download succeeded";
      return prv_end(request, status);
    // Initialized and TokenRequest expect no answer from the store, so one that comes then changes
    // nothing.
    default:
      YUL_LOG(2) << state << "::groupPictureCloudCallCompleted Invalid state";
  }
}

// The PIN is registered, or the result is a token for one use. Meanwhile the store may have refused
// the group's token to another request; this one then waits for its retry.
void PictureTransferManager::prv_useToken(Request& request, const std::string& result) {
  const auto found = tokens_.find(request.id.groupId);
  // The token may also have been cleared by a change of the MCC.
  if (found == tokens_.end()) {
    YUL_LOG(2) << request.state << "::groupPictureCloudCallCompleted could not find token";
    prv_end(request, 500);
  } else if (request.state == State::PinRegistration) {
    // Noted in the shared token, so the group's other requests skip the registration. It must
    // precede prv_authorize, which would otherwise register again.
    found->second.pinRegistered = true;
    prv_authorize(request);
  } else {
    // The one-time token replaces the header for this call alone; tokens_ keeps the group's token
    // for the next request.
    prv_transfer(request, {found->second.access.url, authHeaderName + result});
  }
}

bool PictureTransferManager::isPermanent(std::uint32_t status) {
  return status == 400 || status == 404 || status == 406 || status == 412;
}

void PictureTransferManager::prv_handleErrors(Request& request, std::uint32_t status) {
  constexpr char here[] = "::pro_handleErrors: ";
  YUL_LOG(5) << logName << here << "requestId=" << request.requestId << ", resultCode=" << status;
  const data::PictureId id = request.id;
  // Only what the store says of a file to be fetched can mean that no member need try it again.
  if (request.state != State::Download && isPermanent(status)) status = 500;
  if (status == 403) {
    YUL_LOG(7) << logName << here << "Bad authorization error. Requesting new token. ";
    // The next request of the group finds no token and asks the server for a new one.
    tokens_.erase(id.groupId);
  } else if (status == 500) {
    YUL_LOG(7) << logName << here << "Transitory error. Will retry. ";
  } else if (isPermanent(status) &&
             core_.db.hasRecord(id.groupId, tables::pictureFiles, id.key())) {
    YUL_LOG(7) << logName << here
               << "Permanent error, deleting PhotosO record for image=" << id.timestamp
               << ", in group=" << id.groupId;
    core_.syncSender.processRecord(id.groupId, tables::pictureFiles, database::Record(id.key()),
                                   sync::OpType::Delete, sync::GroupSyncSender::To::AllMembers);
  }
  prv_end(request, status);
}

void PictureTransferManager::prv_end(Request& request, std::uint32_t status,
                                     const std::string& fileId) {
  // Taken out before the owner is told, so hasRequest is already false then and the place is free.
  // The extracted node keeps the request alive until this method returns.
  const auto ended = requests_.extract(request.requestId);
  owner_.onTransferEnded(request.requestId, request, status, fileId);
  // Comes after the owner's call, so requests that the owner adds or removes in it are taken into
  // account.
  prv_beginWaiting();
}

}  // namespace kgx::core
