/*
 * Keeps a database row for each picture transfer, so that one that fails or is interrupted can be
 * tried again. A transfer is first stored as a row, then handed to running_, which does the
 * requests, and the outcome of the attempt is noted in the row. onTransferEnded later removes the
 * row or marks it for another try, and pro_retry starts the rows that are due under new ids. The
 * message id ties together the row, the request in running_ and the timer in uploadTimers_, so
 * giving up a transfer has to clear all three.
 */
#include "groups/media/transfers/persisted_picture_transfer_manager.h"

#include "groups/common/files.h"
#include "groups/common/profiler.h"
#include "groups/common/text.h"
#include "groups/core/host/outside.h"
#include "groups/media/pictures/incoming_pictures.h"
#include "groups/media/pictures/picture_sharing.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/media/transfers/picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

namespace file = utils::file;
using data::PictureId;
using database::UnsentMessage;
using image::PictureTransfer;
using image::TransferStatus;
using Manager = PersistedPictureTransferManager;
using std::filesystem::path;

constexpr char logName[] = "KGX::core::PersistedPictureTransferManager";
constexpr char retrying[] = "::pro_retry: ";

// "path|timestamp|file id||digest"; only the digest may hold the separator.
std::string toPayload(const PictureTransfer& transfer) {
  // An upload has no file id yet, so its bars run together: "/p/a.jpg|1700|||" and then the
  // digest.
  return transfer.path.string() + '|' + transfer.id.key() + '|' + transfer.fileId + "||" +
         transfer.md5;
}

// Splits at the first four bars and leaves the rest whole as the fifth field, so a digest may
// contain bars. The fourth field is the empty one between the double bar and is ignored. A payload
// with fewer than three fields is refused; "a|5|9" is accepted as path a, timestamp 5 and file id
// 9, with an empty digest. A timestamp that is no number becomes 0.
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

}  // namespace

// running_ is built from core_, so core_ must be declared before it in the class.
Manager::PersistedPictureTransferManager(Neighbours neighbours, Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, unsent::curl, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours),
      running_(std::make_unique<PictureTransferManager>(*this, core_)) {
  utils::ServiceProfiler("PictureTransferManager").log("ready");
  std::vector<std::uint32_t> groups;
  core_.db.readGroupIds(groups);
  for (const std::uint32_t groupId : groups) preparePictureDirectory(groupId);
}

Manager::~PersistedPictureTransferManager() {
  // The callbacks hold this, so none may fire after the destructor.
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
  // Without a file id, the transfer is an upload.
  const PictureTransfer transfer{id, picture};
  // The transfer works on its own copy, so the source may vanish before the upload or a later
  // retry. The copy is made before the row, so that no row is stored without it, and is removed
  // again if the group is gone.
  const bool copied = file::copy_file(source, transfer.original());
  const auto message = copied ? prv_store(transfer, "::uploadGroupPicture : ") : std::nullopt;
  if (!message) {
    file::remove(transfer.original());
    return;
  }
  file::change_permissions(transfer.original(), core_.imageHelper.options.fileMode);
  // The callback keeps just the id and reads the row again when it fires, as the transfer may have
  // been cancelled or changed during the delay.
  uploadTimers_[message->messageId] = core_.loop.schedule(
      [this, messageId = message->messageId] {
        yul::guarded(logName, [&] { prv_uploadGroupPicture(messageId); });
      },
      "upload group picture timer", options.uploadDelay);
}

void Manager::prv_uploadGroupPicture(std::uint32_t messageId) {
  constexpr char here[] = "::prv_uploadGroupPicture: ";
  // The timer has fired, so there is nothing left for prv_giveUp or the destructor to cancel.
  uploadTimers_.erase(messageId);
  auto message = prv_getUnsentMessage(messageId);
  auto transfer = message ? prv_read(*message) : std::nullopt;
  if (!transfer) {
    YUL_LOG(3) << logName << here << "no such message id=" << messageId;
    return;
  }
  const TransferStatus status = running_->uploadPicture(*transfer, messageId);
  // On false, prv_giveUp has already removed the row and the files that go with it, so there is
  // nothing to clean up here.
  if (!prv_noteAttempt(*message, *transfer, status)) return;
  if (!transfer->md5.empty())
    YUL_LOG(5) << logName << here << "md5Hash=" << transfer->printableMd5();
  YUL_LOG(6) << logName << here << "groupId=" << transfer->id.groupId
             << ", timestamp=" << transfer->id.timestamp << ", state=" << message->state;
}

