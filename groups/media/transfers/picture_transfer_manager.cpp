#include "groups/media/transfers/picture_transfer_manager.h"

#include "groups/common/text.h"
#include "groups/core/group/group.h"
#include "groups/core/host/profile.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/server/message_sender.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"

namespace kgx::core {

namespace {

constexpr char logName[] = "KGX::core::PictureTransferManager";
constexpr char authHeaderName[] = "X-Corvina-Auth:";

// How a request waits for another's lookup of the MCC.
constexpr std::chrono::seconds delay{5};
constexpr std::uint32_t maxDelays = 5;

}  // namespace

void PictureTransferManager::addRequest(std::uint32_t requestId, image::PictureTransfer transfer,
                                        std::string serverGroupId) {
  const auto request =
      std::make_shared<Request>(std::move(transfer), requestId, std::move(serverGroupId));
  requests_[requestId] = request;
  prv_tryToTransferGroupPicture(*request, 0);
}

void PictureTransferManager::prv_tryToTransferGroupPicture(Request& request,
                                                           std::uint32_t attempt) {
  constexpr char here[] = "::tryToTransferGroupPicture: ";
  if (mcc_.pending && attempt <= maxDelays) {
    YUL_LOG(6) << logName << here << "delaying requestId=" << request.requestId;
    core_.loop.schedule(
        [this, waiting = request.weak_from_this(), attempt] {
          if (const auto request = waiting.lock())
            yul::guarded(logName, [&] { prv_tryToTransferGroupPicture(*request, attempt + 1); });
        },
        "tryToTransferGroupPicture retry", delay);
    return;
  }
  if (std::exchange(mcc_.pending, false))
    YUL_LOG(3) << logName << here << "not delaying requestId=" << request.requestId;

  if (utils::nowMs() >= mcc_.expiry) {
    YUL_LOG(6) << logName << here << "MCC not valid";
    return prv_lookUpMcc(request);
  }
  YUL_LOG(6) << logName << here << "using MCC " << mcc_.code;
  prv_authorize(request);
}

// Whatever comes of it, the transfer goes on.
void PictureTransferManager::prv_lookUpMcc(Request& request) {
  mcc_.pending = true;
  core_.fileStore.getMccUrl({request.requestId, request.weak_from_this(),
                             [this, &request](std::uint32_t, const std::string& result) {
                               prv_updateMcc(result);
                               prv_authorize(request);
                             }},
                            owner_.options.mccServiceUrl);
}

void PictureTransferManager::prv_updateMcc(const std::string& text) {
  const auto code = static_cast<std::int32_t>(utils::toNumberOr<std::uint32_t>(text, 0));
  if (!code) YUL_LOG(2) << logName << ": MCC lookup received an invalid string - default to 0";
  if (code != mcc_.code) {
    tokens_.clear();
    YUL_LOG(6) << logName << "::updateMcc the new Mcc is: " << code;
  }
  const std::chrono::milliseconds timeToLive = owner_.options.mccTimeToLive;
  mcc_ = {.code = code, .expiry = utils::nowMs() + timeToLive.count()};
}

void PictureTransferManager::prv_authorize(Request& request) {
  const std::uint32_t groupId = request.id.groupId;
  const auto found = tokens_.find(groupId);
  request.waitsForToken = found == tokens_.end();
  if (request.waitsForToken) {
    YUL_LOG(5) << logName << "::tryToTransferGroupPicture requesting access token";
    tokensAsked_[request.requestId] = groupId;
    core_.server.sendSharedGroupAccessRequest(request.serverGroupId, mcc_.code, request.requestId);
    return;
  }

  const GroupToken& token = found->second;
  if (!token.oneTimeTokens) return prv_transfer(request, token.access);
  if (!token.pinRegistered) {
    const auto registered = [this, groupId](Request& request, const std::string&) {
      if (tokens_.contains(groupId)) tokens_[groupId].pinRegistered = true;
      prv_authorize(request);
    };
    return core_.fileStore.registerId(prv_then(request, registered), token.access);
  }
  const auto granted = [this, url = token.access.url](Request& request, const std::string& once) {
    prv_transfer(request, {url, authHeaderName + once});
  };
  core_.fileStore.getAuthToken(prv_then(request, granted), token.access);
}

// The server is asked once for all requests of a group; who asked may be gone by now.
void PictureTransferManager::handleGroupTokenAdded(
    const yul::yul_im::SharedGroupAccessResponse& response) {
  constexpr char here[] = "::handleGroupTokenAdded: ";
  const auto asked = tokensAsked_.extract(response.requestId);
  if (response.resultCode) {
    YUL_LOG(2) << logName << here << "bad result code: " << response.resultCode;
    return;
  }
  if (!asked) {
    YUL_LOG(2) << logName << here << "Could not find requestId=" << response.requestId;
    return;
  }
  const std::uint32_t groupId = asked.mapped();
  std::erase_if(tokensAsked_, [&](const auto& other) { return other.second == groupId; });
  tokens_.insert({groupId,
                  {.access = {"https://" + response.cloudURL.value_or(""),
                              authHeaderName + response.authHeader.value_or("")},
                   .oneTimeTokens = response.httpCode == 2}});

  for (const auto& [id, request] : requests_) {
    if (request->id.groupId == groupId && request->waitsForToken) prv_authorize(*request);
  }
}

void PictureTransferManager::prv_transfer(Request& request, const Access& access) {
  const char* here = request.isUpload() ? "::requestUpload: " : "::requestDownload: ";
  const auto group = core_.db.readGroup(request.id.groupId);
  if (!group) {
    YUL_LOG(2) << logName << here << "no group for groupId=" << request.id.groupId;
    return;
  }
  corvina::Connection::Secret secret{
      core_.profile.pin, request.id.timestamp, group->uniqueName(), {}};
  try {
    if (group->isProtected()) secret.groupKey = core_.keyManager.loadSymmetricKey(*group);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << logName << here << "Cannot get symmetric key: " << error.what();
    return;
  }

  const auto caller = prv_then(request, [this](Request& request, const std::string& fileId) {
    prv_end(request, 200, fileId);
  });
  if (request.isUpload())
    return core_.fileStore.requestUpload(caller, access, secret, request.path, request.md5);
  if (const auto record = core_.db.getRecord(group->id(), tables::pictureFiles, request.id.key()))
    secret.sender = record->pinCreator;
  core_.fileStore.requestDownload(caller, access, secret, request.path, request.fileId);
}

// The next step follows a success; a failure ends the attempt.
corvina::Connection::Caller PictureTransferManager::prv_then(Request& request, Step next) {
  return {
      request.requestId, request.weak_from_this(),
      [this, &request, next = std::move(next)](std::uint32_t status, const std::string& result) {
        status == 200 ? next(request, result) : prv_end(request, status, {});
      }};
}

void PictureTransferManager::prv_end(Request& request, std::uint32_t status,
                                     const std::string& fileId) {
  if (status == 403) {
    YUL_LOG(7) << logName << "::pro_handleErrors: Bad authorization error. Requesting new token. ";
    tokens_.erase(request.id.groupId);
  }
  const auto ended = requests_.extract(request.requestId);
  owner_.onTransferEnded(request.requestId, request, status, fileId);
}

}  // namespace kgx::core
