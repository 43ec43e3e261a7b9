/*
 * Prepares a file for sending and hands it out chunk by chunk. openSource() gives the open source,
 * stage() copies it, shrinking a picture that is too large, into a staging file that several
 * transfers can share, and after accept() readNextChunk() reads that copy in order. The state
 * moves from Offered through Progressing and Sent to Completed, though markSentWithOffer() jumps
 * to Sent. Failures while preparing are thrown as prep_failed with a reason for the abort, while
 * later ones are logged and returned as false or nothing.
 */
#include "transfer/files/outgoing_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <limits>

#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "runtime/text/printed.h"
#include "transfer/images/image_processor.h"

namespace kmx::core::detail {

using yul::os::errorText;
using yul::os::File;
using yul::os::quotedPath;
using yul::os::system_error;

namespace {
constexpr char className[] = "kmx::core::detail::OutgoingFile";
}

OutgoingFile::prep_failed::prep_failed(AbortReason::type reason)
    : std::runtime_error(yul::string::printed(className, "::prep_failed[", reason, ']')),
      reason(reason) {}

// The source.

std::optional<std::uint32_t> OutgoingFile::sizeOf(const File& file) {
  struct stat status;
  if (::fstat(file.descriptor(), &status) != 0) return std::nullopt;
  // 2147483647 bytes still pass and 2147483648 become EFBIG, which sizeFailure() turns into
  // TooLarge; a failed fstat() leaves its own errno and becomes ReadError.
  if (status.st_size <= std::numeric_limits<std::int32_t>::max()) return status.st_size;
  errno = EFBIG;
  return std::nullopt;
}

OutgoingFile::prep_failed OutgoingFile::sizeFailure() {
  return prep_failed(errno == EFBIG ? AbortReason::TooLarge : AbortReason::ReadError);
}

std::unique_ptr<File> OutgoingFile::openSource(
    const std::string& path, const std::optional<DirectoryWhitelist::SymlinkRules>& rules) try {
  return std::make_unique<File>(DirectoryWhitelist::openRegularFile(path, rules).release(), path);
} catch (const system_error& error) {
  YUL_LOG(3) << className << ": Can't open source file: " << error.what();
  if (error.code() == ENOENT) throw prep_failed(AbortReason::FileNotFound);
  const bool isDenied = error.code() == EACCES || error.code() == ELOOP;
  throw prep_failed(isDenied ? AbortReason::AccessDenied : AbortReason::ReadError);
}

std::string OutgoingFile::readEntireSource(const File& source, std::uint64_t size) {
  if (::lseek(source.descriptor(), 0, SEEK_SET) != 0) {
    YUL_LOG(2) << className << ": Can't seek to beginning of source file: " << errorText(errno);
    throw prep_failed(AbortReason::ReadError);
  }
  std::string bytes;
  if (!yul::string::readExactly(source, bytes, size)) {
    YUL_LOG(2) << className << ": Can't read " << size
               << " bytes from source file: " << errorText(errno);
    throw prep_failed(AbortReason::ReadError);
  }
  // Asked again because a source that grew meanwhile would still have given size bytes: with 100
  // expected and 120 there now, what was read is only a beginning and is refused.
  const auto current = sizeOf(source);
  if (!current) {
    YUL_LOG(2) << className
               << ": Refusing to send file; cannot confirm file size: " << errorText(errno);
    throw sizeFailure();
  }
  if (*current != size) {
    YUL_LOG(2) << className << ": Refusing to send; source file changed size (" << size
               << " != " << *current << ") while reading contents; refusing to send";
    throw prep_failed(AbortReason::ReadError);
  }
  return bytes;
}

std::string OutgoingFile::readDatagram(const File& source, std::uint64_t size) {
  if (size <= chunkSize) return readEntireSource(source, size);
  YUL_LOG(5) << className << ": Can't send too large file of size=" << size << " (> " << chunkSize
             << ") as datagram";
  throw prep_failed(AbortReason::TooLarge);
}

// The copy.

OutgoingFile::Copy OutgoingFile::stage(const File& source, const Staging& staging) try {
  if (state_ != State::Offered) {
    YUL_LOG(4) << *this << ": Can't stage transfer outside of Offered state";
    throw prep_failed(AbortReason::GeneralFailure);
  }
  if (staged_) {
    YUL_LOG(2) << *this << ": Can't stage transfer that already has a staging file";
    throw prep_failed(AbortReason::GeneralFailure);
  }
  const auto sourceSize = prv_checkSource(source, staging.maxSize);
  File copy((std::filesystem::path(staging.directory) / "out.XXXXXXXX").string());
  yul::os::Unlinker unlinker(copy.path());
  if (!staging.permissions.apply(copy)) {
    YUL_LOG(3) << *this << ": Can't set user, group, and permissions for staging file="
               << quotedPath(copy.path());
    throw prep_failed(AbortReason::GeneralFailure);
  }
  prv_fill(copy, source, sourceSize, staging);
  // staged_ takes the path before the unlinker lets go, so that the file has an owner at each
  // moment, even if make_shared() throws. A stage() that fails earlier leaves staged_ empty.
  staged_ = std::make_shared<StagingFile>(copy.path());
  unlinker.release();
  return {staged_, size_, contentType};
} catch (const system_error& error) {
  YUL_LOG(3) << *this << ": Can't create staging file in dir=" << quotedPath(staging.directory)
             << ": " << errorText(error.code());
  throw prep_failed(AbortReason::GeneralFailure);
}

void OutgoingFile::stage(const Copy& copy) {
  // Shares the copy that the other stage() made for a first transfer: the shared_ptr keeps it
  // until the last holder lets go. The type comes along because shrinking may have changed it.
  staged_ = copy.file;
  size_ = copy.size;
  contentType = copy.contentType;
}

std::uint32_t OutgoingFile::prv_checkSource(const File& source, std::uint32_t maxSize) const {
  const auto size = sizeOf(source);
  if (!size) {
    YUL_LOG(3) << *this << ": Can't determine size of source file: " << errorText(errno);
    throw sizeFailure();
  }
  if (struct stat status; ::fstat(source.descriptor(), &status) || !S_ISREG(status.st_mode)) {
    YUL_LOG(3) << *this << ": Source file is not a regular file; refusing to send";
    throw prep_failed(AbortReason::AccessDenied);
  }
  // A picture may pass here although it is too large, since prv_fill() gets a chance to shrink it.
  if (!pictureId && *size > maxSize) {
    YUL_LOG(4) << *this << ": Source file of size=" << *size
               << " exceeds configured max=" << maxSize;
    throw prep_failed(AbortReason::TooLarge);
  }
  return *size;
}

void OutgoingFile::prv_fill(File& copy, const File& source, std::uint32_t sourceSize,
                            const Staging& staging) {
  // Only a picture gets as far as prv_shrink(), as prv_checkSource() has refused other files above
  // maxSize. With maxSize 1000 and a picture of 5000 bytes, one shrunk to 800 gives size_ 800; one
  // left unchanged is copied whole, still has 5000 and ends in TooLarge.
  const bool isShrunk = sourceSize > staging.maxSize && prv_shrink(source, copy, staging);
  try {
    if (!isShrunk) yul::os::copy(copy, source);
  } catch (const system_error&) {
    // Turned into ReadError here, because stage() would take a system_error for a failure to
    // create the staging file.
    throw prep_failed(AbortReason::ReadError);
  }
  const auto path = quotedPath(copy.path());
  const auto size = sizeOf(copy);
  if (!size) {
    YUL_LOG(3) << *this << ": Can't determine size of staging file=" << path << ": "
               << errorText(errno);
  } else if (!isShrunk && size != sourceSize) {
    // The size checked and the size copied must agree, unless the picture was shrunk: a source
    // still being written could otherwise be sent half done.
    YUL_LOG(3) << *this << ": File size changed while copying source to " << path << "; failing";
  } else if (*size > staging.maxSize) {
    YUL_LOG(4) << *this << ": Staging file=" << path << " size=" << *size
               << " exceeds configured max=" << staging.maxSize;
    throw prep_failed(AbortReason::TooLarge);
  } else if (!yul::os::closeNoIntr(copy.release())) {
    YUL_LOG(3) << *this << ": Error closing " << path
               << " after copying source file: " << errorText(errno);
  } else {
    size_ = *size;
    return;
  }
  // Reached by the branches that only log: size unknown, size changed or close failed.
  throw prep_failed(AbortReason::GeneralFailure);
}

// False when the picture stays as it is.
bool OutgoingFile::prv_shrink(const File& source, const File& target, const Staging& staging) {
  using Result = img::ImageProcessor::Result;
  const img::PictureRules rules{1280, 1280, staging.maxSize, {60, 40, 20}};
  img::ImageProcessor::Picture picture;
  if (const auto result = staging.images.process(source.path(), source, rules, target, picture,
                                                 staging.simulateLowMemory)) {
    YUL_LOG(4) << *this << ": Can't resize file to fit; aborting";
    throw prep_failed(result == Result::OutOfMemory ? AbortReason::InsufficientMemory
                                                    : AbortReason::TooLarge);
  }
  contentType = picture.mimeType;
  return picture.isChanged;
}

// The chunks.

void OutgoingFile::markSentWithOffer(std::uint64_t size) {
  size_ = readOffset_ = size;
  prv_setState(State::Sent);
}

bool OutgoingFile::accept() {
  if (state_ != State::Offered) {
    YUL_LOG(4) << *this << ": Can't accept transfer outside of Offered state";
    return false;
  }
  // prv_read() uses staged_ without asking, so a transfer with nothing staged must not reach
  // Progressing.
  if (!staged_) {
    YUL_LOG(2) << *this << ": Can't accept transfer without staging file";
    return false;
  }
  prv_setState(State::Progressing);
  YUL_LOG(5) << *this << ": Accepted by receiver";
  return true;
}

std::optional<OutgoingFile::Chunk> OutgoingFile::readNextChunk() {
  if (state_ != State::Progressing) {
    YUL_LOG(2) << *this << ": Asked to read next chunk in wrong state!";
    return std::nullopt;
  }
  // readOffset_ is a multiple of chunkSize until the last chunk has been read, so the division
  // gives the sequence. For size_ = 2 * chunkSize + 10 the chunks 0 and 1 are full, chunk 2 has 10
  // bytes, and then the file is Sent.
  Chunk chunk{static_cast<std::uint16_t>(readOffset_ / chunkSize),
              std::string(std::min<std::uint64_t>(size_ - readOffset_, chunkSize), '\0')};
  // An empty file still sends chunk 0 with no bytes, matching the one chunk that computeChunks()
  // counts; readOffset_ equals size_ at once, so the file becomes Sent.
  if (size_ == 0) {
    YUL_LOG(5) << *this << ": Sending special zero-length chunk for zero-length file";
  } else if (!prv_read(chunk.bytes)) {
    return std::nullopt;
  }
  readOffset_ += chunk.bytes.size();
  if (readOffset_ == size_) prv_setState(State::Sent);
  return chunk;
}

bool OutgoingFile::prv_read(std::string& bytes) const try {
  const File file(staged_->path, O_RDONLY);
  const auto count = yul::os::retry([&] {
    return ::pread(file.descriptor(), bytes.data(), bytes.size(), static_cast<off_t>(readOffset_));
  });
  // A short read is a failure as well: bytes was filled with zeros beforehand, and the part not
  // read would go out as if it were content.
  if (count == static_cast<ssize_t>(bytes.size())) return true;
  if (count < 0) {
    YUL_LOG(3) << *this << ": Can't read from offset=" << readOffset_
               << " in file=" << quotedPath(staged_->path)
               << " to read chunk: " << errorText(errno);
  } else {
    YUL_LOG(3) << *this << ": Detected file shrinkage: only read " << count
               << " bytes from offset=" << readOffset_ << " from file=" << quotedPath(staged_->path)
               << " when reading chunk; failing";
  }
  return false;
} catch (const system_error& error) {
  YUL_LOG(3) << *this << ": Can't open file=" << quotedPath(staged_->path) << ": " << error.what();
  return false;
}

bool OutgoingFile::deliveryReported(std::uint32_t packetId, bool isFinal) {
  if (!isFinal) return std::ranges::count(pendingPacketIds_, packetId) > 0;
  // Takes out all entries of the id, so with 7, 7 and 8 pending a final report for 7 leaves one in
  // flight, and a second report for 7 returns false.
  const auto count = std::erase(pendingPacketIds_, packetId);
  if (count) {
    YUL_LOG(6) << *this << ": " << count << " chunk(s) delivery reported by HVX id=" << packetId;
  }
  return count > 0;
}

bool OutgoingFile::markReceived() {
  if (state_ != State::Sent) {
    YUL_LOG(4) << *this << ": Can't mark transfer as received outside of Sent state";
    return false;
  }
  prv_setState(State::Completed);
  YUL_LOG(5) << *this << ": Completely received by receiver";
  // Without a staging file, as after markSentWithOffer(), this only logs.
  unlinkStagingFile();
  return true;
}

void OutgoingFile::prv_setState(State::type state) {
  // Logged before the change, so that *this still shows the old state beside the new one.
  YUL_LOG(6) << *this << ": Changing to state=" << state;
  state_ = state;
}

void OutgoingFile::pro_print(std::ostream& out) const {
  pro_printIdentity(out << className << '[');
  out << ' ' << state_;
}

}  // namespace kmx::core::detail