void Manager::downloadGroupPicture(PictureId id, const path& picture, const std::string& fileId) {
  constexpr char here[] = "::downloadGroupPicture: ";
  // The stored row would turn an id that begins with the separator into an upload.
  if (fileId.empty() || fileId.find('|') != fileId.npos) {
    YUL_LOG(2) << logName << here << (fileId.empty() ? "empty" : "invalid")
               << " fileId for groupId=" << id.groupId;
    return;
  }
  const PictureTransfer transfer{id, picture, fileId};
  // The row is stored before the download begins, so an interruption in between leaves something
  // to retry.
  auto message = prv_store(transfer, here);
  if (!message) return;
  prv_noteAttempt(*message, transfer, running_->downloadPicture(transfer, message->messageId));
  YUL_LOG(6) << logName << here << "groupId=" << id.groupId << " messageId=" << message->messageId
             << " timestamp=" << id.timestamp << " fileId=" << utils::escape(fileId)
             << " path=" << picture;
}

std::optional<UnsentMessage> Manager::prv_store(const PictureTransfer& transfer,
                                                const char* operation) {
  const auto group = core_.db.readGroup(transfer.id.groupId);
  if (!group) {
    YUL_LOG(2) << logName << operation << "group does not exist groupId=" << transfer.id.groupId;
    return {};
  }
  // The server's id is stored beside the local number so that prv_findServerId can tell later
  // whether the number still means the same group. It may be empty if the group has none yet.
  UnsentMessage message{.messageId = nextMessageId(),
                        .messageType = messageType(),
                        .subtype = transfer.isUpload() ? unsent::curlUpload : unsent::curlDownload,
                        .data = toPayload(transfer),
                        .groupId = group->id(),
                        .groupServerId = group->getServerGroupId()};
  prv_scheduleMessage(message);
  return message;
}

// Loads the payload into the message if it isn't there yet, which is why the message isn't const.
// The result is empty if the row names no group, its payload can't be loaded, or the payload is
// malformed.
std::optional<PictureTransfer> Manager::prv_read(UnsentMessage& message) {
  if (!message.groupId || (message.data.empty() && !prv_getUnsentMessageData(message))) return {};
  return fromPayload(*message.groupId, message.data);
}

// In the transfer's row. False: that is gone, as nothing can come of it.
bool Manager::prv_noteAttempt(UnsentMessage& message, const PictureTransfer& transfer,
                              TransferStatus status) {
  // Three cases: a transfer that has begun is marked sent and counts as a try, one that failed on
  // the way to the server is marked localFail and waits without counting, and any other status
  // gives it up. With sendRetries at 2, the first case makes it 3 and the second leaves it at 2.
  const bool begun = status == TransferStatus::InProgress;
  if (!begun && status != TransferStatus::FailedServerOrTransmissionError) {
    prv_giveUp(message);
    return false;
  }
  // Written anew, as the transfer may have got its digest since the row was stored.
  message.data = toPayload(transfer);
  message.state = begun ? unsent::sent : unsent::localFail;
  message.sendRetries += begun;
  prv_updateNextSendTime(message, true);
  return true;
}

// Ending

void Manager::cancelTransfers(PictureId id) { prv_cancel(id, true); }
bool Manager::cancelDownloads(PictureId id) { return prv_cancel(id, false); }

