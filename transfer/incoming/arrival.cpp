/*
 * Turns a received offer into transfer records, a chat message and, where the bytes came along, a
 * file on disk. take() picks a path by blob type; inside one transaction the path finds the
 * conversation, creates the records and then the message that points to them. The commit comes
 * before prv_publish, so nothing is announced that could still be rolled back. The steps hand on
 * their results through the optional members and dereference them unchecked, so their order
 * matters.
 */
#include "transfer/incoming/arrival.h"

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/receiving.h"
#include "messaging/conversations/texts/typing.h"
#include "messaging/conversations/texts/wire_texts.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "runtime/db/transaction.h"
#include "runtime/http/logged_url.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "transfer/content_types.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/transfer_exchange.h"
#include "transfer/images/image_processor.h"

namespace kmx::core::detail {

// Keeps references to the envelope, the blob and the sender, so an Arrival must not outlive the
// call that brought them.
Arrival::Arrival(FileTransferManager& owner, const FileTransferManager::Neighbours& core,
                 const EnvelopeIn& envelope, const Received& received, data::User& sender)
    : Concern(owner, core),
      envelope_(envelope),
      received_(received),
      blob_(received.blob),
      key_(received.key()),
      sender_(sender),
      size_(blob_.fileSize),
      isPicture_(img::ImageProcessor::isSupported(blob_.contentType)),
      isAutomatic_(isAutoAcceptMimeType(blob_.contentType)),
      description_(blob_.fileDescription) {}

// What is neither a Datagram nor a Request takes the cloud path, so only offers may come here;
// receiveFileTransferBlob sees to that.
void Arrival::take() {
  if (blob_.type == Blob::Type::Datagram) return prv_receiveDatagram();
  blob_.type == Blob::Type::Request ? prv_receiveRequest() : prv_receiveCloud();
}

// What all offers have in common.

bool Arrival::prv_findConversationForInbound() try {
  // A named chat is taken only if the sender is an active participant. An unknown chat or
  // participant, or an inactive one, falls through to the contact chat below. On true,
  // conversation_ and author_ must both be set, as prv_storeMessage dereferences them.
  if (blob_.convId) try {
      constexpr auto active = data::Participant::State::Active;
      conversation_ = Conversation::loadByExternalId(core_.db, *blob_.convId);
      // As with texts: the news of a newcomer may still be on its way.
      if (conversation_->has(Conversation::Conference)) {
        conversation_->addParticipant(sender_, active);
      }
      author_ = std::make_unique<data::Participant>(
          data::Participant::loadByConversationAndUser(core_.db, *conversation_, sender_));
      if (author_->state == active) return true;
    } catch (const data::not_found&) {
    }
  // A member of a conference may not have heard that the user has left. Their chat of two would
  // take its id, and become the conference when somebody else is invited.
  auto& conferences = *core_.conversations.conferences;
  if (blob_.convId && conferences.hasLeft(*blob_.convId)) {
    conferences.sendConfLeave(*blob_.convId, key_.peer, {}, yul::yul_im::ConfLeaveReason::None);
    return false;
  }
  conversation_ = Conversation::getOrCreateContactChat(core_.db, sender_, blob_.convId, author_,
                                                       blob_.isOuterCircle.value_or(false));
  return true;
} catch (const Conversation::blocked& error) {
  throw hvx::not_delivered(error.what());
} catch (const Conversation::private_chat_unknown& error) {
  YUL_LOG(4) << owner_
             << ": Can't find matching private chat externalId=" << blob_.convId.value_or("<none>")
             << " with " << sender_ << ": " << error.what();
  return false;
} catch (const Conversation::not_a_contact& error) {
  YUL_LOG(4) << owner_ << ": Can't create conversation with " << sender_ << ": " << error.what();
  core_.hvxMessenger.contactKeys->sendFailedContactVerification(key_.peer);
  return false;
}

// Adds what the records of one offer share; callers pass just state, sizes and path. Both records
// of a cloud picture therefore carry the cloudUrl.
FileTransfer Arrival::prv_create(FileTransfer::New fields) const {
  fields.suggestedFilename = blob_.fileName;
  if (blob_.type == Blob::Type::Cloud) fields.cloudUrl = blob_.cloudUrl;
  return FileTransfer::create(core_.db, conversation_->id, key_.peer, true, blob_.contentType,
                              description_.value_or(""), fields);
}

FileTransfer Arrival::prv_createAtFinalPath(FileTransfer::New fields, const char* failure) const {
  // The final path is made from the record's id, so the record must exist first.
  auto record = prv_create(std::move(fields));
  if (!record.setPath(core_.db, owner_.finalPath(record.id))) throw db_error(failure);
  return record;
}

// For the bytes that the blob holds; they are written.
FileTransfer Arrival::prv_createWithContent() {
  // Needs blob_.fileData. The record starts as Done, 300 bytes giving totalSize 300 and
  // bytesTransferred 300, and only a failed write changes that.
  const auto size = blob_.fileData->size();
  const bool isCloud = blob_.type == Blob::Type::Cloud;
  auto record = prv_createAtFinalPath(
      {.state = RecordState::Done, .totalSize = size, .bytesTransferred = size},
      isCloud ? "Can't update record with final path"
              : "Can't update picture record with final path");
  if (prv_write(record)) {
    content_.emplace(*record.path);
    return record;
  }
  YUL_LOG(3) << owner_ << ": Can't write file data for " << key_
             << "; recording as a failed transfer";
  // A failed write doesn't stop the offer: the aborted record stays in the transaction and the
  // chat still shows it. Only when the abort can't be recorded is the whole offer given up.
  if (!record.abort(core_.db, AbortReason::WriteError)) {
    throw db_error(isCloud ? "Can't update record to record cloud data write failure"
                           : "Can't update record to record datagram data write failure");
  }
  return record;
}

bool Arrival::prv_write(const FileTransfer& record) const {
  return IncomingFile::writeEntireFile({*record.path, owner_.options.autoReceive.filePermissions},
                                       *blob_.fileData);
}

// The peer chooses a name, never a folder.
std::optional<std::string> Arrival::prv_suggestedReceivePath() const {
  // An empty result means a record without a path, not a refused offer. The name goes into the
  // first directory of the list, which must not be empty, and the joined path is checked as a
  // whole.
  if (!blob_.fileName) return std::nullopt;
  const auto& whitelist = owner_.options.receive.directories;
  const auto path =
      std::filesystem::path(whitelist.directories().front()) / lastComponentOf(*blob_.fileName);
  if (std::optional<DirectoryWhitelist::SymlinkRules> rules; whitelist.isAllowed(path, rules)) {
    return path;
  }
  YUL_LOG(5) << owner_ << ": Ignoring suggested filename " << key_
             << " that resulted in illegal suggested path=" << path;
  return std::nullopt;
}

// Needs the records, since foreignId points to the picture if there is one, else to the file
// transfer. The metadata is held back for prv_publish, because the commit is still to come.
void Arrival::prv_storeMessage() {
  using Type = data::TextMessage::Type;
  message_.emplace(core_.db, *conversation_, *author_,
                   picture_ ? Type::PictureTransfer : Type::FileTransfer,
                   data::TextMessage::NewFields{.foreignId = picture_ ? picture_->id : record_->id,
                                                .externalId = blob_.messageId,
                                                .timestamp = envelope_.timestamp,
                                                .ttl = chat::asLifetime(envelope_.expiry)});
  metaData_ = core_.conversations.receiving->addEphemeralMetaData(*message_, envelope_);
}

// Call only after the commit: it announces the stored rows and gives up the removal of the written
// file. isStored_ also makes prv_receiveOffer keep the sender.
void Arrival::prv_publish() {
  isStored_ = true;
  if (content_) content_->release();
  auto& conversations = core_.conversations;
  if (metaData_)
    conversations.ephemeral->emitEphemeralMetaData(kmxds::ListMessage::listAdd, *metaData_);
  owner_.records->publishNew(*record_, picture_ ? &*picture_ : nullptr, *conversation_, &*message_);
  conversations.typing->users.update({conversation_->uri, sender_.uri()}, false);
  owner_.records->emitMessage(*record_, *conversation_, blob_.fileName.value_or(""), description_);
}

TransferIdentity Arrival::prv_identity() const {
  return {.recordId = record_->id,
          .pictureId = picture_ ? picture_->id : 0,
          .peer = key_.peer,
          .conversationId = conversation_->id};
}

// Needs a record with a totalSize. The result can be null, which prv_expectChunks answers with an
// error.
IncomingFile* Arrival::prv_register(IncomingFile::Mode mode) const {
  const TransferrableFile::Facts facts{prv_identity(), key_.fileId, blob_.contentType,
                                       conversation_->has(Conversation::Protected)};
  return owner_.exchange->registerIncoming(
      std::make_unique<IncomingFile>(facts, mode, *record_->totalSize));
}

// Datagrams.

void Arrival::prv_receiveDatagram() try {
  // Counts the bytes that came, not the announced fileSize, so the record agrees with its content.
  const auto size = blob_.fileData ? blob_.fileData->size() : 0;
  YUL_LOG(5) << owner_ << ": Request " << key_ << " determined to be using mechanism="
             << (isPicture_ ? "PictureDatagram" : "FileDatagram")
             << " with contentType=" << blob_.contentType << " of size=" << size
             << (isAutomatic_ ? "; will be auto-accepted and owned" : "");
  if (!blob_.fileData) {
    YUL_LOG(4) << owner_ << ": Ignoring invalid request " << key_ << " without file data";
    return;
  }
  yul::db::Transaction transaction(core_.db.database());
  if (!prv_findConversationForInbound()) {
    YUL_LOG(4) << owner_ << ": Can't record incoming datagram transfer from unknown conversation "
               << sender_;
    return owner_.blobs->respondUnknownTransfer(received_);
  }
  // Pictures and automatic kinds are written to their final path now. For other files the bytes
  // wait in the database, and the entry registered at the end lets fileTransferAccept find them by
  // recordId.
  const bool waitsForUser = !isPicture_ && !isAutomatic_;
  if (waitsForUser) {
    record_ = prv_create({.path = prv_suggestedReceivePath(), .totalSize = size});
    YUL_LOG(5) << owner_ << ": Storing datagram of size=" << size
               << " pending user acceptance of Request " << key_;
    if (!FileTransfer::storeData(core_.db, record_->id, *blob_.fileData)) {
      throw db_error("Can't store datagram file transfer content");
    }
  } else {
    record_ = prv_createWithContent();
    if (isPicture_) picture_ = PictureTransfer::add(core_.db, record_->id, {});
  }
  prv_storeMessage();
  transaction.commit();
  prv_publish();
  if (!waitsForUser) return;
  YUL_LOG(6) << owner_
             << ": Creating in-memory record for received datagram file transfer recordId="
             << record_->id;
  prv_register(IncomingFile::Mode::Datagram);
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't record incoming datagram transfer " << key_
             << "; failing and ignoring request: " << error.what();
}

// The cloud. A file there waits for the user as a record only; a contact's picture is fetched at
// once.

void Arrival::prv_receiveCloud() try {
  YUL_LOG(5) << owner_ << ": Request " << key_
             << " determined to be using mechanism=" << (isPicture_ ? "PictureCloud" : "FileCloud")
             << " of small size=" << (blob_.fileData ? blob_.fileData->size() : 0)
             << " and large size=" << blob_.fileSize
             << (blob_.cloudUrl ? " to be downloaded from " + yul::http::loggedUrl(*blob_.cloudUrl)
                                : "");
  // One of the two is enough. prv_storeCloud depends on this check: with neither it would
  // dereference an empty fileData or record_.
  if (!blob_.fileData && !blob_.cloudUrl) {
    YUL_LOG(4) << owner_ << ": Ignoring invalid request " << key_
               << " without filData and cloudUrl";
    return;
  }
  yul::db::Transaction transaction(core_.db.database());
  if (!prv_findConversationForInbound()) {
    YUL_LOG(4) << owner_ << ": Can't record incoming cloud transfer " << key_;
    return;
  }
  prv_storeCloud();
  prv_storeMessage();
  transaction.commit();
  prv_publish();
  // Fetching waits for the commit, as it works on the stored record. Progressing was chosen in
  // prv_storeCloud; offered, finished and aborted ones are left alone.
  if (isPicture_ && record_->state == RecordState::Progressing) {
    owner_.cloud->fetchPicture(prv_identity(), *record_);
  }
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't record incoming cloud transfer " << key_
             << "; failing and ignoring request: " << error.what();
}

void Arrival::prv_storeCloud() {
  if (!isPicture_) {
    // The URL wins: a file that has both is recorded as still to come, with the announced size.
    record_ = blob_.cloudUrl ? prv_create({.path = prv_suggestedReceivePath(), .totalSize = size_})
                             : prv_createWithContent();
    return;
  }
  std::optional<FileTransfer> small, large;
  if (blob_.fileData) small = prv_createWithContent();
  if (blob_.cloudUrl) {
    // A stranger's picture, or one that finds the places for offers full, is still recorded, but
    // as Offered.
    const bool isFetched =
        sender_.isContact() && !owner_.isFull(owner_.exchange->countOffersReceived());
    const auto state = isFetched ? RecordState::Progressing : RecordState::Offered;
    large = prv_createAtFinalPath({.state = state, .totalSize = size_},
                                  "Can't update record with final path");
  }
  // The large record, if there is one, is the one to follow from here. With small id 7 and large
  // id 8, record_ is 8, while the picture is added under 7 with largeFileTransferId 8.
  record_ = large ? large : small;
  picture_ = small && large
                 ? PictureTransfer::add(core_.db, small->id, {.largeFileTransferId = large->id})
                 : PictureTransfer::add(core_.db, record_->id, {});
}

}  // namespace kmx::core::detail
