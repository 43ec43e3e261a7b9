#include "transfer/exchange/large_pictures.h"

#include "messaging/conversations/publisher.h"
#include "runtime/db/transaction.h"
#include "runtime/text/printed.h"
#include "store/profile/settings.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "transfer/common.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/transfer_exchange.h"

namespace kmx::core {

using namespace detail;
using yul::string::printed;

namespace {

constexpr std::int64_t day = 24 * 3600, maxAutomaticAnswers = 5;  // the user pays for each

TransferrableFile::Facts factsOfLarge(const PictureTransfer& picture,
                                      const Conversation& conversation, std::uint32_t fileId) {
  const auto& large = *picture.large;
  return {{large.id, picture.id, picture.groupId, large.remotePin, conversation.id},
          fileId,
          large.contentType,
          conversation.has(Conversation::Protected)};
}

}  // namespace

void LargePictures::pictureRequestHigherQuality(std::int64_t id) {
  YUL_LOG(5) << owner_ << ": Requesting large picture for pictureId=" << id;
  auto ignoring = printed(owner_, ": Ignoring request for large pictureId=", id);
  try {
    PictureTransfer picture(core_.db, id);
    if (!picture.small.isIncoming || !picture.isHigherQualityAvailable()) {
      YUL_LOG(4) << ignoring << " in wrong state or without large offered";
      return;
    }
    ignoring += printed(" within unknown conversationId=", picture.small.conversationId);
    auto conversation = Conversation::loadById(core_.db, picture.small.conversationId);
    if (picture.requestHigherQuality(core_.db)) return prv_ask(picture, conversation);
    YUL_LOG(4) << owner_ << ": Can't create record for large pictureId=" << id;
  } catch (const db_error& error) {
    YUL_LOG(4) << ignoring << ": " << error.what();
  }
}

void LargePictures::prv_ask(const PictureTransfer& picture, Conversation& conversation) {
  const auto facts = factsOfLarge(picture, conversation, core_.ids.next());
  if (owner_.tooManyTransfers()) return owner_.records->abort(facts.identity, AbortReason::TooMany);
  auto* file = owner_.exchange->registerIncoming(std::make_unique<IncomingFile>(
      facts, IncomingFile::Mode::LargePicture, *picture.largeAdvertisedSize));
  if (!file) return;

  auto request = makeBlob(Blob::Type::Request, file->contentType, file->fileId,
                          {.fileSize = file->size(),
                           .fileName = picture.small.suggestedFilename,
                           .fileDescription = picture.largeUri});
  setIndicator(request, Indicator::RequestLarge);
  if (!owner_.blobs->sendBlobToPin(request, file->peer, conversation)) {
    YUL_LOG(2) << owner_ << ": Can't send file transfer request for " << *file;
    return owner_.exchange->abort(*file, AbortReason::GeneralFailure);
  }
  owner_.records->publishPicture(picture);
}

void LargePictures::onAcceptedBySender(IncomingFile& file, const Blob& answer) {
  YUL_LOG(5) << file << ": Accepted by sender with " << indicatorText(answer);
  const auto limit = owner_.options.receive.maxSize;
  if (const std::uint32_t size = answer.fileSize; size <= limit) {
    return owner_.exchange->acceptToFinalPath(file, false, size);
  }
  YUL_LOG(4) << owner_ << ": Request " << file.key()
             << " specify final large picture size=" << answer.fileSize
             << " exceeds configured max=" << limit
             << "; automatically failing the transfer with error="
             << ErrorCode::FailedWritingToFile;
  owner_.exchange->abort(file, AbortReason::TooLarge, ErrorCode::FailedWritingToFile);
}

void LargePictures::pictureAcceptSend(std::int64_t id) {
  if (owner_.cloud->acceptPicture(id)) return;
  auto* file = owner_.exchange->incoming(RecordIdentifier{.pictureRecordId = id});
  if (!file || file->receiveMode != IncomingFile::Mode::ChunkedPicture) {
    YUL_LOG(5) << owner_
               << ": Ignoring request to accept unknown or wrong kind of incoming picture "
                  "transfer pictureId="
               << id;
    return;
  }
  YUL_LOG(5) << owner_ << ": Receiver accepted large pictureId=" << id
             << " with chunked picture mechanism";
  owner_.exchange->acceptToFinalPath(*file, true);
}

void LargePictures::receiveLargePictureRequest(const Received& request,
                                               const std::string& largeUri) {
  const auto theRequest = printed(owner_, ": Request ", request.key());
  const auto uri = printed("largeUri=\"", largeUri, '"');
  YUL_LOG(5) << theRequest << " determined to be a request for " << uri;
  try {
    auto picture = PictureTransfer::loadByLargeUri(core_.db, largeUri);
    // Who asks has the small one, though he may not have said so, or has lost the first large one.
    if (auto* earlier = owner_.exchange->outgoing(RecordIdentifier{.pictureRecordId = picture.id});
        earlier && earlier->peer == request.from && earlier->fileId != request.key().fileId) {
      earlier->isLarge ? owner_.exchange->abort(*earlier, AbortReason::RemoteCancel)
                       : owner_.exchange->finish(*earlier);
      picture = PictureTransfer::loadByLargeUri(core_.db, largeUri);
    }
    auto conversation = Conversation::loadById(core_.db, picture.small.conversationId);
    const auto requester = data::Participant::loadByConversationAndUser(
        core_.db, conversation, data::User::find(core_.db, {.pin = request.from}));
    const bool isAutomatic =
        owner_.options.autoLargePicturesAllowed &&
        data::Globals::get(core_.db, data::Globals::autoLargePictures) &&
        picture.countLargeRequests(core_.db, data::now() - day) < maxAutomaticAnswers;
    if (picture.small.remotePin != request.from) {
      YUL_LOG(4) << theRequest << " requested picture with " << uri
                 << ", but that picture was offered to pin=" << picture.small.remotePin
                 << "; failing";
    } else if (!picture.isHigherQualityAvailable()) {
      YUL_LOG(4) << theRequest << " requested picture with " << uri
                 << ", but that picture is not in a valid state for that request; failing";
    } else {
      return prv_answer(request, picture, conversation, requester, isAutomatic);
    }
  } catch (const db_error& error) {
    YUL_LOG(4) << theRequest << " requested picture with unknown " << uri
               << "; failing: " << error.what();
  }
  owner_.blobs->sendErrorTo(request, ErrorCode::Expired);
}

void LargePictures::prv_answer(const Received& request, PictureTransfer& picture,
                               Conversation& conversation, const data::Participant& requester,
                               bool isAutomatic) {
  std::optional<data::TextMessage> message;
  try {
    yul::db::Transaction transaction(core_.db.database());
    if (!picture.requestHigherQuality(core_.db)) {
      YUL_LOG(4) << owner_ << ": Can't create record for large pictureId=" << picture.id
                 << " in response to remote request " << request.key();
      return owner_.blobs->sendErrorTo(request, ErrorCode::Expired);
    }
    message.emplace(core_.db, conversation, requester,
                    data::TextMessage::Type::HighQualityPictureReq,
                    data::TextMessage::NewFields{.foreignId = picture.id});
    transaction.commit();
  } catch (const db_error& error) {
    YUL_LOG(3) << owner_ << ": Can't write database records for request " << request.key()
               << " requesting picture with largeUri=\"" << *picture.largeUri
               << "\": " << error.what() << "; failing";
    return owner_.blobs->sendErrorTo(request, ErrorCode::Expired);
  }
  if (!isAutomatic) owner_.records->publishPicture(picture);
  core_.conversations.publisher->publishMessage(conversation, *message);

  if (!owner_.exchange->registerOutgoing(std::make_unique<OutgoingFile>(
          factsOfLarge(picture, conversation, request.key().fileId), true))) {
    return;
  }
  if (isAutomatic) {
    YUL_LOG(5) << owner_ << ": Auto-accepting request for large pictureId=" << picture.id;
    pictureAcceptHigherQuality(picture.id);
  } else {
    YUL_LOG(5) << owner_ << ": Awaiting local response for large pictureId=" << picture.id
               << " request";
  }
}

void LargePictures::pictureAcceptHigherQuality(std::int64_t id) {
  auto* file = owner_.exchange->outgoing(RecordIdentifier{.pictureRecordId = id});
  if (!file || !file->isLarge || file->state() != OutgoingFile::State::Offered) {
    YUL_LOG(5) << owner_
               << ": Ignoring request to accept outgoing large picture for unknown or wrong kind "
                  "of outgoing picture transfer pictureId="
               << id;
    return;
  }
  YUL_LOG(5) << owner_
             << ": Local user or automatic action accepted outgoing large pictureId=" << id
             << " with extended picture mechanism for " << *file;
  try {
    const PictureTransfer picture(core_.db, id);
    if (!picture.large || !picture.large->path || !picture.largeAdvertisedSize) {
      YUL_LOG(2) << owner_
                 << ": Refusing large picture request without recorded path and/or size for "
                 << *file;
      throw db_error("Incomplete record");
    }
    prv_stage(*file, *picture.large->path, *picture.largeAdvertisedSize);
  } catch (const OutgoingFile::prep_failed& failure) {
    YUL_LOG(2) << owner_ << ": Can't open and prepare pictureId=" << id
               << " file for outgoing transfer: " << failure.what();
    return owner_.exchange->abort(*file, failure.reason, ErrorCode::Interrupted);
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Can't find (valid) database record of pictureId=" << id
               << "; ignoring acceptance: " << error.what();
    return;
  }
  owner_.exchange->acceptOutgoing(*file);
}

// The source may have been replaced since it was offered; its size is all that is known of it.
void LargePictures::prv_stage(OutgoingFile& file, const std::string& path,
                              std::uint64_t advertisedSize) {
  using prep_failed = OutgoingFile::prep_failed;
  std::optional<DirectoryWhitelist::SymlinkRules> rules;
  if (!owner_.options.transmit.directories.isAllowed(path, rules)) {
    YUL_LOG(2) << owner_ << ": Original file no longer passes transmit whitelist";
    throw prep_failed(AbortReason::AccessDenied);
  }
  const auto source = OutgoingFile::openSource(path, rules);
  const auto size = OutgoingFile::sizeOf(*source);
  if (!size) {
    YUL_LOG(2) << owner_ << ": Can't get size of file for outgoing transfer: " << errorText(errno);
    throw prep_failed(errno == EFBIG ? AbortReason::FileNotFound : AbortReason::ReadError);
  }
  if (*size != advertisedSize) {
    YUL_LOG(4) << owner_
               << ": Refusing to allow request for large picture file for which the current size="
               << *size << " changed from advertised size=" << advertisedSize;
    throw prep_failed(AbortReason::FileNotFound);
  }
  file.stage(*source, owner_.exchange->staging());
}

}  // namespace kmx::core
