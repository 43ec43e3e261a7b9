#include "groups/media/transfers/persisted_picture_transfer_manager.h"

#include "groups/common/files.h"
#include "groups/common/text.h"
#include "groups/core/host/outside.h"
#include "groups/media/pictures/incoming_pictures.h"
#include "groups/media/pictures/picture_sharing.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/media/transfers/picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

namespace file = utils::file;
using data::PictureId;
using database::UnsentMessage;
using image::PictureTransfer;
using Manager = PersistedPictureTransferManager;
using std::filesystem::path;

constexpr char logName[] = "KGX::core::PersistedPictureTransferManager";

path besides(const path& picture, const char* mark) {
  return picture.parent_path() / (picture.stem().string() + mark + ".jpg");
}
path originalOf(const path& picture) { return besides(picture, "-orig"); }

// "path|timestamp|file id||digest"; only the digest may hold the separator.
std::string toPayload(const PictureTransfer& transfer) {
  return transfer.path.string() + '|' + transfer.id.key() + '|' + transfer.fileId + "||" +
         transfer.md5;
}

std::optional<PictureTransfer> fromPayload(std::uint32_t groupId, std::string_view payload) {
  std::vector<std::string> fields;
  for (std::size_t bar; fields.size() < 4 && (bar = payload.find('|')) != payload.npos;) {
    fields.emplace_back(payload.substr(0, bar));
    payload.remove_prefix(bar + 1);
  }
  fields.emplace_back(payload);
  if (fields.size() < 3) return {};
  fields.resize(5);
  return PictureTransfer{
      {groupId, utils::toNumberOr<std::uint64_t>(fields[1], 0)}, fields[0], fields[2], fields[4]};
}

bool isPermanent(std::uint32_t status) {
  return status == 400 || status == 404 || status == 406 || status == 412;
}

}  // namespace

Manager::PersistedPictureTransferManager(Neighbours neighbours, Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, unsent::curl, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours),
      running_(std::make_unique<PictureTransferManager>(*this, core_)) {
  std::vector<std::uint32_t> groups;
  core_.db.readGroupIds(groups);
  for (const std::uint32_t groupId : groups) preparePictureDirectory(groupId);
}

Manager::~PersistedPictureTransferManager() {
  for (const auto& [id, timer] : uploadTimers_) timer->cancel();
}

bool Manager::preparePictureDirectory(std::uint32_t groupId) const {
  return !utils::paths::createAndReturnPhotosDir(options.photosDirectory, options.directoryMode,
                                                 groupId)
              .empty();
}

void Manager::handleGroupTokenAdded(const yul::yul_im::SharedGroupAccessResponse& response) {
  running_->handleGroupTokenAdded(response);
}

// Beginning

void Manager::uploadGroupPicture(PictureId id, const path& picture, const path& source) {
  if (!file::copy_file(source, originalOf(picture))) {
    file::remove(originalOf(picture));
    return;
  }
  file::change_permissions(originalOf(picture), core_.imageHelper.options.fileMode);
  const auto message = prv_store({id, picture});
  if (!message) return;
  uploadTimers_[message->messageId] = core_.loop.schedule(
      [this, messageId = message->messageId] {
        yul::guarded(logName, [&] { prv_uploadGroupPicture(messageId); });
      },
      "upload group picture timer", options.uploadDelay);
}

void Manager::prv_uploadGroupPicture(std::uint32_t messageId) {
  uploadTimers_.erase(messageId);
  if (auto message = prv_getUnsentMessage(messageId)) return prv_start(*message, messageId);
  YUL_LOG(3) << logName << "::prv_uploadGroupPicture: no such message id=" << messageId;
}

void Manager::downloadGroupPicture(PictureId id, const path& picture, const std::string& fileId) {
  // The stored row would turn an id that begins with the separator into an upload.
  if (fileId.empty() || fileId.find('|') != fileId.npos) {
    YUL_LOG(2) << logName << "::downloadGroupPicture: " << (fileId.empty() ? "empty" : "invalid")
               << " fileId for groupId=" << id.groupId;
    return;
  }
  if (auto message = prv_store({id, picture, fileId})) prv_start(*message, message->messageId);
}

std::optional<UnsentMessage> Manager::prv_store(const PictureTransfer& transfer) {
  const auto group = core_.db.readGroup(transfer.id.groupId);
  if (!group) {
    YUL_LOG(2) << logName << ": group does not exist groupId=" << transfer.id.groupId;
    return {};
  }
  UnsentMessage message{.messageId = nextMessageId(),
                        .messageType = messageType(),
                        .subtype = transfer.isUpload() ? unsent::curlUpload : unsent::curlDownload,
                        .data = toPayload(transfer),
                        .groupId = group->id(),
                        .groupServerId = group->getServerGroupId()};
  prv_scheduleMessage(message);
  return message;
}

std::optional<PictureTransfer> Manager::prv_read(UnsentMessage& message) {
  if (!message.groupId || (message.data.empty() && !prv_getUnsentMessageData(message))) return {};
  return fromPayload(*message.groupId, message.data);
}

