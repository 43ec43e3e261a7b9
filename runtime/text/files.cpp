#include "runtime/text/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <new>

#include "runtime/os/file.h"
#include "runtime/os/unlinker.h"

namespace yul::string {
namespace {

bool fail(int error) {
  errno = error;
  return false;
}

}  // namespace

bool readFile(const std::string& path, std::string& output) try {
  return readAll(os::File(path, O_RDONLY | O_NONBLOCK), output);  // a named pipe would wait
} catch (const os::system_error& error) {
  return fail(error.code());
}

bool readAll(const os::BasicDescriptor& file, std::string& output) {
  const off_t begin = ::lseek(file.descriptor(), 0, SEEK_CUR);
  const off_t end = begin == -1 ? -1 : ::lseek(file.descriptor(), 0, SEEK_END);
  if (end == -1) return false;
  if (end < begin || static_cast<std::uint64_t>(end - begin) > longestText) return fail(EFBIG);
  return ::lseek(file.descriptor(), begin, SEEK_SET) == begin &&
         readExactly(file, output, end - begin);
}

bool readExactly(const os::BasicDescriptor& file, std::string& output, std::size_t count) {
  const std::size_t begin = output.size();
  if (count > longestText || begin > longestText - count) return fail(ENOMEM);
  try {
    output.resize(begin + count);
  } catch (const std::bad_alloc&) {
    return fail(ENOMEM);
  }
  const auto got =
      os::retry([&] { return ::read(file.descriptor(), output.data() + begin, count); });
  if (got == static_cast<ssize_t>(count)) return true;
  output.resize(begin);
  return got < 0 ? false : fail(EIO);  // a file that ends too soon sets no errno
}

bool writeFile(const std::string& path, std::string_view bytes, mode_t mode) try {
  const int before = errno;
  os::File file(path, O_WRONLY | O_CREAT | O_TRUNC, mode);
  os::Unlinker unfinished(path);
  const auto put =
      os::retry([&] { return ::write(file.descriptor(), bytes.data(), bytes.size()); });
  if (put < 0) return false;
  if (put != static_cast<ssize_t>(bytes.size())) return fail(ENOSPC);  // a short write sets none
  if (!os::closeNoIntr(file.release())) return false;
  unfinished.release();
  errno = before;
  return true;
} catch (const os::system_error& error) {
  return fail(error.code());
}

}  // namespace yul::string