// Gives up the transfers of one picture, which group and timestamp identify together. The result
// is true if an upload was found and left alone, so with uploadsToo it is always false.
bool Manager::prv_cancel(PictureId id, bool uploadsToo) {
  bool isUploading = false;
  std::vector<UnsentMessage> messages;
  prv_getUnsentMessages(messages);
  for (auto& message : messages) {
    // The group is compared first, so payloads of other groups needn't be loaded. A row without a
    // group never matches.
    const auto transfer = message.groupId == id.groupId ? prv_read(message) : std::nullopt;
    if (!transfer || transfer->id.timestamp != id.timestamp) continue;
    if (uploadsToo || !transfer->isUpload()) {
      prv_giveUp(message);
    } else {
      isUploading = true;
    }
  }
  return isUploading;
}

// The file of a picture that was deleted meanwhile.
void Manager::prv_removeUnwanted(const PictureTransfer& transfer) const {
  // As long as the picture has its record, its file stays, even though the transfer is over.
  if (!core_.db.hasRecord(transfer.id.groupId, tables::pictures, transfer.id.key()) &&
      file::exists(transfer.path)) {
    file::remove(transfer.path);
  }
}

void Manager::prv_giveUp(UnsentMessage& message) {
  // The paths are known just from the payload, so the files are dealt with before the row goes. A
  // row that can't be read still loses its timer, request and row below.
  if (const auto transfer = prv_read(message)) {
    if (file::exists(transfer->original())) file::remove(transfer->original());
    prv_removeUnwanted(*transfer);
  }
  // Present just while an upload waits for its delay; extract takes the entry out of the map and
  // hands over the timer in one step.
  if (const auto timer = uploadTimers_.extract(message.messageId)) timer.mapped()->cancel();
  running_->removeRequest(message.messageId);
  prv_resetNextSendTimeFor(message.messageId);
}

// The row goes last: after a kill, a transfer is rather repeated than lost.
void Manager::onTransferEnded(std::uint32_t requestId, const PictureTransfer& transfer,
                              std::uint32_t status, const std::string& fileId) {
  // May turn false below: a 200 counts as success for an upload only once the sharing side has
  // accepted the file id.
  bool hasSucceeded = status == 200;
  if (hasSucceeded && !transfer.isUpload()) {
    core_.pictures.incoming->downloadSucceeded(transfer.id);
  } else if (hasSucceeded && !core_.pictures.sharing->uploadSucceeded(transfer.id, fileId)) {
    hasSucceeded = false;
    status = 500;  // without its id, nobody finds the file
  }
  hasSucceeded ? prv_resetNextSendTimeFor(requestId) : prv_handleErrors(requestId, status);
  // The row is gone after a success, a permanent error or a cancellation. If it is still there,
  // another try is to come and the file must stay.
  if (!prv_getUnsentMessage(requestId)) prv_removeUnwanted(transfer);
  if (hasSucceeded) resumeSending();
}

// A permanent status removes the row, as another try would end the same way. Other failures keep
// it as remoteFail with a new time to send.
void Manager::prv_handleErrors(std::uint32_t requestId, std::uint32_t status) {
  constexpr char here[] = "::pro_handleErrors: ";
  if (PictureTransferManager::isPermanent(status)) {
    YUL_LOG(3) << logName << here << "Server error - Unrecoverable, rc=" << status;
    return prv_resetNextSendTimeFor(requestId);
  }

  // The transfer may have been cancelled while its request was running; then there is no row to
  // update.
  auto message = prv_getUnsentMessage(requestId);
  if (!message) {
    YUL_LOG(3) << logName << here << "no longer retrying request ID=" << requestId;
  } else {
    message->state = unsent::remoteFail;
    prv_updateNextSendTime(*message, false);
  }
}

// Trying again

bool Manager::pro_retry() {
  YUL_LOG(6) << logName << retrying << "retrying corvina transfers";
  std::vector<UnsentMessage> due;
  const bool more = prv_getRetryMessages(due);
  for (auto& message : due) {
    YUL_LOG(6) << logName << retrying << "retry message ID=" << message.messageId
               << ", state=" << message.state;
    // The request is still running, so its row just gets a later time; starting it again would
    // transfer the picture twice.
    if (running_->hasRequest(message.messageId)) {
      prv_updateNextSendTime(message, false);
      continue;
    }
    yul::guarded(logName, [&] {
      const auto serverId = prv_findServerId(message);
      // Tests whether there is a result, not whether the id is empty: a group that has no server
      // id yet passes, and prv_retry lets its transfer wait. In the other cases the transfer is
      // given up, under the id it still has.
      if (!serverId || !prv_mayRetry(message) || !prv_retry(message, *serverId))
        prv_giveUp(message);
    });
  }
  return more;
}

