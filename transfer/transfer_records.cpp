/*
 * Writes changes of transfers to the database first and then shows them in the file or the picture
 * list. Changes go through prv_store, which holds back the writes of fast progress and keeps the
 * latest byte count in progress_ until a change of another kind takes it along. Ending a whole
 * group of transfers stops them on both sides of the owning manager, stores the aborts, and then
 * removes the finished records that are no longer referenced.
 */
#include "transfer/transfer_records.h"

#include "messaging/conversations/publisher.h"
#include "messaging/users/user_manager.h"
#include "ports/analytics/emitter.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "transfer/common.h"
#include "transfer/exchange/transfer_exchange.h"

namespace kmx::core {

using namespace detail;
using kmxds::ListMessage;
namespace list = kmxds::list;

// A file that belongs to a picture is shown as an element of the picture list, built with the help
// of the database; other files go out as the bare change. The handler covers the whole body, so a
// database error ends the update here and doesn't reach the caller.
void TransferRecords::applyUpdate(const TransferIdentity& transfer,
                                  FileTransfer::Changes changes) try {
  changes.id = transfer.recordId;
  if (!prv_store(changes)) return;
  if (!transfer.pictureId) {
    return sendList(core_.ui, ListMessage::listChange, list::fileTransfer, std::span(&changes, 1));
  }
  const auto element = PictureTransfer::changeToJson(core_.db, changes, transfer.pictureId);
  sendList(core_.ui, changes.isProgressOnly() ? ListMessage::listChange : ListMessage::listElements,
           list::picture, std::span(&element, 1));
} catch (const db_error& error) {
  YUL_LOG(3) << owner_
             << ": Can't load information required for picture transfer update; skipping: "
             << error.what();
}

// Each commit waits for the disk, and chunks follow each other faster.
bool TransferRecords::prv_store(FileTransfer::Changes& changes) {
  // Example: a chunk with 1000 bytes is stored at 0 ms, and one with 2000 comes at 100 ms. The
  // second is only remembered, yet true lets the caller show it. If a change of state without a
  // byte count follows, it is written with the 2000.
  constexpr std::chrono::milliseconds interval{250};
  if (!changes.isProgressOnly()) {
    // extract also takes the entry out of the map, so the next progress of this record starts with
    // a fresh one.
    const auto last = progress_.extract(changes.id);
    if (last && !changes.bytesTransferred) changes.bytesTransferred = last.mapped().bytes;
    return FileTransfer::update(core_.db, changes);
  }
  // A new entry has the clock's zero time, so the first progress of a record is normally written
  // at once. Progress alone implies a byte count, which is dereferenced here.
  auto& progress = progress_[changes.id];
  progress.bytes = *changes.bytesTransferred;
  const auto now = yul::io::Clock::now();
  if (now - progress.stored < interval) return true;
  progress.stored = now;
  return FileTransfer::update(core_.db, changes);
}

void TransferRecords::abort(const TransferIdentity& transfer, AbortReason reason) {
  applyUpdate(transfer, {.state = RecordState::Aborted, .reason = reason});
}

void TransferRecords::publishNew(const FileTransfer& transfer, const PictureTransfer* picture,
                                 Conversation& conversation, data::TextMessage* message) {
  // A transfer with a picture is added as that picture and not as a file as well.
  if (picture) {
    sendList(core_.ui, ListMessage::listAdd, list::picture, std::span(picture, 1));
  } else {
    sendList(core_.ui, ListMessage::listAdd, list::fileTransfer, std::span(&transfer, 1));
  }
  if (message) core_.conversations.publisher->publishMessage(conversation, *message);
}

void TransferRecords::publishPicture(const PictureTransfer& picture) {
  sendList(core_.ui, ListMessage::listElements, list::picture, std::span(&picture, 1));
}

void TransferRecords::emitMessage(const FileTransfer& transfer, const Conversation& conversation,
                                  const std::string& fileName,
                                  const std::optional<std::string>& description) {
  using Type = metrics::Emitter::MessageType;
  YUL_LOG(6) << owner_ << ": Emitting metrics for "
             << (transfer.isIncoming ? "incoming " : "outgoing ")
             << (transfer.cloudUrl ? "cloud " : "")
             << "file transfer for remote pin=" << transfer.remotePin << " fileName=" << fileName
             << " description=*sensitive*";
  // For an incoming file the remote pin comes first and the own one second, for an outgoing file
  // the other way round.
  const auto &local = core_.profile.pin(), &remote = transfer.remotePin;
  core_.emitter.message(
      conversation.has(Conversation::Protected) ? Type::ProtectedFile : Type::File,
      transfer.isIncoming ? remote : local, (transfer.isIncoming ? local : remote).text(), fileName,
      description, data::now());
}

void TransferRecords::prv_cancel(const RecordIdentifier& id) {
  // The exchange is asked only if the cloud doesn't know the id.
  if (owner_.cloud->cancel(id) || owner_.exchange->cancel(id)) return;
  YUL_LOG(5) << owner_ << ": Ignoring request to cancel unknown file transfer " << id;
}

void TransferRecords::cancelAndRemoveUnreferenced(AbortReason reason, const TransferFilter& filter,
                                                  bool silent) {
  YUL_LOG(5) << owner_ << ": Cancelling all file and picture transfers matching " << filter
             << " with reason=" << reason
             << ", then removing all unreferenced terminated transfers matching the same filter";
  if (core_.db.database().inTransaction()) {
    YUL_LOG(2) << owner_
               << ": Logic error: cancelAndRemoveUnreferenced() called within a database "
                  "transaction!";
    return;
  }
  std::vector<TransferIdentity> cancelled;
  // Both sides fill the same list. Stopping and storing the aborts must come before the removal
  // below, which takes only records that have ended.
  owner_.exchange->stopAll(filter, cancelled);
  owner_.cloud->stopAll(filter, cancelled);
  std::size_t cancelledPictures = 0;
  for (const auto& transfer : cancelled) {
    cancelledPictures += transfer.pictureId != 0;
    FileTransfer::Changes changes{transfer.recordId, RecordState::Aborted, reason};
    prv_store(changes);
    if (!silent) prv_publishCancelled(transfer);
  }

  // An id of 0 means not given. A filter with file 5 and picture 0 removes only files, one with
  // picture 8 only pictures, and one with neither goes through both, narrowed by pin and
  // conversation.
  const auto [fileId, pictureId] = filter.transfer.value_or(RecordIdentifier{});
  const auto ifSet = [](std::int64_t id) { return id ? std::optional(id) : std::nullopt; };
  const auto& directory = owner_.options.autoReceive.directory;
  std::vector<std::int64_t> files, pictures;
  std::vector<data::RemovedUser> users;
  if (fileId || !pictureId) {
    FileTransfer::removeIfCompleted(core_.db, files, users, directory, ifSet(fileId), filter.pin,
                                    filter.conversationId);
  }
  if (pictureId || !fileId) {
    PictureTransfer::removeIfCompleted(core_.db, pictures, users, directory, ifSet(pictureId),
                                       filter.pin, filter.conversationId);
  }
  YUL_LOG(5) << owner_ << ": Cancelled " << cancelled.size() - cancelledPictures << " and removed "
             << files.size() << " file transfer(s); cancelled " << cancelledPictures
             << " and removed " << pictures.size() << " picture transfer(s)";
  // Silent leaves out the messages only; the aborts are stored and the records removed by now.
  if (silent) return;
  sendKeys(core_.ui, ListMessage::listRemove, list::fileTransfer, "id", files);
  sendKeys(core_.ui, ListMessage::listRemove, list::picture, "id", pictures);
  core_.users.publishRemoved(users);
}

// One that no message refers to is about to be removed.
void TransferRecords::prv_publishCancelled(const TransferIdentity& transfer) try {
  if (transfer.pictureId) {
    if (!data::TextMessage::isPictureTransferReferenced(core_.db, transfer.pictureId)) return;
    publishPicture(PictureTransfer(core_.db, transfer.pictureId));
  } else if (data::TextMessage::isFileTransferReferenced(core_.db, transfer.recordId)) {
    const FileTransfer record(core_.db, transfer.recordId);
    sendList(core_.ui, ListMessage::listElements, list::fileTransfer, std::span(&record, 1));
  }
} catch (const db_error& error) {
  YUL_LOG(3) << owner_ << ": Can't load information required for cancelled transfer fileTransferId="
             << transfer.recordId << " pictureTransferId=" << transfer.pictureId
             << " update; skipping: " << error.what();
}

}  // namespace kmx::core
