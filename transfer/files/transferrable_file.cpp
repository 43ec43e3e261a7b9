/*
 * Holds what incoming and outgoing transfers have in common: how a size splits into chunks, the
 * timeout of the current state, the staging file, and writing bytes to disk. The destructor
 * cancels the timeout and gives up this transfer's hold on the staging file. Printing goes through
 * operator<<, which calls the virtual pro_print() of the actual class and closes the bracket that
 * this one has opened.
 */
#include "transfer/files/transferrable_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <ostream>

#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "runtime/os/unlinker.h"

namespace kmx::core::detail {

using yul::os::errorText;
using yul::os::quotedPath;

namespace {
constexpr char className[] = "kmx::core::detail::TransferrableFile";
}

ChunkLayout computeChunks(std::uint64_t size) {
  // Taking 1 off keeps an exact multiple from getting an empty extra chunk: chunkSize bytes give
  // one full chunk, chunkSize + 1 give two, the last of 1 byte. Size 0 is handled apart, since 0 -
  // 1 would wrap, and gives one chunk of 0 bytes.
  const auto full = size ? (size - 1) / chunkSize : 0;  // before the last one
  return {static_cast<std::uint16_t>(full + 1),
          static_cast<std::uint32_t>(size - full * chunkSize)};
}

std::ostream& operator<<(std::ostream& out, const TransferKey& key) {
  return out << "from=" << key.peer << " fileId=" << key.fileId;
}

Destination::Entered::Entered(const Destination& destination)
    : name(destination.rules ? destination.rules->relativePath : destination.path) {
  if (destination.rules) directory_.emplace(*destination.rules);
}

TransferrableFile::TransferrableFile(Facts facts)
    : TransferIdentity(std::move(facts.identity)),
      fileId(facts.fileId),
      contentType(std::move(facts.contentType)),
      isProtected(facts.isProtected) {}

TransferrableFile::~TransferrableFile() {
  if (stateTimeout_) {
    // The derived part is already gone here, so *this prints as a plain TransferrableFile, without
    // a state.
    YUL_LOG(6) << *this << ": Cancelling state timeout";
    stateTimeout_->cancel();
  }
  unlinkStagingFile();
}

void TransferrableFile::startStateTimeout(yul::io::AsyncLoop& loop, std::chrono::milliseconds delay,
                                          std::function<void()> onTimeout) {
  if (stateTimeout_) {
    YUL_LOG(6) << *this << ": Cancelling previous state timeout";
    // stateTimeout_ keeps just one handle, so the old timeout has to be cancelled before the new
    // one replaces it.
    stateTimeout_->cancel();
  }
  stateTimeout_ = loop.schedule(std::move(onTimeout), "TransferrableFile timeout", delay);
  YUL_LOG(6) << *this << ": Timeout from current state will be in " << yul::os::durationText(delay);
}

bool TransferrableFile::writeEntireFile(const Destination& destination,
                                        std::string_view bytes) try {
  YUL_LOG(6) << className << ": Writing entire file of size=" << bytes.size()
             << " to file=" << quotedPath(destination.path);
  const Destination::Entered target(destination);
  // O_NOFOLLOW makes a link in the last place of the path fail, and O_NONBLOCK keeps open() from
  // waiting on a pipe that nobody reads. O_TRUNC empties an existing file at once, so a later
  // failure doesn't bring its old contents back.
  yul::os::File file(target.name, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_NONBLOCK,
                     destination.permissions.mode);
  yul::os::Unlinker unlinker(target.name);  // not before: what can't be opened isn't ours
  if (!destination.permissions.apply(file)) {
    YUL_LOG(3) << className << ": Can't set user, group, and permissions for entire file";
    return false;
  }
  if (!pro_writeAt(file, 0, bytes)) {
    YUL_LOG(3) << className << ": Can't write entire file contents of size=" << bytes.size() << ": "
               << errorText(errno);
    return false;
  }
  if (!yul::os::closeNoIntr(file.release())) {
    YUL_LOG(3) << className << ": Error when closing entire file" << errorText(errno);
    return false;
  }
  unlinker.release();
  return true;
} catch (const yul::os::system_error& error) {
  YUL_LOG(3) << className << ": Can't create entire file: " << error.what();
  return false;
}

bool TransferrableFile::pro_writeAt(const yul::os::File& file, std::uint64_t offset,
                                    std::string_view bytes) {
  const auto written = yul::os::retry([&] {
    return ::pwrite(file.descriptor(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
  });
  // Zero bytes also pass here, which an empty file's single chunk needs; a partial write is not
  // continued but fails.
  if (written == static_cast<ssize_t>(bytes.size())) return true;
  if (written >= 0) errno = ENOSPC;  // a short write sets none
  return false;
}

bool TransferrableFile::unlinkTemporaryFile(const std::string& path) {
  if (::unlink(path.c_str()) == 0) return true;
  YUL_LOG(2) << className << ": Can't unlink temporary file=" << quotedPath(path) << ": "
             << errorText(errno);
  return false;
}

void TransferrableFile::unlinkStagingFile() {
  if (!staged_) {
    YUL_LOG(6) << *this << ": No staging file to unlink";
    return;
  }
  YUL_LOG(6) << *this << ": Unlinking staging file";
  staged_.reset();
}

void TransferrableFile::pro_print(std::ostream& out) const {
  pro_printIdentity(out << className << '[');
}

void TransferrableFile::pro_printIdentity(std::ostream& out) const {
  out << "recordId=" << recordId;
  if (pictureId) out << " pictureId=" << pictureId;
  if (group) out << " group=" << *group;
  out << " peer=" << peer << " fileId=" << fileId;
  if (staged_) {
    const std::string_view path = staged_->path;
    // For /s/in.abc this prints in.abc; without a slash rfind() gives npos, and npos + 1 wraps to
    // 0, so the whole path is printed.
    out << ' ' << quotedPath(path.substr(path.rfind('/') + 1));
  }
}

std::ostream& operator<<(std::ostream& out, const TransferrableFile& file) {
  file.pro_print(out);
  return out << ']';
}

}  // namespace kmx::core::detail
