#pragma once

#include <map>

#include "transfer/exchange/blob.h"

namespace kmx::core::detail {

// Holds a few chunks, for a short time, that have overtaken the message that begins their transfer.
class ChunkQueue {
 public:
  struct Entry {
    std::unique_ptr<const Blob> chunk;
    bool isProtected;  // as it came
  };
  // Gets the first chunk of a transfer that wasn't heard of in time, or that has to make room.
  using GiveUp = std::function<void(const Received&)>;

  ChunkQueue(yul::io::AsyncLoop& loop, GiveUp giveUp, std::size_t capacity,
             std::chrono::milliseconds holdTime)
      : loop_(loop), giveUp_(std::move(giveUp)), capacity_(capacity), holdTime_(holdTime) {}
  ChunkQueue(const ChunkQueue&) = delete;
  ChunkQueue& operator=(const ChunkQueue&) = delete;

  void add(const Received& chunk);
  std::optional<Entry> take(const TransferKey& key);  // in the order of their coming

 private:
  void prv_makeRoom();
  void prv_timeOut(const TransferKey& key);

  yul::io::AsyncLoop& loop_;
  const GiveUp giveUp_;
  const std::size_t capacity_;
  const std::chrono::milliseconds holdTime_;
  std::multimap<TransferKey, Entry> entries_;
};

}  // namespace kmx::core::detail
