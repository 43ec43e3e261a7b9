#include "runtime/os/file.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <ostream>
#include <utility>

#include "runtime/log/log.h"

namespace yul::os {
namespace {

int openOrThrow(const std::string& path, int flags, mode_t mode = 0) {
  const int descriptor = retry([&] { return ::open(path.c_str(), flags, mode); });
  if (descriptor == -1) throw system_error(errno);
  return descriptor;
}

}  // namespace

bool closeNoIntr(int descriptor) {
  // The kernel has closed the descriptor when it answers EINTR. Another thread may have been given
  // the same number since, so a second call could close that thread's file.
  return ::close(descriptor) == 0 || errno == EINTR;
}

bool fsync(int descriptor) {
  if (::fsync(descriptor) != 0) return false;
  errno = 0;
  return true;
}

BasicDescriptor::~BasicDescriptor() {
  const SavedErrno saved;
  if (descriptor_ != -1) closeNoIntr(release());
}

int BasicDescriptor::release() { return std::exchange(descriptor_, -1); }

File::File(const std::string& path, int flags)
    : BasicDescriptor(openOrThrow(path, flags)), path_(path) {}

File::File(const std::string& path, int flags, mode_t mode)
    : BasicDescriptor(openOrThrow(path, flags, mode)), path_(path) {}

File::File(std::string nameTemplate) : BasicDescriptor(-1) {
  reset(retry([&] {
    path_ = nameTemplate;
    return ::mkstemp(path_.data());
  }));
  if (descriptor() == -1) throw system_error(errno);
}

File::File(int descriptor, std::string path)
    : BasicDescriptor(descriptor), path_(std::move(path)) {}

std::ostream& operator<<(std::ostream& out, const File& file) {
  return out << "yul::os::File[" << file.path() << ']';
}

void copy(const File& destination, const File& source) {
  if (::lseek(source.descriptor(), 0, SEEK_SET) != 0) {
    YUL_LOG(2) << destination << ": Can't seek to start of " << source << ": " << errorText(errno);
    throw system_error(errno);
  }
  YUL_LOG(5) << destination << ": Starting to copy source " << source;

  std::array<char, 65536> block;
  for (;;) {
    const auto got = retry([&] { return ::read(source.descriptor(), block.data(), block.size()); });
    if (got == 0) break;
    const auto put =
        got < 0 ? got : retry([&] { return ::write(destination.descriptor(), block.data(), got); });
    if (put != got || got < 0) {
      if (put >= 0) errno = ENOSPC;  // a short write sets none
      YUL_LOG(3) << destination << ": Can't copy source " << source << ": " << errorText(errno);
      throw system_error(errno);
    }
  }
  YUL_LOG(5) << destination << ": Finished copying file";
}

void copy(const File& destination, const std::string& sourcePath) {
  copy(destination, File(sourcePath, O_RDONLY));
}

}  // namespace yul::os