// Begins an attempt, to whose id the row moves.
void Manager::prv_start(UnsentMessage& message, std::uint32_t requestId) {
  auto transfer = prv_read(message);
  const auto group = transfer ? core_.db.readGroup(transfer->id.groupId) : std::nullopt;
  const std::string serverId = group ? group->getServerGroupId() : "";
  const std::string storedId = message.groupServerId.value_or("");
  // A new group may have the number of one that is gone.
  if (!group || (!storedId.empty() && storedId != serverId)) {
    YUL_LOG(2) << logName << ": unable to create PictureTransferRequest from UnsentMessage ID="
               << message.messageId;
    return prv_resetNextSendTimeFor(message.messageId);
  }
  if (transfer->isUpload() && !prv_compressOriginalPicture(*transfer))
    return prv_resetNextSendTimeFor(message.messageId);

  message.messageId = requestId;
  message.data = toPayload(*transfer);
  message.state = serverId.empty() ? unsent::localFail : unsent::sent;
  message.sendRetries += !serverId.empty();
  prv_updateNextSendTime(message, true);
  YUL_LOG(6) << logName << ": groupId=" << group->id() << ", timestamp=" << transfer->id.timestamp
             << ", state=" << message.state << ", message id=" << requestId
             << ", send retry count: " << message.sendRetries;
  if (!serverId.empty()) running_->addRequest(requestId, std::move(*transfer), serverId);
}

// Once: afterwards the original is gone.
bool Manager::prv_compressOriginalPicture(PictureTransfer& transfer) {
  const path original = originalOf(transfer.path), resized = besides(transfer.path, "-tmp");
  if (!file::exists(original)) return true;
  bool done = false;
  try {
    core_.imageHelper.makeCorvinaPicture(original, resized);
    done = file::rename(resized, transfer.path);
  } catch (const corvina::img_error& error) {
    YUL_LOG(2) << logName << "::compressGroupPicture: " << error.what();
  }
  if (done) {
    transfer.md5 = core_.fileStore.computeMd5Hash(original);
    core_.pictures.sharing->corvinaImageCreated(transfer.id);
  }
  file::remove(original);
  return done;
}

// Ending

void Manager::cancelTransfers(PictureId id) {
  std::vector<UnsentMessage> messages;
  prv_getUnsentMessages(messages);
  for (auto& message : messages) {
    const auto transfer = message.groupId == id.groupId ? prv_read(message) : std::nullopt;
    if (!transfer || transfer->id.timestamp != id.timestamp) continue;
    running_->removeRequest(message.messageId);
    prv_resetNextSendTimeFor(message.messageId);
    file::remove(originalOf(transfer->path));
  }
}

// The row goes last: after a kill, a transfer is rather repeated than lost.
void Manager::onTransferEnded(std::uint32_t requestId, const PictureTransfer& transfer,
                              std::uint32_t status, const std::string& fileId) {
  if (status != 200) return prv_handleErrors(requestId, transfer.id, status);
  transfer.isUpload() ? core_.pictures.sharing->uploadSucceeded(transfer.id, fileId)
                      : core_.pictures.incoming->downloadSucceeded(transfer.id);
  prv_resetNextSendTimeFor(requestId);
  resumeSending();
}

void Manager::prv_handleErrors(std::uint32_t requestId, PictureId id, std::uint32_t status) {
  constexpr char here[] = "::pro_handleErrors: ";
  YUL_LOG(5) << logName << here << "requestId=" << requestId << ", resultCode=" << status;
  if (isPermanent(status)) {
    YUL_LOG(3) << logName << here << "Server error - Unrecoverable, rc=" << status;
    // No member need try that file again.
    core_.syncSender.processRecord(id.groupId, tables::pictureFiles, database::Record(id.key()),
                                   sync::OpType::Delete, sync::GroupSyncSender::To::AllMembers);
    return prv_resetNextSendTimeFor(requestId);
  }

  auto message = prv_getUnsentMessage(requestId);
  if (!message) {
    YUL_LOG(3) << logName << here << "no longer retrying request ID=" << requestId;
  } else if (message->sendRetries > settings().maxSendRetries) {
    YUL_LOG(3) << logName << here << "hit max retries, delete request ID=" << requestId;
    prv_resetNextSendTimeFor(requestId);
  } else {
    message->state = unsent::remoteFail;
    prv_updateNextSendTime(*message, false);
  }
}

// Trying again

bool Manager::pro_retry() {
  YUL_LOG(6) << logName << "::pro_retry: retrying corvina transfers";
  std::vector<UnsentMessage> due;
  const bool more = prv_getRetryMessages(due);
  for (auto& message : due) yul::guarded(logName, [&] { prv_retry(message); });
  return more;
}

void Manager::prv_retry(UnsentMessage& message) {
  constexpr char here[] = "::pro_retry: ";
  YUL_LOG(6) << logName << here << "retry message ID=" << message.messageId
             << ", state=" << message.state;
  running_->removeRequest(message.messageId);
  const bool expired = message.expiry && *message.expiry < utils::nowMs();
  if (!expired && message.sendRetries < settings().maxSendRetries)
    return prv_start(message, nextMessageId());
  YUL_LOG(3) << logName << here << (expired ? "message has expired" : "max send retries reached")
             << ", deleting message id=" << message.messageId;
  prv_resetNextSendTimeFor(message.messageId);
}

}  // namespace kgx::core
