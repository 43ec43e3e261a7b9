#include "transfer/file_transfer_manager.h"

#include "ports/device/init_error.h"
#include "store/files.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "transfer/common.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/large_pictures.h"
#include "transfer/exchange/transfer_exchange.h"
#include "transfer/incoming/incoming_transfers.h"
#include "transfer/outgoing/outgoing_transfers.h"

namespace kmx::core {

namespace fs = std::filesystem;
using namespace detail;

namespace {

FileTransferManager::Options checked(FileTransferManager::Options options) {
  if (!options.staging.directory.starts_with('/')) {
    throw fs::filesystem_error("Not absolute path", options.staging.directory,
                               std::make_error_code(std::errc::invalid_argument));
  }
  if (options.transmit.directories.directories().empty()) {
    throw init_error("Transmit directory whitelist can't be empty");
  }
  if (options.receive.directories.directories().empty()) {
    throw init_error("Receive directory whitelist can't be empty");
  }
  options.transmit.maxSize = std::min(options.transmit.maxSize, protocolMaxSize);
  options.receive.maxSize = std::min(options.receive.maxSize, protocolMaxSize);
  return options;
}

void removeOrphans(db::MasterDb& db, const fs::path& directory) {
  data::files::removeUnreferenced(db, "FileTransfers", "FileTransferId", directory);
}

// Matches the paths of a folder's files, and takes the record ids that they, or their folders, are
// named by, with all that follows.
std::regex recordsIn(const std::string& directory) {
  const std::regex special(R"([^\w/])");
  const auto stem = directory.substr(0, directory.find_last_not_of('/') + 1);
  return std::regex(std::regex_replace(stem, special, R"(\$&)") + "/+([1-9][0-9]*(?:/.*)?)");
}

}  // namespace

FileTransferManager::FileTransferManager(Neighbours neighbours, Options given)
    : core_(std::move(neighbours)),
      options(checked(std::move(given))),
      autoReceiveWhitelist({options.autoReceive.directory}),
      records(std::make_unique<TransferRecords>(*this, core_)),
      blobs(std::make_unique<BlobSender>(*this, core_)),
      outgoing(std::make_unique<OutgoingTransfers>(*this, core_)),
      incoming(std::make_unique<IncomingTransfers>(*this, core_)),
      exchange(std::make_unique<TransferExchange>(*this, core_)),
      largePictures(std::make_unique<LargePictures>(*this, core_)),
      cloud(std::make_unique<CloudTransferManager>(*this, core_)) {
  data::files::recreateDirectory(options.staging.directory, options.staging.permissions);
  YUL_LOG(5) << *this << ": Marking any previously unfinished transfers as having failed";
  FileTransfer::abortUnfinished(core_.db, AbortReason::GeneralFailure);
  FileTransfer::removeData(core_.db, std::nullopt);
  prv_verifyAutoReceiveDirectory();
  if (!options.cleanUpDirectory.empty()) removeOrphans(core_.db, options.cleanUpDirectory);
}

FileTransferManager::~FileTransferManager() {
  YUL_LOG(5) << *this << ": Cancelling all transfers on destruction";
  exchange->forgetAll();
  const fs::path staging = options.staging.directory;
  YUL_LOG(5) << *this << ": Removing stagingDirectory=" << staging;
  std::error_code error;
  fs::remove_all(staging, error);
  if (error) {
    YUL_LOG(2) << *this << ": Can't remove stagingDirectory=" << staging << ": " << error.message();
  }
}

void FileTransferManager::prv_verifyAutoReceiveDirectory() const {
  const fs::path directory = autoReceiveWhitelist.directories().front();
  YUL_LOG(6) << *this << ": Verifying auto receive directory=" << directory << " is setup";
  try {
    if (!options.autoReceive.previousDirectory.empty()) prv_movePreviousDirectory();
  } catch (const fs::filesystem_error& error) {
    YUL_LOG(3) << *this
               << ": Unable to determine if any existing file transfers auto receive directory "
                  "needs to be moved to="
               << directory << ": " << error.what();
  }
  data::files::createDirectory(directory, options.autoReceive.directoryPermissions);
  YUL_LOG(5) << *this << ": Removing any orphaned completed pictures or auto-accepted files";
  removeOrphans(core_.db, directory);
}

void FileTransferManager::prv_movePreviousDirectory() const {
  const fs::path from = options.autoReceive.previousDirectory;
  const fs::path to = autoReceiveWhitelist.directories().front();
  YUL_LOG(6) << *this << ": Checking to see if old auto receive directory=" << from
             << " needs moved";
  // An empty one is what a move that failed has left.
  if ((fs::exists(to) && !fs::is_empty(to)) || !fs::is_directory(from)) return;
  YUL_LOG(5) << *this << ": Moving existing auto receive directory from=" << from << " to=" << to;
  try {
    data::files::moveDirectory(from, to);
  } catch (const fs::filesystem_error& error) {  // the records still lead to the files
    YUL_LOG(3) << *this
               << ": Failed to move existing file transfers auto receive directory from=" << from
               << ", to=" << to << ": " << error.what();
    return;
  }
  FileTransfer::rewritePaths(core_.db, to, recordsIn(from));
}

bool FileTransferManager::isFull(std::size_t count) const {
  if (count < options.maxConcurrentTransfers) return false;
  YUL_LOG(5) << *this << ": Too many concurrent file transfers in progress (" << count
             << "); failing request";
  return true;
}

bool FileTransferManager::tooManyTransfers() const {
  return isFull(exchange->countMoving() + cloud->count());
}

std::string FileTransferManager::finalPath(std::int64_t recordId) const {
  return fs::path(autoReceiveWhitelist.directories().front()) / std::to_string(recordId);
}

std::ostream& operator<<(std::ostream& out, const FileTransferManager&) {
  return out << "kmx::core::FileTransferManager";
}

}  // namespace kmx::core
