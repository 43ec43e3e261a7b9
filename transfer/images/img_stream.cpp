/*
 * Buffers the bytes that pass between a codec and the hooks that reach a source or destination.
 * img_stream_open lets an initialiser set the hooks, then hands out a table that holds the state
 * and the functions for the mode; img_stream_close takes the state back out of it, writes what
 * waits and frees it. A reader gets bytes put back first, then those in the buffer, then new ones
 * from transfer, through which both directions go. The fields position and available bound the
 * unread bytes when reading, and the waiting and free ones when writing.
 */
#include "transfer/images/img_stream.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "runtime/os/system_error.h"

namespace kmx::img {
namespace {

using State = img_stream_state;
using Byte = std::uint8_t;

int fail(int error) {
  errno = error;
  return -1;
}

// The operations get the state as codecs hold it.
State& stateOf(void* state) { return *static_cast<State*>(state); }

bool allocate(State& s) {
  if (!s.buffer) s.buffer.reset(new (std::nothrow) Byte[s.bufferSize]);
  return s.buffer != nullptr;
}

// Moves bytes between memory and the source or destination, never beyond its length.
std::size_t transfer(State& s, void* bytes, std::size_t count) {
  count = std::min<std::uint64_t>(count, s.remaining);
  if (count) count = s.transferHook(s.handle, bytes, count);
  // Bytes still in the buffer count as consumed too; wasRead takes them off again.
  s.consumed += count;
  // The unknown length is the largest number, so it limits nothing above, and it must stay as it
  // is to be recognised.
  if (s.remaining != unknownLength) s.remaining -= count;
  return count;
}

// Reading.

bool refill(State& s) {
  s.position = s.available = 0;
  if (s.bufferSize && allocate(s)) s.available = transfer(s, s.buffer.get(), s.bufferSize);
  return s.available;
}

std::size_t takePushedBack(State& s, Byte* out, std::size_t count) {
  count = std::min(count, s.pushBack.size());
  std::copy_n(s.pushBack.begin(), count, out);
  s.pushBack.erase(s.pushBack.begin(), s.pushBack.begin() + count);
  return count;
}

std::size_t takeBuffered(State& s, Byte* out, std::size_t count) {
  count = std::min(count, s.available);
  if (count) std::memcpy(out, s.buffer.get() + s.position, count);
  s.position += count;
  s.available -= count;
  return count;
}

std::size_t read(void* state, void* buffer, std::size_t count) {
  State& s = stateOf(state);
  Byte* const out = static_cast<Byte*>(buffer);
  std::size_t done = takePushedBack(s, out, count);
  done += takeBuffered(s, out + done, count - done);
  while (done < count) {  // a pipe gives less than it was asked for
    std::size_t got = 0;
    // A request no shorter than the buffer goes straight to the caller's memory. With 2048 bytes,
    // a read of 5000 after one of 1 takes 2047 from the buffer and asks for the other 2953
    // directly.
    if (count - done >= s.bufferSize) {
      s.position = 0;  // the buffer no longer holds the bytes last read
      got = transfer(s, out + done, count - done);
    } else if (refill(s)) {
      got = takeBuffered(s, out + done, count - done);
    }
    if (!got) break;
    done += got;
  }
  return done;
}

// How far the source lies ahead of the reader.
std::uint64_t ahead(const State& s) { return s.pushBack.size() + s.available; }

int skip(void* state, std::uint64_t count) {
  State& s = stateOf(state);
  if (count <= ahead(s)) {
    const std::size_t pushedBack = std::min<std::uint64_t>(count, s.pushBack.size());
    s.pushBack.erase(s.pushBack.begin(), s.pushBack.begin() + pushedBack);
    s.position += count - pushedBack;
    s.available -= count - pushedBack;
    return 0;
  }
  std::uint64_t beyond = count - ahead(s);
  // Checked before anything moves, so a skip past a known end leaves the stream where it was.
  if (beyond > s.remaining) return fail(EINVAL);
  if (s.skipHook) {
    if (beyond > INT64_MAX || s.skipHook(s.handle, beyond, SEEK_CUR) < 0) return -1;
    s.consumed += beyond;
    if (s.remaining != unknownLength) s.remaining -= beyond;
    beyond = 0;
  }
  s.pushBack.clear();
  s.position = s.available = 0;
  // Without a hook the bytes are read and dropped. For 3000 with full buffers of 2048, the first
  // goes whole and the second starts at 952.
  while (beyond) {
    if (!refill(s)) return -1;
    s.position = std::min<std::uint64_t>(beyond, s.available);
    s.available -= s.position;
    beyond -= s.position;
  }
  return 0;
}

// Steps back within the buffer.
bool stepBack(State& s, std::uint64_t count) {
  // With bytes put back, the reader stands before the buffer's position, so moving that would step
  // over the wrong bytes.
  if (!s.pushBack.empty() || count > s.position) return false;
  s.position -= count;
  s.available += count;
  return true;
}

bool wasRead(const State& s, std::uint64_t count) { return count <= s.consumed - ahead(s); }

// Called once a hook has moved the source over the bytes ahead as well as those asked for. With
// 4096 consumed and 1998 ahead, going back 100 moves the source by 2098; 1998 stay consumed and
// nothing is buffered.
int movedBack(State& s, std::uint64_t count) {
  s.consumed -= count;
  if (s.remaining != unknownLength) s.remaining += count;
  s.pushBack.clear();
  s.position = s.available = 0;
  return 0;
}

// Tries the cheapest way first: the buffer still has the bytes, the source can move back, or a
// copy is kept. The copy goes in front, as what was put back last is read first.
int unread(void* state, const void* bytes, std::size_t count) {
  State& s = stateOf(state);
  if (stepBack(s, count)) return 0;
  if (!wasRead(s, count)) return fail(EINVAL);
  if (s.unreadHook) {
    const std::uint64_t back = ahead(s) + count;
    return s.unreadHook(s.handle, bytes, back) ? -1 : movedBack(s, back);
  }
  try {
    const Byte* const first = static_cast<const Byte*>(bytes);
    s.pushBack.reserve(s.pushBack.size() + count);
    s.pushBack.insert(s.pushBack.begin(), first, first + count);
  } catch (const std::bad_alloc&) {
    return fail(ENOMEM);
  }
  return 0;
}

int rewind(void* state, std::uint64_t count) {
  State& s = stateOf(state);
  if (stepBack(s, count)) return 0;
  if (!s.rewindHook || !wasRead(s, count)) return fail(EINVAL);
  const std::uint64_t back = ahead(s) + count;
  return s.rewindHook(s.handle, back) ? -1 : movedBack(s, back);
}

// Writing.

bool flush(State& s) {
  if (!s.position) return true;
  const std::size_t written = transfer(s, s.buffer.get(), s.position);
  s.position -= written;
  s.available += written;
  // What was not taken moves to the front, so that a later flush goes on from there in order;
  // errno becomes EFBIG whatever the hook set.
  if (s.position) {
    std::memmove(s.buffer.get(), s.buffer.get() + written, s.position);
    errno = EFBIG;
  }
  return !s.position;
}

std::size_t put(State& s, const Byte* bytes, std::size_t count) {
  count = std::min(count, s.available);
  if (count) std::memcpy(s.buffer.get() + s.position, bytes, count);
  s.position += count;
  s.available -= count;
  return count;
}

// Fills the buffer before it empties it. With 2000 of 2048 bytes waiting, a write of 100 puts in
// 48, writes the 2048 and keeps 52.
std::size_t write(void* state, void* buffer, std::size_t count) {
  State& s = stateOf(state);
  Byte* const bytes = static_cast<Byte*>(buffer);
  const std::size_t done = put(s, bytes, count);
  if (done == count || !flush(s)) return done;
  if (count - done >= s.bufferSize) {
    return done + transfer(s, bytes + done, count - done);
  }
  if (!allocate(s)) return done;
  s.available = s.bufferSize;
  return done + put(s, bytes + done, count - done);
}

std::int64_t seek(void* state, std::int64_t offset, int whence) {
  State& s = stateOf(state);
  // The waiting bytes belong to the place before the move.
  if (!flush(s)) return -1;
  return s.skipHook ? s.skipHook(s.handle, offset, whence) : fail(ESPIPE);
}

std::size_t writeThrough(void* state, const void* bytes, std::size_t count) {
  State& s = stateOf(state);
  if (!flush(s)) return 0;
  return transfer(s, const_cast<void*>(bytes), count);
}

// Commands.

int setBufferSize(State& s, std::size_t& size) {
  const std::size_t wanted = size;
  if (wanted == s.bufferSize) return 0;
  // Bytes already read are held too, so that stepBack still works in the new buffer. The count is
  // taken anew after a flush, when nothing waits.
  const auto held = [&] { return s.position + (s.mode == State::Read ? s.available : 0); };
  if (held() > wanted && (s.mode == State::Read || !flush(s))) return -1;
  if (s.buffer) {
    std::unique_ptr<Byte[]> buffer(wanted ? new (std::nothrow) Byte[wanted] : nullptr);
    if (wanted && !buffer) return fail(ENOMEM);
    if (held()) std::memcpy(buffer.get(), s.buffer.get(), held());
    s.buffer = std::move(buffer);
    if (s.mode == State::Write) s.available = wanted - s.position;
  }
  size = s.bufferSize;
  s.bufferSize = wanted;
  return 0;
}

// Lends the stream's own memory instead of copying. Bytes put back move to borrowed, where they
// last at most until the next such loan; buffered ones last until the buffer is filled again or
// replaced.
int borrow(State& s, img_bytes& bytes) {
  if (!s.pushBack.empty()) {
    s.borrowed = std::exchange(s.pushBack, {});
    bytes = {s.borrowed.data(), s.borrowed.size()};
    return 0;
  }
  // refill answers false at the end and on an error alike, and errno tells them apart. The end
  // gives an empty loan.
  errno = 0;
  if (!s.available && !refill(s) && errno) return -1;
  bytes = {s.buffer.get() + s.position, s.available};
  s.position += s.available;
  s.available = 0;
  return 0;
}

int control(void* state, std::uint32_t command, void* argument) {
  State& s = stateOf(state);
  if (s.controlHook && !s.controlHook(s.handle, command, argument)) return 0;
  switch (command) {
    case img_buffer_size:
      return setBufferSize(s, *static_cast<std::size_t*>(argument));
    case img_source_length:
      // Can be set once, and counts from where the source stands, so bytes already buffered come
      // on top.
      if (s.remaining != unknownLength) return fail(EPERM);
      s.remaining = *static_cast<std::uint64_t*>(argument);
      return 0;
    case img_borrow:
      return s.mode == State::Read ? borrow(s, *static_cast<img_bytes*>(argument)) : fail(EBADF);
    default:
      return fail(EINVAL);
  }
}

// Descriptors.

std::size_t atLeastNone(ssize_t count) { return std::max<ssize_t>(count, 0); }

std::int64_t seekDescriptor(std::intptr_t fd, std::int64_t offset, int whence) {
  return ::lseek(fd, offset, whence);
}
int rewindDescriptor(std::intptr_t fd, std::uint64_t count) {
  return ::lseek(fd, -static_cast<off_t>(count), SEEK_CUR) == -1 ? -1 : 0;
}
int unreadDescriptor(std::intptr_t fd, const void*, std::uint64_t count) {
  return rewindDescriptor(fd, count);
}

}  // namespace

img_stream img_stream_open(img_stream_init init, int mode, std::intptr_t argument) {
  if (!init || (mode != State::Read && mode != State::Write)) {
    errno = EINVAL;
    return nullptr;
  }
  std::unique_ptr<State> state(new (std::nothrow) State);
  if (!state) return nullptr;
  // Set before init runs, since img_stream_fd_init chooses its hooks by it.
  state->mode = static_cast<State::Mode>(mode);
  if (init(*state, argument)) return nullptr;
  const auto entry = [](auto* function) { return reinterpret_cast<void*>(function); };
  const auto set = [&](auto... entries) {
    std::size_t i = 0;
    ((state->table[i++] = entries), ...);
  };
  if (mode == State::Read) {
    set(state.get(), entry(control), entry(read), entry(skip), entry(unread), entry(rewind));
  } else {
    set(state.get(), entry(control), entry(write), entry(seek), entry(writeThrough));
  }
  return state.release()->table;
}

int img_stream_close(img_stream stream) {
  if (!stream) return 0;
  const std::unique_ptr<State> state(static_cast<State*>(stream[0]));
  // Flushed before closeHook gets the handle, which the writing still needs.
  const bool isWhole = state->mode == State::Read || flush(*state);
  if (state->closeHook) state->closeHook(state->handle);
  return isWhole ? 0 : -1;
}

int img_stream_fd_init(img_stream_state& state, std::intptr_t descriptor) {
  state.handle = descriptor;
  if (state.mode == State::Write) {
    state.transferHook = [](std::intptr_t fd, void* bytes, std::size_t count) {
      return atLeastNone(yul::os::retry([&] { return ::write(fd, bytes, count); }));
    };
    state.skipHook = seekDescriptor;
    return 0;
  }
  state.transferHook = [](std::intptr_t fd, void* buffer, std::size_t count) {
    return atLeastNone(yul::os::retry([&] { return ::read(fd, buffer, count); }));
  };
  const off_t offset = ::lseek(descriptor, 0, SEEK_CUR);
  // A pipe ends here with the transfer alone: skip then reads and drops, and unread keeps copies.
  if (offset == -1) return 0;
  struct stat status;
  if (::fstat(descriptor, &status)) return -1;
  // Fixes the end at opening: from offset 100 in a file of 9000 bytes, 8900 can be read, even if
  // it grows. An offset past the end gives 0.
  state.remaining = std::max<off_t>(status.st_size - offset, 0);
  state.skipHook = seekDescriptor;
  state.unreadHook = unreadDescriptor;
  state.rewindHook = rewindDescriptor;
  return 0;
}

}  // namespace kmx::img
