#include "transfer/exchange/chunk_queue.h"

#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kmx::core::detail {
namespace {

constexpr char className[] = "kmx::core::detail::ChunkQueue";

// What of a chunk counts.
std::unique_ptr<Blob> copyOf(const Blob& chunk) {
  std::unique_ptr<Blob> copy(new Blob(makeBlob(chunk.type, chunk.contentType, chunk.fileId)));
  copy->blobId = chunk.blobId;
  if (const auto& slice = chunk.fileSlice) {
    copy->fileSlice =
        std::make_unique<yul::yul_im::FileSlice>(slice->data, slice->startIndex, slice->length);
  }
  return copy;
}

}  // namespace

void ChunkQueue::add(const Received& chunk) {
  const auto key = chunk.key();
  Entry entry{nullptr, chunk.isProtected};
  try {
    entry.chunk = copyOf(chunk.blob);
  } catch (const std::bad_alloc& error) {
    YUL_LOG(2) << className << ": Failed to allocate storage for message: " << error.what();
    return giveUp_(chunk);
  }
  if (entries_.size() >= capacity_) prv_makeRoom();
  if (!entries_.contains(key)) {
    loop_.schedule([this, key] { yul::guarded(className, [&] { prv_timeOut(key); }); },
                   "Queued chunk timer", holdTime_);
  }
  entries_.emplace(key, std::move(entry));
  YUL_LOG(4) << className << ": Queued possibly out-of-order chunk from " << key.peer
             << " for fileId " << key.fileId
             << " with no matching transfer active. Will queue temporarily";
}

std::optional<ChunkQueue::Entry> ChunkQueue::take(const TransferKey& key) {
  const auto [first, end] = entries_.equal_range(key);
  YUL_LOG(7) << className
             << (first == end ? ": No message queued for pin " : ": Found queued message for pin ")
             << key.peer << " fileId " << key.fileId;
  if (first == end) return std::nullopt;
  return std::move(entries_.extract(first).mapped());
}

void ChunkQueue::prv_makeRoom() {
  const auto first = entries_.extract(entries_.begin());
  const auto& key = first.key();
  YUL_LOG(4) << className << ": Max number of queued chunks exceeded. Removing all chunks for pin "
             << key.peer << " fileId " << key.fileId;
  entries_.erase(key);
  giveUp_({*first.mapped().chunk, key.peer, first.mapped().isProtected});
}

void ChunkQueue::prv_timeOut(const TransferKey& key) {
  YUL_LOG(7) << className << ": Timeout timer fired for " << key.peer << " fileId " << key.fileId;
  const auto entry = take(key);
  if (!entry) return;
  YUL_LOG(5) << className << ": Removed queued chunk for " << key.peer << " fileId " << key.fileId
             << " removed after timeout";
  giveUp_({*entry->chunk, key.peer, entry->isProtected});
}

}  // namespace kmx::core::detail
