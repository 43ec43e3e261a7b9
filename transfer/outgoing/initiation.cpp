/*
 * Starts sending one file to one recipient and sees that the outcome is recorded. run calls
 * prv_offer, which turns away what can't go, has mechanism_ and small_ filled in, and sends in one
 * of four ways. Datagrams and small cloud blobs go out first and are recorded by run afterwards;
 * chunked offers, extended pictures and uploads commit their record first, because later steps
 * update it through identity_. Failures meet in failure_, which run reads last. The request
 * outlives this object, so the source, the staged copy and the cached pictures pass on to the next
 * recipient.
 */
#include "transfer/outgoing/initiation.h"

#include "ports/analytics/emitter.h"
#include "security/crypto_error.h"
#include "store/people/blocking.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "transfer/content_types.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/transfer_exchange.h"

namespace kmx::core::detail {
namespace {

constexpr std::uint32_t maxInlineCloudSize = 56320;  // up to here the store isn't troubled
constexpr std::size_t largeUriLetters = 44;

// Lower bounds are inclusive: 102399 bytes give "<100KB", 102400 give "100KB-500KB", and 3145728
// give ">=3MB".
const char* sizeCategory(std::uint64_t size) {
  constexpr std::uint64_t kilobyte = 1024, megabyte = 1024 * kilobyte;
  if (size < 100 * kilobyte) return "<100KB";
  if (size < 500 * kilobyte) return "100KB-500KB";
  if (size < megabyte) return "500KB-1MB";
  return size < 3 * megabyte ? "1MB-3MB" : ">=3MB";
}

}  // namespace

// The recipient's PIN is dereferenced unchecked, so the caller must have passed over anyone
// without one. size_ starts as the source's size, and stays empty if the source couldn't be
// opened; some mechanisms later replace it with the size really sent.
Initiation::Initiation(FileTransferManager& owner, const FileTransferManager::Neighbours& core,
                       OutgoingRequest& request, Conversation& conversation,
                       const data::User& recipient)
    : Concern(owner, core),
      request_(request),
      conversation_(conversation),
      recipient_(recipient),
      identity_{.peer = *recipient.pin, .conversationId = conversation.id},
      contentType_(contentTypeOf(request.file.path)),
      size_(request.size) {}

// Exceptions from preparing the file or from the database end here and become a failure_. Success
// takes both a stored record and no failure, so a file that was sent but couldn't be recorded
// counts as failed.
bool Initiation::run() {
  YUL_LOG(5) << owner_ << ": Attempting to initiate "
             << (request_.file.ephemeral ? "ephemeral " : "") << "transfer of file to "
             << recipient_ << " using pin=" << identity_.peer;
  try {
    prv_offer();
  } catch (const OutgoingFile::prep_failed& failure) {
    YUL_LOG(2) << owner_ << ": Can't initiate transfer: " << failure.what();
    prv_fail(failure.reason);
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Can't initiate transfer: " << error.what();
    prv_fail(AbortReason::GeneralFailure);
  }
  // Mechanisms that need a record early have committed by now. For the rest the result is already
  // known, so the record is born Done or Aborted. A commit that was tried and failed isn't
  // repeated.
  if (!isCommitted_) prv_commit(failure_ ? RecordState::Aborted : RecordState::Done);
  return identity_.recordId && !failure_;
}

// What is over with one packet, or before any, is left for the caller to record.
void Initiation::prv_offer() {
  // The source couldn't be opened or the chat was refused, so there are no bytes to examine. The
  // content type alone decides whether the aborted record is shown as a picture or as a file.
  if (request_.failure) {
    if (img::ImageProcessor::isSupported(contentType_)) prv_markAsPicture();
    return prv_fail(*request_.failure);
  }
  prv_choosePictureRules();
  if (failure_) return;
  if (prv_isOneTooMany()) return prv_fail(AbortReason::TooMany);
  if (prv_isBlocked()) return prv_fail(AbortReason::GeneralFailure);
  // The id is drawn before any mechanism runs, since the offer, the chunks and the exchange's key
  // all carry it.
  fileId_ = core_.ids.next();
  switch (mechanism_) {
    case Mechanism::Datagram:
      return prv_sendDatagram();
    case Mechanism::Chunked:
      return prv_offerChunks();
    case Mechanism::Extended:
      return prv_sendExtendedPicture();
    case Mechanism::Cloud:
      return prv_sendThroughCloud();
  }
}

// What is offered in chunks takes a place with its first recipient, for all.
bool Initiation::prv_isOneTooMany() const {
  if (mechanism_ != Mechanism::Chunked) return owner_.tooManyTransfers();
  // Once the first recipient has staged the copy, the others pass without a count. Otherwise a
  // file for many could be cut off halfway through its own recipients.
  return !request_.copy && owner_.isFull(owner_.exchange->countOffersSent());
}

bool Initiation::prv_isBlocked() const {
  using data::UserBlockedItem;
  // The block list is consulted for strangers only; for others the lookup is skipped.
  if (!isWithStranger(conversation_, recipient_) ||
      !UserBlockedItem::exists(core_.db, recipient_.uri(),
                               UserBlockedItem::Type::OutgoingMessage)) {
    return false;
  }
  YUL_LOG(4) << owner_ << ": Ignoring attempt to send to blocked " << recipient_;
  return true;
}

Blob Initiation::prv_makeOffer(Blob::Type::type type, std::uint64_t size) const {
  return makeBlob(type, contentType_, fileId_,
                  {.fileSize = size,
                   .fileName = lastComponentOf(request_.file.path),
                   .fileDescription = request_.description,
                   .messageId = request_.messageId});
}

TransferrableFile::Facts Initiation::prv_facts() const {
  return {identity_, fileId_, contentType_, conversation_.has(Conversation::Protected)};
}

// Returns null when the exchange doesn't take the file. The pointer isn't owned here: the exchange
// was given the file, and callers go on using it through this pointer.
OutgoingFile* Initiation::prv_register(std::unique_ptr<OutgoingFile> file) {
  auto* entered = owner_.exchange->registerOutgoing(std::move(file));
  if (!entered) failure_ = AbortReason::GeneralFailure;
  return entered;
}

void Initiation::prv_abort(OutgoingFile& file) {
  failure_ = AbortReason::GeneralFailure;
  owner_.exchange->abort(file, *failure_);
}

// Does nothing for a file sent as a file, as small_ is null then. The original's size is reported
// beside that of the small picture, so request_.size is used and not size_, which may have been
// overwritten.
void Initiation::prv_emitPictureSent() const {
  if (!small_) return;
  core_.emitter.pictureSent(*request_.size, sizeCategory(*request_.size), small_->bytes.size(),
                            extensionOf(request_.file.path), false, "/kmxui");
}

void Initiation::prv_sendDatagram() {
  const TransferKey key{identity_.peer, fileId_};
  // This mechanism never registers its file with the exchange, so the clash of ids that
  // registering might reveal has to be looked for by hand, in both directions.
  if (owner_.exchange->incoming(key) || owner_.exchange->outgoing(key)) {
    YUL_LOG(2) << owner_ << ": Can't initiate outgoing transfer because fileId=" << fileId_
               << "collided with existing request; failing request";
    return prv_fail(AbortReason::GeneralFailure);
  }
  auto payload = small_ ? small_->bytes : OutgoingFile::readDatagram(*request_.source, *size_);
  // The record is written after this, and so shows the bytes that travelled: a photo of 2000000
  // bytes reduced to 9000 is recorded with 9000.
  size_ = payload.size();
  auto datagram = prv_makeOffer(Blob::Type::Datagram, *size_);
  datagram.fileData = std::move(payload);
  packetId_ = owner_.blobs->sendFileTransferBlob(datagram, recipient_, conversation_,
                                                 request_.file.ephemeral);
  if (!packetId_) {
    YUL_LOG(2) << owner_ << ": Can't send datagram fileId=" << fileId_;
    return prv_fail(AbortReason::GeneralFailure);
  }
  YUL_LOG(5) << owner_ << ": Sent datagram fileId=" << fileId_;
  prv_emitPictureSent();
}

void Initiation::prv_offerChunks() {
  // The record must exist before the offer leaves, because identity_ takes its id from the commit
  // and the staged file is built from identity_. If staging then throws, run finds the id and
  // aborts that record.
  if (!prv_commit(RecordState::Offered)) return;
  auto staged = std::make_unique<OutgoingFile>(prv_facts());
  // The source is staged once, for the first recipient who gets chunks. Later ones stage from the
  // copy kept in the request, so they don't read the source again.
  if (request_.copy) {
    staged->stage(*request_.copy);
  } else {
    request_.copy = staged->stage(*request_.source, owner_.exchange->staging());
  }
  // The commit could only note the size known before staging; the staged file's own size is what
  // gets offered.
  owner_.records->applyUpdate(identity_, {.totalSize = staged->size()});
  auto* file = prv_register(std::move(staged));
  if (!file) return;

  auto offer = prv_makeOffer(Blob::Type::Request, file->size());
  offer.contentType = file->contentType;
  // A picture's reduced form rides inside the offer, while the chunks are those of the staged
  // file.
  if (small_) offer.fileData = small_->bytes;
  packetId_ =
      owner_.blobs->sendFileTransferBlob(offer, recipient_, conversation_, request_.file.ephemeral);
  if (!packetId_) {
    YUL_LOG(2) << owner_ << ": Can't send file transfer request for " << *file;
    return prv_abort(*file);
  }
  // The commit came before the packet, when packetId_ was still 0, so the message learns the id
  // only now.
  prv_storePacketId();
  prv_emitPictureSent();
}

void Initiation::prv_sendExtendedPicture() {
  if (!prv_offerExtendedPicture()) {
    YUL_LOG(2) << owner_ << ": Couldn't send small image via mechanism=PictureExtended for fileId="
               << fileId_;
    return;
  }
  YUL_LOG(5) << owner_
             << ": Sent small picture as mechanism=PictureExtended for fileId=" << fileId_;
  prv_emitPictureSent();
}

// The small picture follows its offer at once; the large one waits to be asked for.
bool Initiation::prv_offerExtendedPicture() {
  // Size and address are settled before the commit because it stores both. A failure to make the
  // address therefore leaves run to write an aborted record.
  size_ = small_->bytes.size();
  const auto uri = prv_makeLargeUri();
  if (!uri || !prv_commit(RecordState::Offered)) return false;
  auto* file = prv_register(std::make_unique<OutgoingFile>(prv_facts()));
  if (!file) return false;
  file->markSentWithOffer(*size_);

  auto offer = prv_makeOffer(Blob::Type::Request, *size_);
  setIndicator(offer, largeUri_ ? Indicator::LargerOffered : Indicator::NoLarger);
  // The address travels at the end of the description, behind a zero-width space: "Lake" becomes
  // "Lake", the mark, then the address. The sender's own text must be free of that mark, which
  // fileTransferSend sees to.
  offer.fileDescription->append(zeroWidthSpace).append(*uri);
  // In this offer blobId carries the size of the original, and only if the original can be asked
  // for.
  if (largeUri_) offer.blobId = static_cast<std::int32_t>(*request_.size);
  if (isWithStranger(conversation_, recipient_)) offer.isOuterCircle = true;
  packetId_ =
      owner_.blobs->sendFileTransferBlob(offer, recipient_, conversation_, request_.file.ephemeral);
  file->offerPacketId = packetId_;
  if (!packetId_) {
    YUL_LOG(2) << owner_ << ": Can't send file transfer request for fileId=" << fileId_;
  }
  if (!packetId_ || !prv_sendSmallPictureChunks(*file)) {
    prv_abort(*file);
    return false;
  }
  // packetId_ has moved on from the offer to the last chunk. The offer's own id stays in
  // offerPacketId.
  file->lastPacketId = packetId_;
  prv_storePacketId();
  owner_.records->applyUpdate(identity_,
                              {.state = RecordState::Progressing, .bytesTransferred = size_});
  return true;
}

// An offer always has one, but only that of a large picture is kept for the record.
std::optional<std::string> Initiation::prv_makeLargeUri() try {
  // A larger picture is on offer only if the small one differs from the source, the transfer isn't
  // timed and the source will stay. If one of these fails, the address begins with "nul:" and
  // largeUri_ stays empty, so the record promises nothing larger.
  const bool offersLarge = small_->isChanged && !request_.file.ephemeral && !request_.sourceGoes;
  if (small_->isChanged && !offersLarge) {
    YUL_LOG(5) << owner_ << ": Won't offer large picture "
               << (request_.sourceGoes ? "whose source goes" : "in ephemeral transfer");
  }
  const auto letters = data::randomText(core_.db.crypto(), largeUriLetters);
  if (!offersLarge) return "nul:" + letters;
  largeUri_ = "kmx:" + letters;
  YUL_LOG(6) << owner_ << ": Remembering largeUri=\"" << *largeUri_ << "\" for fileId=" << fileId_
             << " file=" << quotedPath(request_.file.path);
  return largeUri_;
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(3) << owner_ << ": Can't create random largeUri: " << error.what();
  YUL_LOG(3) << owner_ << ": Can't generate new large picture URI for fileId=" << fileId_
             << "; failing";
  prv_fail(AbortReason::GeneralFailure);
  return std::nullopt;
}

// The last of them stands for all: when the relay has it, the picture is on its way.
bool Initiation::prv_sendSmallPictureChunks(const OutgoingFile& file) {
  const auto count = file.chunkCount();
  for (std::uint16_t sequence = 0; sequence < count; ++sequence) {
    // Chunk 0 starts at byte 0 and chunk 2 at twice chunkSize; substr cuts the last one short by
    // itself. packetId_ is overwritten each time, and the first 0 stops the loop and makes the
    // caller abort the file.
    auto bytes = small_->bytes.substr(std::size_t{sequence} * chunkSize, chunkSize);
    packetId_ = owner_.blobs->sendChunk(file, makeChunk(file, sequence, count, std::move(bytes)));
    if (!packetId_) {
      YUL_LOG(2) << owner_ << ": Can't send file transfer chunk sequence=" << sequence
                 << " for fileId=" << fileId_;
      return false;
    }
  }
  return true;
}

void Initiation::prv_sendThroughCloud() {
  // A picture that needed no change, or a file of up to 56320 bytes, fits in the message itself.
  // At 56321 bytes a file, or a picture that had to be reduced, is uploaded from its source.
  if ((small_ && !small_->isChanged) || *size_ <= maxInlineCloudSize) return prv_sendSmallCloud();
  if (!prv_commit(RecordState::Progressing)) return;
  // The upload takes the open source, which leaves request_.source null; fileTransferSend opens
  // the file again for the next recipient. The ids passed along exist only because the commit came
  // first.
  owner_.cloud->upload(std::move(request_.source), *size_,
                       {identity_, request_.messageId, request_.textMessageId});
}

// Nothing is committed here: run writes the record as Done or Aborted once the outcome is known.
void Initiation::prv_sendSmallCloud() try {
  YUL_LOG(6) << owner_ << ": Sending small Cloud FileTransferBlob";
  auto offer = prv_makeOffer(Blob::Type::Cloud, *size_);
  offer.fileData =
      small_ ? small_->bytes : OutgoingFile::readEntireSource(*request_.source, *size_);
  packetId_ = owner_.blobs->sendBlobToPin(offer, identity_.peer, conversation_);
  if (packetId_) return;
  YUL_LOG(2) << owner_ << ": Can't send cloud fileId=" << fileId_;
  prv_fail(AbortReason::GeneralFailure);
} catch (const OutgoingFile::prep_failed& failure) {
  YUL_LOG(2) << owner_ << ": Can't open file for outgoing transfer: " << failure.what();
  prv_fail(failure.reason);
}

}  // namespace kmx::core::detail
