/*
 * Answers the user's decisions on cloud transfers, brings stopped ones back to life, and ends them
 * one by one or by filter. Running transfers live in uploads_ and downloads_, while an offer that
 * waits for an answer exists only as a database record, so cancel() and stopAll() look in the maps
 * first and then in the database. Each transfer has a timer for its whole life and counts its
 * breaks, which decide when it is due again. One shared timer calls retry() at growing intervals
 * while transfers remain in the maps.
 */
#include "transfer/cloud/cloud_transfer_manager.h"

#include "runtime/guarded.h"
#include "runtime/http/request_options.h"
#include "runtime/io/async_loop.h"
#include "transfer/cloud/transfers.h"
#include "transfer/common.h"
#include "transfer/files/incoming_file.h"

namespace kmx::core {

using namespace detail;

namespace {

// A pictureId of 0 stands for a plain file that belongs to no picture.
TransferIdentity identityOf(const FileTransfer& record, std::int64_t pictureId = 0) {
  return {.recordId = record.id,
          .pictureId = pictureId,
          .peer = record.remotePin,
          .conversationId = record.conversationId};
}

// Of a picture, the file that came last. Throws not_found.
FileTransfer recordOf(db::MasterDb& db, const RecordIdentifier& id) {
  if (!id.pictureRecordId) return {db, id.recordId};
  const PictureTransfer picture(db, id.pictureRecordId);
  return picture.large ? *picture.large : picture.small;
}

// Once accept() or acceptPicture() has set Progressing, the record is no open offer any more, so a
// second answer doesn't start it again.
bool isOpenOffer(const FileTransfer& record) {
  return record.isIncoming && record.cloudUrl && record.state == RecordState::Offered;
}

}  // namespace

// The timer's callback may hold a plain reference to this transfer, as the one in download() does,
// so it must not outlive it.
CloudTransferManager::Transfer::~Transfer() {
  if (cleanupTimer_) cleanupTimer_->cancel();
}

void CloudTransferManager::Transfer::startTimer(const CloudTransferManager& manager,
                                                std::function<void()> onTimeout) {
  cleanupTimer_ = manager.core_.loop.schedule(
      [&manager, onTimeout = std::move(onTimeout)] { yul::guarded(manager, onTimeout); },
      "Cloud transfer timeout", manager.owner_.options.cloud.uploadRetryPeriod);
}

// Compares whole percents since the last report, to spare the database. With size 1000 and 100
// last reported, 119 is a change of 1 and is passed over, while 120 makes 2 and is reported. With
// an unknown size, 0, there is no percentage, so each call reports.
bool CloudTransferManager::Transfer::shouldReport(std::uint64_t count) {
  if (size == 0) return true;
  const auto now = count * 100 / size, last = lastReported_ * 100 / size;
  const auto change = std::max(now, last) - std::min(now, last);  // a retry begins again
  YUL_LOG(7) << "kmx::core::CloudTransferManager::Transfer[size=" << size
             << ",inProgress=" << inProgress << "]: " << change << "% changed since last update";
  if (change < 2) return false;
  lastReported_ = count;
  return true;
}

// Sets the pause after a break. If no bytes have moved, only inProgress changes. When breaks_ is
// 0, a break that begins anew just makes it 1; the following ones wait 2, 4, 8, 16, 32 and then 64
// minutes each. A break that can go on from where it was puts breaks_ back to 1.
void CloudTransferManager::Transfer::stop(bool beginsAnew) {
  inProgress = false;
  if (!std::exchange(hasMoved, false)) return;
  if (beginsAnew && breaks_) {
    dueTime_ = yul::io::Clock::now() + std::chrono::minutes(1 << std::min(breaks_, 6));
  }
  breaks_ = beginsAnew ? breaks_ + 1 : 1;
}

yul::http::RequestOptions CloudTransferManager::prv_requestOptions() const {
  yul::http::RequestOptions options;
  options.timeout = owner_.options.cloud.responseTimeout.count();
  options.verifyTls = owner_.options.cloud.verifyCertificate;
  return options;
}

CloudTransferManager::~CloudTransferManager() {
  // The callback uses this manager, so it must not run after it is gone.
  if (retryTimer_) retryTimer_->cancel();
}

// On a good line nobody else may call retry() for hours.
void CloudTransferManager::prv_retryLater(std::chrono::minutes pause) {
  // One timer at a time: a call while one is pending changes nothing, not even its pause.
  if (retryTimer_) return;
  retryTimer_ = core_.loop.schedule(
      [this, pause] {
        // Reset first, or the check above would stop the next timer from being set. The pauses
        // grow from 2 to 4, 8 and 16 minutes and stay there.
        retryTimer_.reset();
        yul::guarded(*this, [this] { retry(); });
        if (uploads_.empty() && downloads_.empty()) return;
        prv_retryLater(std::min(2 * pause, std::chrono::minutes(16)));
      },
      "Cloud transfer retry", pause);
}

void CloudTransferManager::retry() {
  YUL_LOG(6) << *this << ": There are " << uploads_.size() << " upload(s) and " << downloads_.size()
             << " download(s)";
  for (const auto& [path, upload] : uploads_) {
    if (!upload->isDue()) continue;
    YUL_LOG(6) << *this << ": Retrying upload of " << quotedPath(path);
    prv_upload(upload);
    // Leaves the loop right after the call, so only the first upload that is due gets its turn.
    break;
  }
  // Goes around in a circle, starting after the record tried last. With records 3, 7 and 9 and
  // lastRetried_ at 7, the order is 9, 3, 7. The counter ends it after one round, and with an
  // empty map nothing is dereferenced.
  auto next = downloads_.upper_bound(lastRetried_);
  for (auto left = downloads_.size(); left > 0; --left, ++next) {
    if (next == downloads_.end()) next = downloads_.begin();
    lastRetried_ = next->first;
    // A file that can't be reopened doesn't use up the turn; the next download gets it.
    if (next->second->isDue() && prv_restart(next->second)) break;
  }
  while (!waitingPictures_.empty() && !owner_.tooManyTransfers()) {
    const auto pictureId = waitingPictures_.front();
    // Taken out before the call, because fetchPicture() puts it back at the end if there is no
    // room. A picture that was accepted in the meantime is no open offer and just drops out.
    waitingPictures_.pop_front();
    acceptPicture(pictureId);
  }
}

// True means that the record was a cloud transfer, even if it was then aborted for its path or for
// want of a staging file.
bool CloudTransferManager::accept(std::int64_t recordId, const std::string& path) try {
  if (downloads_.contains(recordId)) {
    YUL_LOG(5) << *this << ": Ignoring duplicate request to download already in-progress recordId="
               << recordId;
    return true;
  }
  const FileTransfer record(core_.db, recordId);
  if (!isOpenOffer(record)) {
    YUL_LOG(6) << *this << ": FileTransfer found for recordId=" << recordId
               << " but it does not appear to be a cloud transfer; ignoring";
    return false;
  }
  const auto identity = identityOf(record);
  Destination destination{path, owner_.options.receive.permissions};
  // Checked before the staging file is created, so a refused path leaves nothing on the disk.
  if (!owner_.options.receive.directories.isAllowed(path, destination.rules)) {
    YUL_LOG(3) << *this << ": Refusing to accept " << record
               << " to non-whitelisted path=" << quotedPath(path);
    owner_.records->abort(identity, AbortReason::AccessDenied);
  } else if (auto target = IncomingFile::createTempFile(path, destination.permissions, 0)) {
    // The record changes before the request starts, so that this can't overwrite what the download
    // reports. An unknown size becomes 0, which turns off the size check at the end.
    owner_.records->applyUpdate(identity, {.state = RecordState::Progressing, .path = path});
    download({.identity = identity,
              .url = *record.cloudUrl,
              .size = record.totalSize.value_or(0),
              .destination = destination},
             std::move(target));
  } else {
    YUL_LOG(3) << *this << ": Unable to create staging file";
    owner_.records->abort(identity, AbortReason::WriteError);
  }
  return true;
} catch (const data::not_found&) {
  YUL_LOG(6) << *this << ": No cloud transfer found for recordId=" << recordId;
  return false;
} catch (const db_error& error) {
  YUL_LOG(2) << *this << ": Can't look up transfer to be accepted: " << error.what();
  return false;
}

bool CloudTransferManager::acceptPicture(std::int64_t pictureId) try {
  const auto record = recordOf(core_.db, {.pictureRecordId = pictureId});
  if (!isOpenOffer(record)) return false;
  const auto identity = identityOf(record, pictureId);
  // Set before fetchPicture(), which sets Offered again if the picture has to wait for room.
  owner_.records->applyUpdate(identity, {.state = RecordState::Progressing});
  fetchPicture(identity, record);
  return true;
} catch (const db_error& error) {
  YUL_LOG(4) << *this << ": Can't look up picture to be accepted: " << error.what();
  return false;
}

bool CloudTransferManager::cancel(const RecordIdentifier& id) try {
  for (const auto& [path, upload] : uploads_) {
    auto& recipients = upload->recipients;
    const auto found = std::ranges::find_if(
        recipients, [&](const Recipient& recipient) { return id.matches(recipient.identity); });
    if (found == recipients.end()) continue;
    YUL_LOG(5) << *this << ": Canceling kmx::core::CloudTransferManager::Upload::Request[recordId="
               << found->identity.recordId << ", pictureRecordId=" << found->identity.pictureId
               << ']';
    // Comes before erase(), which makes found invalid. The other recipients keep the upload, and
    // it ends with the last of them.
    owner_.records->abort(found->identity, AbortReason::LocalCancel);
    recipients.erase(found);
    if (recipients.empty()) prv_remove(*upload);
    return true;
  }
  for (const auto& [recordId, download] : downloads_) {
    if (!id.matches(download->wanted.identity)) continue;
    YUL_LOG(5) << *this << ": Canceling " << *download;
    // This erases from the map that the loop runs over, so the return must follow at once.
    prv_abort(*download, AbortReason::LocalCancel);
    return true;
  }
  const auto record = recordOf(core_.db, id);
  if (!isOpenOffer(record)) return false;
  owner_.records->abort(identityOf(record, id.pictureRecordId), AbortReason::LocalCancel);
  return true;
} catch (const data::not_found&) {
  YUL_LOG(6) << *this << ": No cloud transfer found for " << id;
  return false;
} catch (const db_error& error) {
  YUL_LOG(3) << *this << ": Can't look up transfer to be canceled: " << error.what();
  return false;
}

void CloudTransferManager::stopAll(const TransferFilter& filter,
                                   std::vector<TransferIdentity>& stopped) {
  const auto stop = [&](const TransferIdentity& transfer) {
    if (!filter.matches(transfer)) return false;
    stopped.push_back(transfer);
    return true;
  };
  // The test also does the work: stop() notes each match while it is being erased. An upload goes
  // only when it has no recipient left.
  std::erase_if(uploads_, [&](const auto& entry) {
    auto& recipients = entry.second->recipients;
    std::erase_if(recipients, [&](const Recipient& one) { return stop(one.identity); });
    return recipients.empty();
  });
  std::erase_if(downloads_, [&](const auto& entry) { return stop(entry.second->wanted.identity); });

  if (const auto& id = filter.transfer) {
    try {
      // A download from accept() or acceptPicture() still has a Progressing record, as nothing
      // here changes records, so it isn't noted a second time.
      const auto record = recordOf(core_.db, *id);
      if (isOpenOffer(record)) stop(identityOf(record, id->pictureRecordId));
    } catch (const db_error& error) {
      YUL_LOG(6) << *this << ": No offer to stop for " << *id << ": " << error.what();
    }
    return;
  }
  std::vector<FileTransfer> offers;
  FileTransfer::loadCloudOffers(core_.db, filter.conversationId, offers);
  for (const auto& offer : offers) {
    stop(identityOf(offer, PictureTransfer::idWithFile(core_.db, offer.id)));
  }
}

std::size_t CloudTransferManager::count() const {
  return uploads_.size() + std::ranges::count_if(downloads_, [](const auto& entry) {
           return entry.second->inProgress;
         });
}

std::ostream& operator<<(std::ostream& out, const CloudTransferManager&) {
  return out << "kmx::core::CloudTransferManager";
}

}  // namespace kmx::core
