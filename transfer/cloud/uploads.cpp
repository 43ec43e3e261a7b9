// A file into the store, and its URL to the recipients.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/http/multi.h"
#include "runtime/json/reader.h"
#include "runtime/text/files.h"
#include "runtime/text/uri.h"
#include "store/messages/texts/recipient_state.h"
#include "transfer/cloud/transfers.h"
#include "transfer/common.h"
#include "transfer/exchange/blob_sender.h"

namespace kmx::core {

using namespace detail;
using yul::http::Response;

namespace {

// A path that was sent with Move or Delete may name another file by now.
bool areSameFile(const yul::os::File& a, const yul::os::File& b) {
  struct stat first, second;
  return ::fstat(a.descriptor(), &first) == 0 && ::fstat(b.descriptor(), &second) == 0 &&
         first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

// For a request, which closes it; null when there is none to be had.
std::shared_ptr<yul::os::BasicDescriptor> fromTheStart(const yul::os::File& file) {
  auto copy = std::make_shared<yul::os::Descriptor>(::dup(file.descriptor()));
  return ::lseek(copy->descriptor(), 0, SEEK_SET) == 0 ? copy : nullptr;
}

std::optional<std::string> downloadUrlIn(const CloudTransferManager& manager,
                                         const Response& response) try {
  if (response.status != 200) return std::nullopt;
  const data::JsonReader answer(response.entity);
  const auto url = answer.get("loginResults").asObject().get("downloadUrl");
  if (url.asValue().kind() != yul::json::parser::Kind::String) return std::nullopt;
  return url.asString();
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(4) << manager << ": Error parsing " << response << " entity as JSON: " << error.what();
  return std::nullopt;
}

// Nothing rather than no bytes, which the receiver would keep as an empty picture.
std::optional<std::string> smallFormOf(const CloudTransferManager& manager,
                                       const PictureTransfer& picture) {
  if (picture.smallPath.empty()) {
    YUL_LOG(3) << manager << ": Transfering picture without a small picture path."
               << "; continuing without picture data";
    return std::nullopt;
  }
  if (std::string bytes; yul::string::readFile(picture.smallPath, bytes)) return bytes;
  YUL_LOG(3) << manager << ": Can't read file data from " << quotedPath(picture.smallPath)
             << "; continuing";
  return std::nullopt;
}

}  // namespace

void CloudTransferManager::upload(std::unique_ptr<yul::os::File> source, std::uint64_t size,
                                  Recipient recipient) {
  const auto path = source->path();
  YUL_LOG(5) << *this << ": Attempting to upload " << quotedPath(path);
  for (auto [entry, end] = uploads_.equal_range(path); entry != end; ++entry) {
    auto& running = *entry->second;
    if (running.size != size || !areSameFile(*running.source, *source)) continue;
    running.recipients.push_back(std::move(recipient));
    YUL_LOG(5) << *this << ": Mapped new upload request for file=" << quotedPath(path)
               << " to an already in-progress " << running;
    return retry();
  }
  const auto upload = std::make_shared<Upload>(std::move(source), size);
  upload->recipients.push_back(std::move(recipient));
  upload->startTimer(*this, [this, &upload = *upload] {
    YUL_LOG(5) << *this << ": Timeout for " << upload;
    for (const auto& one : upload.recipients) {
      owner_.records->abort(one.identity, AbortReason::Timeout);
    }
    prv_remove(upload);
  });
  uploads_.emplace(path, upload);
  prv_upload(upload);
}

void CloudTransferManager::prv_upload(const std::shared_ptr<Upload>& upload) {
  const auto& store = owner_.options.cloud;
  const auto& path = upload->source->path();
  auto options = prv_requestOptions();
  options.method = yul::http::Method::POST;
  options.addHeader("Content-Type", "application/octet-stream");
  options.addHeader("accept", "application/json");
  options.addHeader("X-Corvina-Svc", store.service);
  options.addCredential("X-Corvina-Auth", "<auth type=\"" + store.authType + "\" id=\"" +
                                              store.authId + "\" token=\"" + store.authToken +
                                              "\"/>");
  options.entityFile = fromTheStart(*upload->source);
  options.logResponseEntity = true;
  options.maxResponseSize = 65536;  // bytes
  options.limitResponseSize = true;
  options.progress = [this, weak = std::weak_ptr(upload),
                      path](const yul::http::ProgressInfo& info) {
    if (const auto upload = weak.lock()) {
      prv_uploadProgress(*upload, info.uploadNow);
      return true;
    }
    YUL_LOG(4) << *this << ": Unable to find upload to report progress of upload of file="
               << quotedPath(path);
    return false;
  };
  const auto completion = [this, weak = std::weak_ptr(upload), path](const Response& response) {
    if (const auto upload = weak.lock()) return prv_uploadCompleted(*upload, response);
    YUL_LOG(4) << *this
               << ": Unable to find upload to report result of upload of file=" << quotedPath(path);
  };
  const auto url = store.baseUrl + "/pelta/FlashPutFile?filetype=7&getDownloadUrl=true&filename=" +
                   yul::string::uri::encode(lastComponentOf(path));
  upload->inProgress = options.entityFile && core_.http.sendRequest(completion, url, options);
  if (!upload->inProgress) {
    YUL_LOG(3) << *this << ": Unable to upload file=" << quotedPath(path) << "; will retry later";
  }
}

void CloudTransferManager::prv_uploadProgress(Upload& upload, std::uint64_t count) {
  YUL_LOG(7) << *this << ": Uploaded " << count
             << " bytes for file=" << quotedPath(upload.source->path()) << ", " << upload;
  upload.hasMoved |= count > 0;
  if (!upload.shouldReport(count)) return;
  for (const auto& recipient : upload.recipients) {
    YUL_LOG(7) << *this << ": Reporting progress for file=" << quotedPath(upload.source->path())
               << ", fileTransferId=" << recipient.identity.recordId
               << " and pictureTransferId=" << recipient.identity.pictureId;
    owner_.records->applyUpdate(recipient.identity, {.bytesTransferred = count});
  }
}

void CloudTransferManager::prv_uploadCompleted(Upload& upload, const Response& response) {
  if (response.status == 0) {
    YUL_LOG(3) << *this << ": Upload for file=" << quotedPath(upload.source->path())
               << " stopped with " << response << "; will try again later";
    upload.stop(true);
    return prv_retryLater();
  }
  prv_remove(upload);  // the completion still holds it
  prv_reportUploadResult(upload, downloadUrlIn(*this, response));
  if (response.status == 200) retry();
}

void CloudTransferManager::prv_reportUploadResult(const Upload& upload,
                                                  const std::optional<std::string>& url) {
  for (const auto& recipient : upload.recipients) {
    YUL_LOG(url ? 5 : 3) << *this
                         << (url ? ": Reporting upload success for "
                                 : ": Reporting upload failure for ")
                         << upload;
    if (url && prv_sendCloudOffer(upload, recipient, *url)) {
      owner_.records->applyUpdate(recipient.identity,
                                  {.state = RecordState::Done, .bytesTransferred = upload.size});
    } else {
      owner_.records->abort(recipient.identity,
                            url ? AbortReason::GeneralFailure : AbortReason::CloudServerError);
    }
  }
}

bool CloudTransferManager::prv_sendCloudOffer(const Upload& upload, const Recipient& recipient,
                                              const std::string& url) try {
  const auto& identity = recipient.identity;
  const FileTransfer record(core_.db, identity.recordId);
  auto conversation = Conversation::loadById(core_.db, identity.conversationId);
  const data::User user(core_.db, record.user.value());

  const auto fileId = core_.ids.next();
  auto offer = makeBlob(Blob::Type::Cloud, record.contentType, fileId,
                        {.fileSize = upload.size,
                         .fileName = lastComponentOf(upload.source->path()),
                         .fileDescription = record.description,
                         .messageId = recipient.messageId});
  offer.cloudUrl = url;
  if (isWithStranger(conversation, user)) offer.isOuterCircle = true;
  if (identity.pictureId)
    offer.fileData = smallFormOf(*this, PictureTransfer(core_.db, identity.pictureId));
  const auto packetId = owner_.blobs->sendBlobToPin(offer, identity.peer, conversation);
  if (!packetId) {
    YUL_LOG(2) << *this << ": Can't send cloud fileId=" << fileId << " for "
               << quotedPath(upload.source->path());
    return false;
  }
  data::RecipientState::setPacketId(core_.db, identity.peer, recipient.messageRecordId, packetId);
  return true;
} catch (const db_error& error) {
  YUL_LOG(2) << *this << ": Can't send cloud file=" << quotedPath(upload.source->path()) << "; "
             << error.what();
  return false;
}

void CloudTransferManager::prv_remove(const Upload& upload) {
  uploads_.erase(std::ranges::find_if(
      uploads_, [&upload](const auto& entry) { return entry.second.get() == &upload; }));
}

}  // namespace kmx::core
