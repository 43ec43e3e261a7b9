#include "transfer/exchange/transfer_exchange.h"

#include <set>

#include "runtime/guarded.h"
#include "transfer/common.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/large_pictures.h"

namespace kmx::core {

using namespace detail;
using Mode = IncomingFile::Mode;

namespace {

constexpr std::size_t maxEarlyChunks = 10;

template <class File>
File* find(const std::map<TransferKey, std::unique_ptr<File>>& files, const TransferKey& key) {
  const auto found = files.find(key);
  return found == files.end() ? nullptr : found->second.get();
}

template <class File>
File* find(const std::map<TransferKey, std::unique_ptr<File>>& files, const RecordIdentifier& id) {
  for (const auto& [key, file] : files) {
    if (RecordIdentifier::of(*file) == id) return file.get();
  }
  return nullptr;
}

template <class Fits>
std::size_t countFiles(const std::map<TransferKey, std::unique_ptr<OutgoingFile>>& outgoing,
                       Fits fits) {
  std::set<const void*> files;
  for (const auto& [key, file] : outgoing) {
    if (fits(*file)) files.insert(file->content());
  }
  return files.size();
}

AbortReason::type reasonFor(ErrorCode::type code) {
  switch (code) {
    case ErrorCode::Expired:
      return AbortReason::Expired;
    case ErrorCode::Interrupted:
      return AbortReason::RemoteInterrupted;
    case ErrorCode::FileTransferDisabled:
      return AbortReason::RemoteUnsupported;
    case ErrorCode::FailedWritingToFile:
      return AbortReason::WriteError;
    case ErrorCode::FileNotFound:
      return AbortReason::FileNotFound;
  }
  return AbortReason::GeneralFailure;
}

// The sender of a datagram is done with it, and hears nothing more.
bool hasListener(const IncomingFile& file) { return file.receiveMode != Mode::Datagram; }

}  // namespace

TransferExchange::TransferExchange(FileTransferManager& owner,
                                   const FileTransferManager::Neighbours& core)
    : Concern(owner, core),
      earlyChunks_(
          core.loop,
          [this](const Received& chunk) {
            const hvx::YulImSender::Answering answering(core_.sender, chunk.from.text());
            owner_.blobs->respondUnknownTransfer(chunk);
          },
          maxEarlyChunks, owner.options.earlyChunkTimeout) {}

// The files.

IncomingFile* TransferExchange::incoming(const Key& key) const { return find(incoming_, key); }
OutgoingFile* TransferExchange::outgoing(const Key& key) const { return find(outgoing_, key); }

IncomingFile* TransferExchange::incoming(const RecordIdentifier& id) const {
  return find(incoming_, id);
}

OutgoingFile* TransferExchange::outgoing(const RecordIdentifier& id) const {
  return find(outgoing_, id);
}

std::size_t TransferExchange::countMoving() const {
  return countFiles(outgoing_, [](const OutgoingFile& file) { return file.isSending(); }) +
         std::ranges::count_if(incoming_, [](const auto& entry) {
           return entry.second->isMoving() && entry.second->receiveMode != Mode::Unasked;
         });
}

std::size_t TransferExchange::countOffersReceived() const {
  return std::ranges::count_if(incoming_, [](const auto& entry) {
    const auto& file = *entry.second;
    return file.state() == IncomingFile::State::Offered && file.receiveMode != Mode::LargePicture;
  });
}

std::size_t TransferExchange::countOffersSent() const {
  return countFiles(outgoing_, [](const OutgoingFile& file) {
    return file.state() == OutgoingFile::State::Offered && !file.isLarge;
  });
}

std::size_t TransferExchange::countUnaskedFrom(const yul::pin::Pin& peer) const {
  return std::ranges::count_if(incoming_, [&](const auto& entry) {
    return entry.first.peer == peer && entry.second->receiveMode == Mode::Unasked;
  });
}

OutgoingFile::Staging TransferExchange::staging() const {
  const auto& options = owner_.options;
  return {core_.images, options.staging.directory, options.transmit.permissions,
          options.transmit.maxSize, options.simulateLowMemory};
}

template <class File>
void TransferExchange::prv_startTimeout(File& file, std::chrono::milliseconds delay) {
  file.startStateTimeout(core_.loop, delay, [this, &file] {
    YUL_LOG(4) << file << ": Timed out";
    yul::guarded(owner_, [&] {
      if constexpr (std::is_same_v<File, OutgoingFile>) {
        if (FileTransfer::isOnItsWay(core_.db, file.recordId)) return finish(file);
      }
      abort(file, AbortReason::Timeout, ErrorCode::Expired);
    });
  });
}

IncomingFile* TransferExchange::registerIncoming(std::unique_ptr<IncomingFile> file) {
  if (auto* previous = incoming(file->key())) {
    YUL_LOG(3) << *file
               << ": Received (or generated) duplicate request to start already in-progress "
                  "transfer; declining (or failing) new request and aborting previous file "
                  "transfer";
    abort(*previous, AbortReason::Expired);
    abort(*file, AbortReason::Expired);
    return nullptr;
  }
  prv_startTimeout(*file, owner_.options.offeredTimeout);
  auto& entry = incoming_[file->key()];
  return (entry = std::move(file)).get();
}

OutgoingFile* TransferExchange::registerOutgoing(std::unique_ptr<OutgoingFile> file) {
  if (const auto* existing = outgoing(file->key())) {
    YUL_LOG(2) << owner_ << ": Can't initiate outgoing transfer because fileId=" << file->fileId
               << "collided with existing " << *existing << "; failing request";
    owner_.records->abort(*file, AbortReason::GeneralFailure);
    return nullptr;
  }
  prv_startTimeout(*file, owner_.options.offeredTimeout);
  auto& entry = outgoing_[file->key()];
  return (entry = std::move(file)).get();
}

void TransferExchange::prv_remove(const IncomingFile& file) {
  if (file.receiveMode == Mode::Datagram) FileTransfer::removeData(core_.db, file.recordId);
  incoming_.erase(file.key());
}

void TransferExchange::prv_remove(const OutgoingFile& file) { outgoing_.erase(file.key()); }

void TransferExchange::forgetAll() {
  incoming_.clear();
  outgoing_.clear();
}

// Acceptance.

void TransferExchange::acceptTo(IncomingFile& file, const std::string& path) {
  if (file.receiveMode == Mode::Datagram) return prv_acceptDatagram(file, path);
  const auto& receive = owner_.options.receive;
  prv_acceptIncoming(file, {path, receive.permissions}, receive.directories, true, {});
}

void TransferExchange::acceptToFinalPath(IncomingFile& file, bool tellSender,
                                         std::optional<std::uint64_t> finalSize) {
  prv_acceptIncoming(file,
                     {owner_.finalPath(file.recordId), owner_.options.autoReceive.filePermissions},
                     owner_.autoReceiveWhitelist, tellSender, finalSize);
}

void TransferExchange::prv_acceptIncoming(IncomingFile& file, Destination destination,
                                          const DirectoryWhitelist& whitelist, bool tellSender,
                                          std::optional<std::uint64_t> finalSize) {
  if (file.state() != IncomingFile::State::Offered) {
    YUL_LOG(5) << owner_ << ": Ignoring late request to accept " << file;
    return;
  }
  if (!file.pictureId) YUL_LOG(5) << file << ": Accepted " << file;
  const auto fail = [&](Reason reason) {
    if (finalSize) FileTransfer::update(core_.db, {.id = file.recordId, .totalSize = finalSize});
    abort(file, reason, ErrorCode::FailedWritingToFile);
  };
  if (!whitelist.isAllowed(destination.path, destination.rules)) {
    YUL_LOG(3) << owner_ << ": Refusing to accept " << file << " to non-whitelisted path";
    return fail(AbortReason::AccessDenied);
  }
  if (!file.accept(owner_.options.staging.directory, destination, finalSize)) {
    return fail(AbortReason::WriteError);
  }
  if (tellSender && !owner_.blobs->respond(file, Blob::Type::RequestAccepted)) {
    return fail(AbortReason::GeneralFailure);
  }
  owner_.records->applyUpdate(
      file, {.state = RecordState::Progressing, .path = destination.path, .totalSize = finalSize});
  prv_startTimeout(file, owner_.options.progressingTimeout);
  file.noteMove();
  prv_writeEarlyChunks(file.key());
}

void TransferExchange::prv_acceptDatagram(IncomingFile& file, const std::string& path) {
  YUL_LOG(5) << file << ": Accepted by receiver as " << quotedPath(path) << " (datagram)";
  std::string bytes;
  if (!FileTransfer::loadData(core_.db, file.recordId, bytes)) {
    YUL_LOG(2) << owner_ << ": Can't load file transfer datagram for " << file;
    return abort(file, AbortReason::GeneralFailure);
  }
  Destination destination{path, owner_.options.receive.permissions};
  if (!owner_.options.receive.directories.isAllowed(path, destination.rules)) {
    YUL_LOG(3) << owner_ << ": Refusing to accept datagram " << file << " to non-whitelisted path";
    return abort(file, AbortReason::AccessDenied);
  }
  if (!IncomingFile::writeEntireFile(destination, bytes)) {
    return abort(file, AbortReason::WriteError);
  }
  owner_.records->applyUpdate(file, {.state = RecordState::Done,
                                     .path = path,
                                     .totalSize = bytes.size(),
                                     .bytesTransferred = bytes.size()});
  prv_remove(file);
}

void TransferExchange::acceptOutgoing(OutgoingFile& file) {
  if (!file.accept()) {
    YUL_LOG(5) << owner_ << ": Ignorning illegal acceptance of " << file << " in wrong state";
    return;
  }
  FileTransfer::Changes changes{.state = RecordState::Progressing};
  if (file.isLarge) {
    owner_.blobs->respondWithIndicator(file, Blob::Type::RequestAccepted, Indicator::LargeAccepted,
                                       file.size());
    changes.totalSize = file.size();
  }
  owner_.records->applyUpdate(file, changes);
  prv_startTimeout(file, owner_.options.progressingTimeout);
  file.noteMove();
  prv_sendChunks(file, prv_window());
}

// The peer's answers.

void TransferExchange::receiveRequestAccepted(const Received& received) {
  if (auto* file = outgoing(received.key())) {
    if (!file->isLarge) return acceptOutgoing(*file);
    YUL_LOG(5) << owner_ << ": Ignorning illegal acceptance of " << *file
               << " which is a reverse-direction large picture request";
  } else if (auto* asked = incoming(received.key());
             asked && asked->receiveMode == Mode::LargePicture) {
    owner_.largePictures->onAcceptedBySender(*asked, received.blob);
  } else {
    owner_.blobs->respondUnknownTransfer(received);
  }
}

void TransferExchange::receiveRequestDeclined(const Received& received) {
  if (auto* file = outgoing(received.key()); file && file->isLarge) {
    YUL_LOG(5) << owner_ << ": Ignorning illegal decline of " << *file
               << " which is a reverse-direction large picture request";
  } else if (file) {
    YUL_LOG(5) << *file << ": Declined by receiver";
    abort(*file, AbortReason::Declined);
  } else if (auto* asked = incoming(received.key());
             asked && asked->receiveMode == Mode::LargePicture) {
    YUL_LOG(5) << *asked << ": Declined by sender with " << indicatorText(received.blob);
    abort(*asked, AbortReason::Declined);
  } else {
    owner_.blobs->respondUnknownTransfer(received);
  }
}

void TransferExchange::receiveDatagramReceived(const Received& received) {
  auto* file = outgoing(received.key());
  if (!file) return owner_.blobs->respondUnknownTransfer(received);
  if (!file->markReceived()) {
    YUL_LOG(5) << owner_ << ": Ignorning illegal completion notification for " << *file
               << " in wrong state";
    return;
  }
  finish(*file);
}

void TransferExchange::finish(OutgoingFile& file) {
  owner_.records->applyUpdate(file, {.state = RecordState::Done});
  prv_remove(file);
}

// It doesn't say for which direction it is meant.
void TransferExchange::receiveEnd(const Received& received) {
  const auto& blob = received.blob;
  const auto end = [&](auto& file, const char* who) {
    if (blob.type == Blob::Type::RequestCancelled) {
      YUL_LOG(5) << file << ": Cancelled by " << who;
      return abort(file, AbortReason::RemoteCancel);
    }
    const auto code = ErrorCode::type(blob.blobId);
    YUL_LOG(5) << file << ": Error=" << code
               << " reported by sender; treating as abortReason=" << reasonFor(code);
    abort(file, reasonFor(code));
  };
  auto* in = incoming(received.key());
  auto* out = outgoing(received.key());
  if (in && !hasListener(*in)) in = nullptr;
  if (!in && !out) {
    YUL_LOG(4) << owner_ << ": Received " << blob.type << " for unknown transfer from "
               << received.from << " fileId=" << received.key().fileId << "; ignoring";
  }
  if (in) end(*in, "sender");
  if (out) end(*out, "receiver");
}

// Early ends on this side.

void TransferExchange::abort(IncomingFile& file, Reason reason,
                             std::optional<ErrorCode::type> code) {
  if (code && hasListener(file)) owner_.blobs->sendError(file, *code);
  owner_.records->abort(file, reason);
  prv_remove(file);
}

void TransferExchange::abort(OutgoingFile& file, Reason reason,
                             std::optional<ErrorCode::type> code) {
  if (code) owner_.blobs->sendError(file, *code);
  owner_.records->abort(file, reason);
  prv_remove(file);
}

// Both answer what the record is to say when it is the user who cancels.
TransferExchange::Reason TransferExchange::prv_tellCancelled(const IncomingFile& file) {
  YUL_LOG(5) << file << ": Cancelled by receiver";
  const bool declines =
      file.state() == IncomingFile::State::Offered && file.receiveMode != Mode::LargePicture;
  if (hasListener(file)) {
    owner_.blobs->respond(file,
                          declines ? Blob::Type::RequestDeclined : Blob::Type::RequestCancelled);
  }
  return declines ? AbortReason::Declined : AbortReason::LocalCancel;
}

TransferExchange::Reason TransferExchange::prv_tellCancelled(const OutgoingFile& file) {
  YUL_LOG(5) << file << ": Cancelled by sender";
  if (file.isLarge && file.state() == OutgoingFile::State::Offered) {
    owner_.blobs->respondWithIndicator(file, Blob::Type::RequestDeclined, Indicator::LargeDeclined);
    return AbortReason::Declined;
  }
  owner_.blobs->respond(file, Blob::Type::RequestCancelled);
  return AbortReason::LocalCancel;
}

bool TransferExchange::cancel(const RecordIdentifier& id) {
  const auto cancelled = [this](auto* file) {
    if (file) abort(*file, prv_tellCancelled(*file));
    return file != nullptr;
  };
  return cancelled(incoming(id)) || cancelled(outgoing(id));
}

void TransferExchange::stopAll(const TransferFilter& filter,
                               std::vector<TransferIdentity>& stopped) {
  const auto stopIn = [&](auto& files) {
    for (auto next = files.begin(); next != files.end();) {
      const auto& file = *next++->second;
      if (!filter.matches(file)) continue;
      prv_tellCancelled(file);
      stopped.push_back(file);
      prv_remove(file);
    }
  };
  stopIn(incoming_);
  stopIn(outgoing_);
}

}  // namespace kmx::core
