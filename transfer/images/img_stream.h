#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/codecs/img_codec.h"

// Buffered streams for codecs, over functions that reach the source or destination. Failures set
// errno; nothing throws.
namespace kmx::img {

constexpr std::uint64_t unknownLength = ~std::uint64_t{0};

struct img_stream_state {
  enum Mode { Read = 1, Write = 2 };

  // What an initialiser sets. All but the transfer may be missing.
  std::intptr_t handle = 0;
  int (*controlHook)(std::intptr_t handle, std::uint32_t command, void* argument) = nullptr;
  // Reads or writes; 0 at the end or after an error.
  std::size_t (*transferHook)(std::intptr_t handle, void* buffer, std::size_t count) = nullptr;
  // Moves as lseek does; a source is only moved forward from where it is.
  std::int64_t (*skipHook)(std::intptr_t handle, std::int64_t offset, int whence) = nullptr;
  // Move a source back, over bytes that are given or not; 0 on success.
  int (*unreadHook)(std::intptr_t handle, const void* bytes, std::uint64_t count) = nullptr;
  int (*rewindHook)(std::intptr_t handle, std::uint64_t count) = nullptr;
  void (*closeHook)(std::intptr_t handle) = nullptr;

  Mode mode = Read;
  std::unique_ptr<std::uint8_t[]> buffer;  // allocated when it is first needed
  std::size_t bufferSize = 2048;
  std::size_t position = 0;   // of the next unread byte; bytes that wait to be written
  std::size_t available = 0;  // unread bytes; free ones
  std::uint64_t consumed = 0;
  std::uint64_t remaining = unknownLength;  // what the source still holds or may take
  std::vector<std::uint8_t> pushBack;       // for a source that can't move back
  std::vector<std::uint8_t> borrowed;       // of those
  void* table[6] = {};
};

// Answers other than 0 fail the opening.
using img_stream_init = int (*)(img_stream_state& state, std::intptr_t argument);

// None when it fails. Any function of img_codec.h takes the stream.
img_stream img_stream_open(img_stream_init init, int mode, std::intptr_t argument);

// Writes what waits, or answers -1; ends the stream in any case. No stream is fine.
int img_stream_close(img_stream stream);

struct CloseStream {
  void operator()(img_stream stream) const { img_stream_close(stream); }
};
using Stream = std::unique_ptr<void* const, CloseStream>;

// For a file descriptor, the argument, which stays open. One that can't seek is only read.
int img_stream_fd_init(img_stream_state& state, std::intptr_t descriptor);

}  // namespace kmx::img
