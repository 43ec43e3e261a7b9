// A file out of the store.

#include <fcntl.h>
#include <unistd.h>

#include <fstream>

#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/text/printed.h"
#include "transfer/cloud/transfers.h"
#include "transfer/common.h"
#include "transfer/files/incoming_file.h"

namespace kmx::core {

using namespace detail;
using yul::http::Response;
using yul::string::printed;

namespace {

constexpr std::uint64_t worthTheNext = 16384;  // bytes that a request has brought

// Asks the file system without throwing. On an error the number is meaningless, so the result is
// empty.
std::optional<std::uint64_t> sizeOf(const std::string& path) {
  std::error_code error;
  const std::uint64_t size = std::filesystem::file_size(path, error);
  return error ? std::nullopt : std::optional(size);
}

// Reading with >> skips white space, so blank lines before the first tag don't hide a page. A file
// that can't be opened counts as one, too.
bool isPage(const std::string& path) {
  char first = '<';  // of an empty file, too
  std::ifstream(path) >> first;
  return first == '<';
}

}  // namespace

// Starts the one timer that covers the download with all its restarts. The entry goes into
// downloads_ before the request, so if that can't be sent, the download is there for retry().
void CloudTransferManager::download(Wanted wanted, std::unique_ptr<yul::os::File> target) {
  YUL_LOG(5) << *this << ": Attempting to download " << yul::http::loggedUrl(wanted.url) << " to "
             << quotedPath(target->path());
  const auto download = std::make_shared<Download>(std::move(wanted), target->path());
  // Holds a plain reference, as a shared pointer would keep the download alive through its own
  // timer. The destructor cancels the timer.
  download->startTimer(*this, [this, &download = *download] {
    YUL_LOG(5) << *this << ": Timeout for " << download;
    // Copied, because erasing the entry may destroy the download.
    const auto identity = download.wanted.identity;
    downloads_.erase(identity.recordId);
    owner_.records->applyUpdate(identity, {.state = RecordState::Offered, .bytesTransferred = 0});
  });
  downloads_[download->wanted.identity.recordId] = download;
  prv_download(download, std::move(target));
}

// The record must have a path and a URL. What fails before the download begins aborts the
// transfer.
void CloudTransferManager::fetchPicture(const TransferIdentity& identity,
                                        const FileTransfer& record) {
  if (owner_.tooManyTransfers()) {
    // acceptPicture() has already set Progressing, so the record goes back to Offered; otherwise
    // retry() would find no open offer when the picture's turn comes.
    waitingPictures_.push_back(identity.pictureId);
    return owner_.records->applyUpdate(identity, {.state = RecordState::Offered});
  }
  const auto& options = owner_.options;
  const auto& permissions = options.autoReceive.filePermissions;
  const auto& path = *record.path;
  try {
    auto target =
        std::make_unique<yul::os::File>(path, O_WRONLY | O_CREAT | O_TRUNC, permissions.mode);
    if (permissions.apply(*target)) {
      return download(
          {.identity = identity,
           .url = *record.cloudUrl,
           .size = record.totalSize.value_or(0),
           .maxSize = std::max(options.receive.maxSize, options.transmit.maxPictureSourceSize)},
          std::move(target));
    }
    YUL_LOG(2) << owner_
               << ": Can't set user or group and permissions for file=" << quotedPath(path);
  } catch (const yul::os::system_error& error) {
    YUL_LOG(2) << owner_ << ": Can't open download target file=" << quotedPath(path) << ": "
               << error.what();
  }
  owner_.records->abort(identity, AbortReason::GeneralFailure);
}

// The position of target decides what is asked for. At 0 it is the whole file; at 5000 the header
// says bytes=5000- and the answer is to follow what is there. Callers must therefore set the
// position first.
void CloudTransferManager::prv_download(const std::shared_ptr<Download>& download,
                                        std::shared_ptr<yul::os::File> target) {
  YUL_LOG(7) << *this << ": Attempting " << *download;
  auto options = prv_requestOptions();
  download->start = ::lseek(target->descriptor(), 0, SEEK_CUR);
  if (download->start) options.addHeader("Range", printed("bytes=", download->start, '-'));
  options.responseFile = std::move(target);
  // The completion needs Content-Length and Content-Range to judge an answer.
  options.collectHeaders = true;
  options.logRequestEntity = true;
  const auto id = download->wanted.identity.recordId;
  options.progress = [this, weak = std::weak_ptr(download),
                      id](const yul::http::ProgressInfo& info) {
    if (const auto download = weak.lock()) {
      // Remembered for stop(), which lengthens the pause only for requests that have brought
      // something.
      download->hasMoved |= info.downloadNow > 0;
      return prv_downloadProgress(*download);
    }
    YUL_LOG(4) << *this << ": Unable to find download to report progress for id=" << id;
    return false;
  };
  const auto completion = [this, weak = std::weak_ptr(download), id](const Response& response) {
    if (const auto download = weak.lock()) return prv_downloadCompleted(download, response);
    YUL_LOG(4) << *this << ": Unable to find download to report result for id=" << id;
  };
  download->inProgress = core_.http.sendRequest(completion, download->wanted.url, options);
  if (!download->inProgress) {
    YUL_LOG(3) << *this << ": Unable to start download: " << *download << "; will retry later";
  }
}

// Keeps the bytes so far if goesOn is set, else empties the file. Without O_CREAT, a file that has
// vanished is an error, and O_NOFOLLOW refuses a symbolic link in its place. On failure the
// download stays in downloads_.
bool CloudTransferManager::prv_restart(const std::shared_ptr<Download>& download) try {
  const int anew = download->goesOn ? 0 : O_TRUNC;
  auto target =
      std::make_shared<yul::os::File>(download->file.path(), O_WRONLY | O_NOFOLLOW | anew);
  ::lseek(target->descriptor(), 0, SEEK_END);
  prv_download(download, std::move(target));
  return true;
} catch (const yul::os::system_error& error) {
  YUL_LOG(2) << *this
             << ": Can't re-open download target file=" << quotedPath(download->file.path()) << ": "
             << error.what();
  return false;
}

bool CloudTransferManager::prv_downloadProgress(Download& download) {
  // The size of the file counts what earlier requests have brought, too, which the numbers of this
  // request alone would not.
  const auto count = sizeOf(download.file.path()).value_or(0);
  YUL_LOG(7) << *this << ": Downloaded " << count << " bytes for " << download;
  if (prv_endIfTooLarge(download, count)) return false;
  if (download.shouldReport(count)) {
    owner_.records->applyUpdate(download.wanted.identity, {.bytesTransferred = count});
  }
  return true;
}

void CloudTransferManager::prv_downloadCompleted(const std::shared_ptr<Download>& shared,
                                                 const Response& response) {
  auto& download = *shared;
  const auto size = sizeOf(download.file.path());
  const bool isPart = response.status == 206;
  if (response.isLater()) return prv_downloadStopped(shared, response);
  // Asked for a part, the store must complete the file to the announced size. From 5000 on with
  // 20000 announced, a 206 that leaves 20000 bytes passes; one that leaves 18000, or an error
  // status, means asking for the whole. A 200 passes here and is judged by its size below.
  if (download.start && (isPart ? size != download.size : response.status != 200)) {
    YUL_LOG(4) << *this << ": No rest to be had for " << download << ": " << response
               << "; asking for the whole";
    // goesOn must be false before the restart, so that the file is emptied. With mayAskForParts
    // off, later breaks begin anew as well.
    download.mayAskForParts = download.goesOn = download.inProgress = false;
    prv_restart(shared);
    return;
  }
  if (response.status != 200 && !isPart) {
    prv_abort(download, AbortReason::CloudServerError);
    return retry();
  }

  const auto& wanted = download.wanted;
  // Checked again at the end, since the last bytes may have come after the last progress call.
  if (prv_endIfTooLarge(download, size.value_or(0))) return;
  // It may have changed since it was announced; or this is a page in its place, or a part.
  if (download.size && size != download.size &&
      (isPage(download.file.path()) ||
       response.headers.get("Content-Length") != printed(size.value_or(0)))) {
    // This stays false in prv_downloadStopped(), which decides anew only for status 0, so the next
    // try starts from an empty file.
    download.goesOn = false;
    return prv_downloadStopped(shared, response);
  }
  if (wanted.destination &&
      !IncomingFile::moveStagingFile(download.file.path(), *wanted.destination)) {
    prv_abort(download, AbortReason::CloudServerError);
  } else {
    // From here on the file is to stay, so the download must not remove it when it is destroyed.
    download.file.release();
    downloads_.erase(wanted.identity.recordId);  // the completion still holds it
    owner_.records->applyUpdate(
        wanted.identity, {.state = RecordState::Done, .totalSize = size, .bytesTransferred = size});
  }
  // The finished download has left downloads_, so another one or a waiting picture may take its
  // place.
  retry();
}

void CloudTransferManager::prv_downloadStopped(const std::shared_ptr<Download>& shared,
                                               const Response& response) {
  auto& download = *shared;
  YUL_LOG(3) << *this << ": Download for " << download << " stopped with " << response
             << "; will try again later";
  // An answer that was cut short: is it the store's, and did that send what was asked for?
  if (const auto& headers = response.headers; response.status == 0 && !headers.empty()) {
    // An answer to a request for a part that has no Content-Range shows that the store doesn't
    // serve parts.
    if (download.start && headers.get("Content-Range").empty()) download.mayAskForParts = false;
    // A first answer must state the announced size to count as the file. With 20000 announced and
    // 7000 received, a Content-Length of 20000 lets the next request start at 7000; one of 1500
    // makes it begin anew.
    download.goesOn = download.mayAskForParts &&
                      (download.start || headers.get("Content-Length") == printed(download.size));
  }
  // Needs the new value of goesOn, as only a download that begins anew gets a longer pause.
  download.stop(!download.goesOn);
  prv_retryLater();
  // Some networks cut whatever is longer than a few pages.
  const auto size = sizeOf(download.file.path()).value_or(0);
  // Goes on at once if this request brought at least 16384 bytes: begun at 20000, the file must
  // have reached 36384. With less it waits for retry(), so a bad line isn't asked again and again
  // without a pause.
  if (download.goesOn && size >= download.start + worthTheNext) prv_restart(shared);
}

// A size equal to the limit passes, and without a limit nothing is too large. After true the
// download is aborted and out of downloads_, so the caller has to stop.
bool CloudTransferManager::prv_endIfTooLarge(Download& download, std::uint64_t size) {
  const auto& maxSize = download.wanted.maxSize;
  if (!maxSize || size <= *maxSize) return false;
  YUL_LOG(4) << *this << ": " << download << " exceeds configured max=" << *maxSize << "; failing";
  prv_abort(download, AbortReason::TooLarge);
  return true;
}

void CloudTransferManager::prv_abort(Download& download, AbortReason::type reason) {
  // Copied, because erase() may destroy the download that the reference points to. Callers may use
  // it afterwards only if they hold a shared pointer of their own.
  const auto identity = download.wanted.identity;
  downloads_.erase(identity.recordId);
  owner_.records->abort(identity, reason);
}

}  // namespace kmx::core
