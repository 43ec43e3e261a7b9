#pragma once

#include <deque>
#include <map>
#include <vector>

#include "store/messages/transfers/file_transfer.h"
#include "transfer/file_transfer_manager.h"
#include "transfer/files/transferrable_file.h"

namespace yul::http {
struct RequestOptions;
struct Response;
}  // namespace yul::http

namespace kmx::core {

// Files that go through a store in the cloud: the sender uploads one once, and offers each
// recipient its URL. A request that gets no answer waits for retry(). A download then asks for the
// rest only, if the store can do that. When its time is up, an upload has failed, and a download is
// an offer again.
class CloudTransferManager : public yul::Concern<FileTransferManager> {
 public:
  // One who gets an offer when the upload is done.
  struct Recipient {
    TransferIdentity identity;
    std::uint32_t messageId;       // on the wire
    std::int64_t messageRecordId;  // whose state follows the offer
  };
  struct Wanted {
    TransferIdentity identity;
    std::string url;
    std::uint64_t size;  // as announced
    std::optional<std::uint64_t> maxSize = {};
    std::optional<detail::Destination> destination = {};  // else it stays where it is written
  };

  using Concern::Concern;
  ~CloudTransferManager();

  void upload(std::unique_ptr<yul::os::File> source, std::uint64_t size, Recipient recipient);
  // Into an empty file, which is removed unless all goes well.
  void download(Wanted wanted, std::unique_ptr<yul::os::File> target);
  // To the path that its record has. No user has chosen that, so there are limits.
  void fetchPicture(const TransferIdentity& identity, const data::FileTransfer& record);
  // One upload and one download that the network had stopped, and pictures for which there is room.
  // Comes by itself, too, ever more seldom while they wait.
  void retry();

  // The user's answers; false for what is no cloud transfer.
  bool accept(std::int64_t recordId, const std::string& path);
  bool acceptPicture(std::int64_t pictureId);
  bool cancel(const RecordIdentifier& id);

  // Offers that wait for the user too. Leaves the records of what it appends to the caller.
  void stopAll(const TransferFilter& filter, std::vector<TransferIdentity>& stopped);
  // Of all uploads, which hold their source open, and of the downloads that are under way.
  std::size_t count() const;

 private:
  struct Transfer;
  struct Upload;
  struct Download;

  // cloud_transfer_manager.cpp
  yul::http::RequestOptions prv_requestOptions() const;
  void prv_retryLater(std::chrono::minutes pause = std::chrono::minutes(2));

  // uploads.cpp
  void prv_upload(const std::shared_ptr<Upload>& upload);
  void prv_uploadProgress(Upload& upload, std::uint64_t count);
  void prv_uploadCompleted(Upload& upload, const yul::http::Response& response);
  void prv_reportUploadResult(const Upload& upload, const std::optional<std::string>& url);
  bool prv_sendCloudOffer(const Upload& upload, const Recipient& recipient, const std::string& url);
  void prv_remove(const Upload& upload);

  // downloads.cpp
  void prv_download(const std::shared_ptr<Download>& download,
                    std::shared_ptr<yul::os::File> target);
  bool prv_restart(const std::shared_ptr<Download>& download);
  bool prv_downloadProgress(Download& download);
  void prv_downloadCompleted(const std::shared_ptr<Download>& download,
                             const yul::http::Response& response);
  void prv_downloadStopped(const std::shared_ptr<Download>& download,
                           const yul::http::Response& response);
  bool prv_endIfTooLarge(Download& download, std::uint64_t size);
  void prv_abort(Download& download, data::FileTransfer::AbortReason::type reason);

  // Requests and timers know their transfer weakly: one that is taken out of here hears no more.
  std::multimap<std::string, std::shared_ptr<Upload>> uploads_;  // by path
  std::map<std::int64_t, std::shared_ptr<Download>> downloads_;  // by record
  std::int64_t lastRetried_ = 0;  // of them; one that never comes doesn't hold up the others
  std::deque<std::int64_t> waitingPictures_;  // for a place, unless the user accepts them first
  std::shared_ptr<yul::io::TimerTask> retryTimer_;
};

std::ostream& operator<<(std::ostream& out, const CloudTransferManager&);

}  // namespace kmx::core
