// What an outgoing transfer leaves in the database and the folders. Each recipient has records of
// his own; the message, the small picture and the copy of a moved file are the first one's.

#include <fcntl.h>

#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/sending.h"
#include "runtime/os/unlinker.h"
#include "store/files.h"
#include "store/messages/texts/recipient_state.h"
#include "store/query.h"
#include "transfer/outgoing/initiation.h"

namespace kmx::core::detail {
namespace {

// As the records take it: -1 begins a group.
std::optional<std::int64_t> groupIdOf(const OutgoingRequest& request) {
  // For three recipients the first record is given -1; the commit then puts the real group in the
  // request, and the other two get that. A single recipient has no group at all.
  return request.isToSeveral ? std::optional(request.group.value_or(-1)) : std::nullopt;
}

}  // namespace

// Before the commit there is no record, so the reason just waits in failure_ for run to store.
// Afterwards the existing record is aborted as well.
void Initiation::prv_fail(AbortReason::type reason) {
  failure_ = reason;
  if (identity_.recordId) owner_.records->abort(identity_, reason);
}

// Stores the transfer, its picture and, for the first recipient, the message in one transaction,
// then tells the user interface. What must not be seen after a rollback (the ids, the group, the
// announcements) is set or sent after transaction.commit().
bool Initiation::prv_commit(RecordState::type state) try {
  // Set before anything can throw, so that run doesn't commit a second time after a failure.
  isCommitted_ = true;
  // The message's id is the sign of a leader. If the first recipient's records fail, the next one
  // finds it still 0 and leads instead.
  const bool leads = !request_.textMessageId;
  const auto& file = request_.file;

  db::Transaction transaction(core_.db);
  // A Done record needs size_ to be set, as it is dereferenced for the bytes transferred. For a
  // picture the group is left out here, because its PictureTransfer carries it.
  auto record = FileTransfer::create(
      core_.db, conversation_.id, identity_.peer, false, contentType_, request_.description,
      {.path = file.path,
       .state = state,
       .abortReason = failure_,
       .totalSize = size_,
       .bytesTransferred = state == RecordState::Done ? *size_ : 0,
       .metaData = file.metaData,
       .groupId = request_.isPicture ? std::nullopt : groupIdOf(request_)});
  // After a rollback the next record has the same id, and must not find this one's copy.
  yul::os::RecursiveUnlinker leftovers(owner_.finalPath(record.id));
  std::optional<PictureTransfer> picture;
  if (request_.isPicture) {
    picture = prv_storePicture(record);
    // With the source about to go, the record points to the small picture that will be kept. The
    // picture is then loaded again, so that it reflects the changed path.
    if (request_.sourceGoes && small_ && record.setPath(core_.db, picture->smallPath)) {
      picture.emplace(core_.db, picture->id);
    }
  } else if (request_.isMove && request_.source && !prv_keepCopy(record)) {
    // Leaves with the transaction open and the unlinker armed, so both the rows and any partial
    // copy go. identity_ has no record id yet, and run reports failure.
    return false;
  }
  std::optional<data::TextMessage> message;
  std::optional<data::EphemeralMetaData> timed;
  // The leader's message takes packetId_ as it is created. For the others the message exists
  // already, so their packet is noted against it under their own PIN, if one was sent before the
  // commit.
  if (leads) {
    message = prv_storeMessage(picture ? picture->id : record.id);
  } else if (packetId_) {
    prv_storePacketId();
  }
  if (message && file.ephemeral) {
    timed.emplace(core_.db, message->id, file.ephemeral->token, file.ephemeral->viewTime);
    message->setEphemeralMetaDataId(core_.db, timed->id);
  }
  transaction.commit();
  // Only a committed record may keep its directory; released any earlier, a failed commit would
  // leave the copy behind.
  leftovers.release();

  identity_.recordId = record.id;
  identity_.pictureId = picture ? picture->id : 0;
  // Hands the group to the recipients still to come, who read it through groupIdOf and
  // prv_keepCopy.
  identity_.group = request_.group = picture ? picture->groupId : record.groupId;
  if (message) request_.textMessageId = message->id;
  if (picture && small_) prv_keepSmallPicture(*picture, leads);
  if (timed)
    core_.conversations.ephemeral->emitEphemeralMetaData(kmxds::ListMessage::listAdd, *timed);
  owner_.records->publishNew(record, picture ? &*picture : nullptr, conversation_,
                             message ? &*message : nullptr);
  owner_.records->emitMessage(record, conversation_, lastComponentOf(file.path),
                              request_.description);
  return true;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_
             << ": Can't record outgoing transfer; failing and ignoring request: " << error.what();
  // An error may also come from the announcements after the commit. The id is set by then, and the
  // caller goes on sending with a valid record.
  return identity_.recordId != 0;  // stored, if not shown
}

// The source is about to go, so the record gets a copy in the core's own folder.
bool Initiation::prv_keepCopy(FileTransfer& record) const try {
  const auto& from = request_.file.path;
  const auto& autoReceive = owner_.options.autoReceive;
  // The whole group shares one copy. If the first record is 12, the file lies in finalPath(12),
  // and the others look in finalPath of the group, so the group's id has to equal the first
  // record's id.
  const std::filesystem::path directory = owner_.finalPath(request_.group.value_or(record.id));
  const auto to = directory / lastComponentOf(from);
  YUL_LOG(7) << owner_ << ": Updating path from " << quotedPath(from) << " to " << to;
  if (!record.setPath(core_.db, to)) {
    YUL_LOG(2) << owner_ << ": Failed to record updated path for " << record;
    return false;
  }
  // The first recipient has made the copy already; the others need only the path in their record.
  if (request_.group) return true;

  data::files::recreateDirectory(directory, autoReceive.directoryPermissions);
  YUL_LOG(6) << owner_ << ": Copying " << quotedPath(from) << " to " << to;
  // O_NOFOLLOW makes the open fail if the name is a symbolic link, and O_TRUNC clears an older
  // file. The mode given here is subject to the umask, so the permissions are applied again below.
  yul::os::File copy(to, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW,
                     autoReceive.filePermissions.mode);
  if (!autoReceive.filePermissions.apply(copy)) {
    YUL_LOG(3) << owner_ << ": Can't set user, group, and permissions for outgoing file";
    return false;
  }
  yul::os::copy(copy, *request_.source);
  // Closed by hand because a write error may show up only at close, and a destructor couldn't turn
  // it into a failure.
  if (!yul::os::closeNoIntr(copy.release())) throw yul::os::system_error(errno);
  return true;
} catch (const std::filesystem::filesystem_error&) {
  YUL_LOG(2) << owner_ << ": Can't create outgoing transfer directory";
  return false;
} catch (const yul::os::system_error& error) {
  YUL_LOG(3) << owner_ << ": Can't create outgoing file: " << error.what();
  return false;
}

// An offer of chunks carries the small picture, and the transfer is that of the large one.
PictureTransfer Initiation::prv_storePicture(const FileTransfer& record) const {
  // The size of the large picture is noted only together with its address; without one, both stay
  // empty.
  PictureTransfer::New fields{.largeUri = largeUri_,
                              .largeAdvertisedSize = largeUri_ ? request_.size : std::nullopt,
                              .groupId = groupIdOf(request_)};
  // Outside chunks the record is that of the small picture itself, and one FileTransfer is enough.
  // A failed transfer gets no second one either.
  if (failure_ || mechanism_ != Mechanism::Chunked) {
    return PictureTransfer::add(core_.db, record.id, fields);
  }
  const auto size = small_ ? small_->bytes.size() : 0;
  // The small picture has gone inside the offer, so it gets a finished record of its own. If the
  // transfer is record 7 and this one 8, the picture is added to 8 and names 7 as its large
  // transfer.
  const auto small = FileTransfer::create(core_.db, conversation_.id, identity_.peer, false,
                                          contentType_, request_.description,
                                          {.path = record.path,
                                           .state = RecordState::Done,
                                           .totalSize = size,
                                           .bytesTransferred = size,
                                           .metaData = record.metaData});
  fields.largeFileTransferId = record.id;
  return PictureTransfer::add(core_.db, small.id, fields);
}

data::TextMessage Initiation::prv_storeMessage(std::int64_t recordId) const {
  using Type = data::TextMessage::Type;
  // foreignId names the picture or the file transfer, whichever the type says. The unsigned
  // message id is kept as signed, so 4294967295 is stored as -1.
  return {core_.db,
          conversation_,
          data::Participant::addOrUpdateLocalUser(core_.db, conversation_),
          request_.isPicture ? Type::PictureTransfer : Type::FileTransfer,
          {.foreignId = recordId,
           .externalId = static_cast<std::int32_t>(request_.messageId),
           .packetId = packetId_,
           .ttl = core_.conversations.sending->lifetimeIn(conversation_)}};
}

// Needs the message's id, so it can run only once the leader has committed or, within the leader's
// own transfer, after prv_commit.
void Initiation::prv_storePacketId() const {
  data::RecipientState::setPacketId(core_.db, identity_.peer, request_.textMessageId, packetId_);
}

void Initiation::prv_keepSmallPicture(const PictureTransfer& picture, bool leads) const {
  // The leader has written the file for the group. A failed write is logged and no more: the
  // records are committed, and the bytes to send are still in small_.
  if (!leads) {
    YUL_LOG(6) << owner_
               << ": Won't write redundant outgoing small picture file for non-leader group member";
  } else if (!OutgoingFile::writeEntireFile(
                 {picture.smallPath, owner_.options.autoReceive.filePermissions}, small_->bytes)) {
    YUL_LOG(4) << owner_
               << ": Can't write outgoing small picture data of size=" << small_->bytes.size()
               << "; ignoring";
  }
}

}  // namespace kmx::core::detail
