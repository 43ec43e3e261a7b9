// The content of an accepted transfer, out and in. The relay's reports set the pace.

#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/texts/receipts.h"
#include "ports/ui/transaction.h"
#include "transfer/common.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/transfer_exchange.h"

namespace kmx::core {

using namespace detail;
using yul::hvx::DeliveryInfo;

namespace {

constexpr std::size_t maxChunksInFlight = 5;  // a text that the user writes waits behind them

void logProgress(const TransferrableFile& file, const char* verb, std::uint64_t done,
                 std::uint64_t total) {
  YUL_LOG(6) << file << ": " << verb << ' ' << done << " / " << total
             << " bytes: " << (total ? 100.0 * double(done) / double(total) : 100.0) << '%';
}

}  // namespace

// For each transfer.
std::size_t TransferExchange::prv_window() const {
  const std::size_t sending =
      std::ranges::count_if(outgoing_, [](const auto& entry) { return entry.second->isSending(); });
  return std::max<std::size_t>(maxChunksInFlight / std::max<std::size_t>(sending, 1), 1);
}

void TransferExchange::prv_sendChunks(OutgoingFile& file, std::size_t window) {
  bool hasSent = false;
  while (file.state() == OutgoingFile::State::Progressing && file.chunksInFlight() < window) {
    if (!prv_sendNextChunk(file)) {
      YUL_LOG(5) << owner_ << ": Can't send chunk; aborting " << file;
      return abort(file, AbortReason::ReadError, ErrorCode::Interrupted);
    }
    hasSent = true;
  }
  if (!hasSent) return;
  logProgress(file, "Sent", file.bytesSent(), file.size());
  owner_.records->applyUpdate(file, {.bytesTransferred = file.bytesSent()});
}

bool TransferExchange::prv_sendNextChunk(OutgoingFile& file) {
  const auto offset = file.bytesSent();
  auto chunk = file.readNextChunk();
  if (!chunk) {
    YUL_LOG(3) << owner_ << ": Can't read chunk from " << file;
    return false;
  }
  YUL_LOG(5) << file << ": Sending " << chunk->bytes.size() << " bytes [" << offset << ", "
             << file.bytesSent() << ") as sequence=" << chunk->sequence;
  const auto packetId = owner_.blobs->sendChunk(
      file, makeChunk(file, chunk->sequence, file.chunkCount(), std::move(chunk->bytes)));
  if (!packetId) {
    YUL_LOG(3) << owner_ << ": Can't send chunk sequence=" << chunk->sequence << " for " << file;
    return false;
  }
  file.addInFlight(packetId);
  return true;
}

bool TransferExchange::processDeliveryInfo(const DeliveryInfo& info) {
  using Status = DeliveryInfo::Status;
  bool isOfChunk = false;
  std::optional<std::uint32_t> refused;  // a picture of which a part didn't get through
  const auto window = prv_window();
  for (auto next = outgoing_.begin(); next != outgoing_.end();) {
    auto& file = *next++->second;
    const bool isOwn = file.deliveryReported(info.id, info.status != Status::Acked);
    isOfChunk |= isOwn;
    if (isOwn) file.noteMove();
    if (info.status == Status::Error &&
        info.id - file.offerPacketId < file.lastPacketId - file.offerPacketId) {
      refused = file.lastPacketId;
    }
    if (info.status == Status::Delivered) {
      prv_sendChunks(file, window);
    } else if (isOwn && info.status == Status::Error) {
      prv_onChunkLost(file, info);
    }
  }
  if (refused) {
    auto ofPicture = info;
    ofPicture.id = *refused;
    core_.conversations.receipts->applyDeliveryInfo(ofPicture);
  }
  return isOfChunk || refused;
}

void TransferExchange::prv_onChunkLost(OutgoingFile& file, const DeliveryInfo& info) {
  YUL_LOG(4) << file << ": Transfer aborted by HVX delivery failure: " << info
             << "; treating as abortReason=" << AbortReason::GeneralFailure;
  try {
    UiTransaction transaction(core_.db, core_.ui);
    if (info.error == DeliveryInfo::Error::Stale) {
      core_.conversations.receipts->markDestinationsStale(info, file.conversationId);
    }
    owner_.records->abort(file, AbortReason::GeneralFailure);
    transaction.commit();
  } catch (const db_error& error) {
    YUL_LOG(2) << file << ": Can't record the failure: " << error.what();
  }
  owner_.blobs->sendError(file, ErrorCode::Interrupted);
  prv_remove(file);
}

void TransferExchange::receiveChunk(const Received& received) {
  auto* file = incoming(received.key());
  const bool isEarly = !file || (file->receiveMode == IncomingFile::Mode::LargePicture &&
                                 file->state() == IncomingFile::State::Offered);
  isEarly ? earlyChunks_.add(received) : prv_writeChunk(*file, received.blob);
}

// Each of them may end the transfer.
void TransferExchange::prv_writeEarlyChunks(const Key& key) {
  while (const auto entry = earlyChunks_.take(key)) {
    auto* file = incoming(key);
    if (!file) continue;
    if (file->isProtected && !entry->isProtected) {
      YUL_LOG(4) << *file << ": Dropping queued chunk that should have been protected";
      continue;
    }
    YUL_LOG(5) << owner_ << ": Processing queued chunk for accepted transfer from " << key.peer
               << " with fileId=" << key.fileId;
    prv_writeChunk(*file, *entry->chunk);
  }
}

bool TransferExchange::prv_hasValidSlice(const IncomingFile& file, const Blob& chunk) const {
  const auto& slice = chunk.fileSlice;
  if (!slice) {
    YUL_LOG(4) << owner_ << ": Received " << chunk.type << " without fileSlice field from "
               << file.peer << " fileId=" << file.fileId << "; failing";
    return false;
  }
  if (slice->startIndex == 0 && slice->length == std::ssize(slice->data)) return true;
  YUL_LOG(4) << owner_ << ": Received " << chunk.type
             << " with invalid fileSlice startIndex=" << slice->startIndex
             << " or length=" << slice->length << " from " << file.peer << " fileId=" << file.fileId
             << "; failing";
  return false;
}

void TransferExchange::prv_writeChunk(IncomingFile& file, const Blob& chunk) {
  if (!prv_hasValidSlice(file, chunk)) {
    return abort(file, AbortReason::GeneralFailure, ErrorCode::FailedWritingToFile);
  }
  if (!file.receiveChunk(chunkCountOf(chunk), sequenceOf(chunk), chunk.fileSlice->data)) {
    YUL_LOG(3) << file << ": Can't receive chunk; failing";
    return abort(file, AbortReason::WriteError, ErrorCode::FailedWritingToFile);
  }
  file.noteMove();
  logProgress(file, "Received", file.bytesReceived(), file.size());
  core_.conversations.privateChats->restartPrivateInactivityTimer(file.conversationId);
  FileTransfer::Changes changes{.bytesTransferred = file.bytesReceived()};
  if (file.state() != IncomingFile::State::Completed) {
    return owner_.records->applyUpdate(file, changes);
  }

  YUL_LOG(5) << file << ": All data received";
  if (file.rename()) {
    YUL_LOG(5) << file << ": Complete";
    owner_.blobs->respond(file, Blob::Type::DatagramReceived);
    changes.setState(RecordState::Done);
  } else {
    owner_.blobs->sendError(file, ErrorCode::FailedWritingToFile);
    changes.abort(AbortReason::WriteError);
  }
  owner_.records->applyUpdate(file, changes);
  prv_remove(file);
}

}  // namespace kmx::core