// Empty while the group has none; nothing when the group is gone.
std::optional<std::string> Manager::prv_findServerId(const UnsentMessage& message) const {
  const std::string stored = message.groupServerId.value_or("");
  const auto group = message.groupId ? core_.db.readGroup(*message.groupId) : std::nullopt;
  // Also empty for a group that is gone, so a row with a stored id fails the comparison below in
  // that case, too. If the row stores "A" and its group number now belongs to "B", the transfer is
  // dropped rather than sent to the wrong group. A row without a stored id takes whatever the
  // group has now.
  const std::string serverId = group ? group->getServerGroupId() : "";
  // A new group may have the number of one that is gone.
  if (!stored.empty() && stored != serverId) {
    YUL_LOG(2) << logName << "::prv_unsentMessageToRequest: unable to load "
               << "Group with server id " << stored;
    return {};
  }
  if (!group) {
    YUL_LOG(2) << logName << retrying
               << (message.groupId ? "could not load group id=" + std::to_string(*message.groupId)
                                   : "groupId not stored with request")
               << " - can not retry message id=" << message.messageId;
    return {};
  }
  if (serverId.empty()) {
    YUL_LOG(2) << logName << retrying << "no server id for group=" << group->id()
               << " - aborting retry for message id=" << message.messageId;
  } else if (stored.empty()) {
    YUL_LOG(6) << logName << retrying << "found ServerGroupId=" << serverId;
  }
  return serverId;
}

bool Manager::prv_mayRetry(const UnsentMessage& message) const {
  // A message without expiry may be retried for good, and one that expires at this very
  // millisecond still may.
  if (!message.expiry || *message.expiry >= utils::certainNowMs()) return true;
  YUL_LOG(3) << logName << retrying
             << "message has expired, deleting message id=" << message.messageId;
  return false;
}

// Under a new id, to which the row moves. False: it can't be done.
bool Manager::prv_retry(UnsentMessage& message, const std::string& serverId) {
  YUL_LOG(5) << logName << retrying << "retry message ID=" << message.messageId;
  auto transfer = prv_read(message);
  if (!transfer) {
    YUL_LOG(2) << logName << retrying << "unable to create "
               << "PictureTransferRequest from UnsentMessage ID=" << message.messageId;
    return false;
  }
  const std::uint32_t requestId = nextMessageId();
  YUL_LOG(6) << logName << retrying << "resend message id=" << message.messageId
             << " as message id=" << requestId << ", send retry count: " << message.sendRetries;
  const bool hadDigest = !transfer->md5.empty();
  // Uploads need their compressed picture before the request is added. This may also fill in the
  // digest, which prv_noteAttempt then stores.
  if (transfer->isUpload() && !running_->compressOriginalPicture(*transfer)) return false;
  if (!hadDigest && !transfer->md5.empty())
    YUL_LOG(5) << logName << retrying << "md5Hash=" << transfer->printableMd5();

  // Changed only after the steps that can return false, so that pro_retry gives up the old id,
  // under which the row is still stored. The two statuses passed below both make prv_noteAttempt
  // return true.
  message.messageId = requestId;
  // Nothing can be sent without the server's id, so the transfer is noted as a local failure,
  // which keeps the row and doesn't count as a try.
  if (serverId.empty())
    return prv_noteAttempt(message, *transfer, TransferStatus::FailedServerOrTransmissionError);
  running_->addRequest(requestId, *transfer, serverId);
  return prv_noteAttempt(message, *transfer, TransferStatus::InProgress);
}

}  // namespace kgx::core
