// Offers whose content follows in chunks.

#include "runtime/db/transaction.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/large_pictures.h"
#include "transfer/exchange/transfer_exchange.h"
#include "transfer/incoming/arrival.h"

namespace kmx::core::detail {

void Arrival::prv_receiveRequest() {
  auto& description = description_.emplace(blob_.fileDescription.value_or(""));
  std::optional<std::string> largeUri;
  // A URI for the larger picture may follow a zero-width space: "Cat", the mark and "u1" give the
  // description "Cat" and the largeUri "u1". The reference leads into description_, so cutting it
  // here also shortens what prv_create and prv_publish use.
  if (const auto mark = description.find(zeroWidthSpace); mark != description.npos) {
    largeUri = description.substr(mark + zeroWidthSpace.size());
    description.resize(mark);
  }
  const auto indicator = isPicture_ ? indicatorOf(blob_) : std::nullopt;
  if (indicator) {
    YUL_LOG(7) << owner_ << ": Request " << key_
               << " uses extended picture mechanism; indicator=" << *indicator;
  }
  // Leaves before a transaction is opened, so such a request makes no new record or message here.
  if (indicator == Indicator::RequestLarge) {
    return owner_.largePictures->receiveLargePictureRequest(received_, description);
  }
  const auto kind = prv_kindOf(largeUri);
  YUL_LOG(5) << owner_ << ": Request " << key_ << " determined to be using mechanism=" << kind
             << " advertising size=" << size_;
  try {
    yul::db::Transaction transaction(core_.db.database());
    if (!prv_findConversationForInbound()) {
      YUL_LOG(4) << owner_ << ": Can't find or create conversation for incoming transfer " << key_;
      return owner_.blobs->respondUnknownTransfer(received_);
    }
    prv_storeRequest(kind, largeUri);
    prv_storeMessage();
    transaction.commit();
    // Written only after the commit, so a rollback leaves no file behind.
    if (kind == RequestKind::PictureChunkedBoth && !prv_write(picture_->small)) {
      YUL_LOG(3) << owner_ << ": Can't write small image file for mechanism=" << kind
                 << "; continuing regardless since a large picture is available";
    }
    prv_publish();
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Can't record incoming transfer " << key_
               << "; failing and rejecting request: " << error.what();
    return owner_.blobs->sendErrorTo(received_, ErrorCode::FailedWritingToFile);
  }
  // The peer is told FailedWritingToFile whatever the reason; the precise one goes to the abort of
  // the record, which the chat already shows.
  if (const auto refusal = prv_refusal(kind)) {
    owner_.blobs->sendErrorTo(received_, ErrorCode::FailedWritingToFile);
    return owner_.records->abort(prv_identity(), *refusal);
  }
  prv_expectChunks(kind);
}

// Without an indicator a picture is chunked, and bytes in the blob mean that its small form came
// along. With one, NoLarger gives the small form alone, and LargerOffered needs a URI too. What
// fits neither is Invalid, which is still stored so that prv_refusal can end it.
Arrival::RequestKind::type Arrival::prv_kindOf(const std::optional<std::string>& largeUri) const {
  if (!isPicture_) return RequestKind::FileChunked;
  const auto indicator = indicatorOf(blob_);
  if (!indicator) {
    return blob_.fileData ? RequestKind::PictureChunkedBoth : RequestKind::PictureChunkedSmall;
  }
  const bool offersLarger = indicator == Indicator::LargerOffered;
  if (indicator == Indicator::NoLarger) return RequestKind::PictureExtendedSmall;
  if (offersLarger && largeUri) return RequestKind::PictureExtendedBoth;
  YUL_LOG(4) << owner_ << ": Invalid request " << key_
             << " uses extended picture mechanism (indicator=" << *indicator
             << (offersLarger ? ") without URI" : ") inside Request") << "; failing request";
  return RequestKind::Invalid;
}

void Arrival::prv_storeRequest(RequestKind::type kind, const std::optional<std::string>& largeUri) {
  std::optional<FileTransfer> small;
  if (kind == RequestKind::PictureChunkedBoth) {
    const auto size = blob_.fileData->size();
    small = prv_createAtFinalPath(
        {.state = RecordState::Done, .totalSize = size, .bytesTransferred = size},
        "Can't update extra record with final path");
  }
  // An automatic file gets its final path and is Progressing at once. An extended picture is
  // Progressing as well but has no path yet; the others wait as Offered.
  if (isAutomatic_) {
    record_ = prv_createAtFinalPath({.state = RecordState::Progressing, .totalSize = size_},
                                    "Can't update auto-accept file record with initial path");
  } else {
    record_ =
        prv_create({.path = isPicture_ ? std::nullopt : prv_suggestedReceivePath(),
                    .state = prv_isExtended(kind) ? RecordState::Progressing : RecordState::Offered,
                    .totalSize = size_});
  }
  // Without a picture_, prv_storeMessage enters an Invalid request as a plain file transfer.
  if (!isPicture_ || kind == RequestKind::Invalid) return;

  PictureTransfer::New fields;
  if (small) fields.largeFileTransferId = record_->id;
  if (kind == RequestKind::PictureExtendedBoth) {
    fields.largeUri = largeUri;
    // In an extended Request blobId carries the size of the larger picture, while size_ is that of
    // the small one.
    fields.largeAdvertisedSize = static_cast<std::uint32_t>(blob_.blobId);
  }
  picture_ = PictureTransfer::add(core_.db, small ? small->id : record_->id, fields);
}

std::optional<AbortReason::type> Arrival::prv_refusal(RequestKind::type kind) const {
  if (kind == RequestKind::Invalid) return AbortReason::GeneralFailure;
  const auto& options = owner_.options;
  // What comes unasked has places for each sender, so that nobody takes those of the others.
  const auto& exchange = *owner_.exchange;
  if (owner_.isFull(prv_isUnasked(kind) ? exchange.countUnaskedFrom(key_.peer)
                                        : exchange.countOffersReceived())) {
    return AbortReason::TooMany;
  }
  auto limit = options.receive.maxSize;
  // Each limit is tried only if the size passed the one before, so limit ends as the one exceeded,
  // for the log. With a maxSize of 100 and a maxSmallPictureSize of 10, an extended picture of 50
  // is refused by the 10, one of 200 by the 100. A size equal to the limit passes.
  if (size_ <= limit && isAutomatic_) limit = options.autoReceive.maxSize;
  if (size_ <= limit && prv_isExtended(kind)) limit = options.receive.maxSmallPictureSize;
  if (size_ <= limit) return std::nullopt;
  const char* what = isAutomatic_ ? "auto-accepted file" : "file";
  YUL_LOG(4) << owner_ << ": Incoming " << (prv_isExtended(kind) ? "small picture" : what)
             << " request " << key_ << " size=" << size_ << " exceeds configured max=" << limit
             << "; failing";
  return AbortReason::TooLarge;
}

void Arrival::prv_expectChunks(RequestKind::type kind) {
  const bool isExtended = prv_isExtended(kind);
  using Mode = IncomingFile::Mode;
  // Unasked is tested first: an extended picture is a picture too, but its chunks come without
  // acceptance, so it must not become a ChunkedPicture.
  auto* file = prv_register(prv_isUnasked(kind) ? Mode::Unasked
                            : isPicture_        ? Mode::ChunkedPicture
                                                : Mode::Chunked);
  if (!file) return owner_.blobs->sendErrorTo(received_, ErrorCode::Expired);
  // Offers that the user has to accept match neither branch and stay registered until
  // fileTransferAccept finds them.
  if (isAutomatic_) {
    YUL_LOG(5) << owner_
               << ":  Auto-accepting and owning received file since mimeType=" << blob_.contentType;
    owner_.exchange->acceptToFinalPath(*file, true);
  } else if (isExtended) {
    YUL_LOG(5) << owner_
               << ": Expecting to receive small picture with extended picture mechanism without "
                  "sending RequestAccepted";
    owner_.exchange->acceptToFinalPath(*file, false);
  }
}

}  // namespace kmx::core::detail
