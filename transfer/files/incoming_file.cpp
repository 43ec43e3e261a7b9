/*
 * Receives a file in numbered chunks into a pre-sized staging file and then moves it to its
 * destination. accept() settles the size, creates the staging file and sets up one flag per chunk;
 * receiveChunk() checks each chunk and writes it at the offset its sequence gives; rename() works
 * only once the count of received chunks is full. The state is not stored but derived from
 * destination_ and that count, so changing either changes which calls are allowed.
 */
#include "transfer/files/incoming_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "runtime/os/unlinker.h"

namespace kmx::core::detail {

namespace fs = std::filesystem;
using yul::os::errorText;
using yul::os::File;
using yul::os::quotedPath;
using yul::os::system_error;

namespace {

constexpr char className[] = "kmx::core::detail::IncomingFile";

// The name of the file itself may leave no room for an ending.
std::string temporaryBeside(const std::string& path) {
  return fs::path(path).replace_filename("in.XXXXXXXX");
}

// Throws system_error.
void copyIntoPlace(const std::string& source, const std::string& name,
                   const yul::os::Permissions& permissions) {
  YUL_LOG(5) << className
             << ": Must use full copy to move staging file to destination file on other filesystem";
  File copy(temporaryBeside(name));
  yul::os::Unlinker unlinker(copy.path());
  if (!permissions.apply(copy)) {
    YUL_LOG(3) << className << ": Can't chown() destination file to " << permissions
               << "; assuming degenerate file system and ignoring: " << errorText(errno);
  }
  yul::os::copy(copy, source);
  // The close is checked before the rename, because a write error may show up only there, and the
  // old destination must not give way to a copy that isn't whole.
  if (!yul::os::closeNoIntr(copy.release()) || std::rename(copy.path().c_str(), name.c_str())) {
    throw system_error(errno);
  }
  unlinker.release();
}

}  // namespace

IncomingFile::State::type IncomingFile::state() const {
  if (!destination_) return State::Offered;
  return receivedCount_ == received_.size() ? State::Completed : State::Progressing;
}

std::uint64_t IncomingFile::bytesReceived() const {
  if (!destination_) return 0;
  // Counts each received chunk as full and then takes off what the last one lacks, if it is there.
  // With three chunks, the last of 10 bytes, and chunks 0 and 2 received, that is 2 * chunkSize -
  // (chunkSize - 10) = chunkSize + 10.
  return std::uint64_t{receivedCount_} * chunkSize -
         (received_.back() ? chunkSize - lastChunkSize_ : 0);
}

bool IncomingFile::accept(const std::string& stagingDirectory, Destination destination,
                          std::optional<std::uint64_t> finalSize) {
  if (state() != State::Offered) {
    YUL_LOG(4) << *this << ": Can't accept transfer that is not still in the Offered state";
    return false;
  }
  if (finalSize) {
    size_ = *finalSize;
    YUL_LOG(5) << *this << ": Final file size=" << size_ << " applied";
  }
  if (size_ > protocolMaxSize) {
    YUL_LOG(4) << *this << ": Incoming file size=" << size_
               << " exceeds protocol max=" << protocolMaxSize;
    return false;
  }
  // The "in" is there to be replaced by temporaryBeside(): without it /s/tmp would lose its own
  // last part, and the file would be made in /s.
  const auto file =
      createTempFile(fs::path(stagingDirectory) / "in", destination.permissions, size_);
  if (!file) {
    YUL_LOG(3) << *this << ": Can't create staging file";
    return false;
  }
  staged_ = std::make_shared<StagingFile>(file->path());
  if (!yul::os::closeNoIntr(file->release())) {
    YUL_LOG(3) << *this << ": Error when closing pre-sized temp file=" << quotedPath(staged_->path)
               << " to size=" << size_ << ": " << errorText(errno);
    unlinkStagingFile();
    return false;
  }
  const auto chunks = computeChunks(size_);
  try {
    received_.assign(chunks.count, false);
  } catch (const std::bad_alloc& error) {
    YUL_LOG(3) << *this << ": Insufficient memory for chunk bitmap for file size=" << size_ << ": "
               << error.what();
    unlinkStagingFile();
    return false;
  }
  lastChunkSize_ = chunks.lastSize;
  // Set last, since destination_ is what moves state() out of Offered: a failure in one of the
  // steps above leaves the transfer Offered, with no staging file.
  destination_ = std::move(destination);
  YUL_LOG(5) << *this << ": Ready to accept file size=" << size_ << " in " << chunks.count
             << " chunk(s); last chunk size=" << lastChunkSize_;
  return true;
}

bool IncomingFile::receiveChunk(std::uint32_t total, std::uint32_t sequence,
                                std::string_view bytes) {
  if (!prv_fits(total, sequence, bytes.size())) return false;
  // Comes before the write and the count: if chunks 0, 0 and 1 of three were all counted,
  // receivedCount_ would reach 3 and the file would pass as Completed without chunk 2.
  if (received_[sequence]) {
    YUL_LOG(4) << *this << ": Received duplicate chunk sequence=" << sequence << "; ignoring";
    return true;
  }
  const auto offset = std::uint64_t{sequence} * chunkSize;
  YUL_LOG(5) << *this << ": Received " << bytes.size() << " bytes [" << offset << ", "
             << offset + bytes.size() << ") in sequence=" << sequence;
  if (!prv_write(offset, bytes)) return false;
  received_[sequence] = true;
  ++receivedCount_;
  return true;
}

bool IncomingFile::prv_fits(std::uint32_t total, std::uint32_t sequence, std::size_t length) const {
  constexpr auto failing = "; failing receive";
  // For sequence 4294967295 the sum wraps to 0 and would match a total of 0, but the checks of
  // state and total below refuse that before expected is used.
  const bool isLast = sequence + 1 == total;
  const auto expected = isLast ? lastChunkSize_ : chunkSize;
  // The order matters: once total equals received_.size(), a sequence below total is also a valid
  // index into received_, which receiveChunk() relies on.
  if (state() != State::Progressing) {
    YUL_LOG(4) << *this << ": Received chunk before transfer was accepted" << failing;
  } else if (total != received_.size()) {
    YUL_LOG(4) << *this << ": Received chunk with totalChunks=" << total
               << " different than expected chunk count=" << received_.size() << failing;
  } else if (sequence >= total) {
    YUL_LOG(4) << *this << ": Received chunk with out-of-range sequence=" << sequence << failing;
  } else if (length != expected) {
    YUL_LOG(4) << *this << ": Received invalid " << (isLast ? "last " : "")
               << "sequence=" << sequence << " chunk size=" << length << " != " << expected
               << failing;
  } else {
    return true;
  }
  return false;
}

// The file is open for one chunk only: a hundred transfers that wait hold no descriptor.
bool IncomingFile::prv_write(std::uint64_t offset, std::string_view bytes) const try {
  // Opened without O_CREAT or O_TRUNC: chunks written earlier must stay, and a staging file that
  // has vanished is an error, not something to start anew.
  File file(staged_->path, O_WRONLY);
  if (!pro_writeAt(file, offset, bytes)) {
    YUL_LOG(3) << *this << ": Can't write chunk to staging file=" << quotedPath(staged_->path)
               << ": " << errorText(errno);
    return false;
  }
  if (!yul::os::closeNoIntr(file.release())) {
    YUL_LOG(3) << *this << ": Error on close when writing chunk to staging file="
               << quotedPath(staged_->path) << ": " << errorText(errno);
    return false;
  }
  return true;
} catch (const system_error& error) {
  YUL_LOG(2) << *this << ": Can't re-open staging file=" << quotedPath(staged_->path)
             << " to write chunk: " << error.what();
  return false;
}

bool IncomingFile::rename() {
  if (state() != State::Completed) {
    YUL_LOG(3) << *this << ": Won't rename file before transfer is Completed";
    return false;
  }
  if (!moveStagingFile(staged_->path, *destination_)) return false;
  // Nothing is left under the staging path now, so it is cleared before staged_ goes, as letting
  // staged_ go is also how unlinkStagingFile() removes the file.
  staged_->path.clear();
  staged_.reset();
  return true;
}

std::unique_ptr<File> IncomingFile::createTempFile(const std::string& path,
                                                   const yul::os::Permissions& permissions,
                                                   std::uint64_t size) try {
  auto file = std::make_unique<File>(temporaryBeside(path));
  yul::os::Unlinker unlinker(file->path());
  if (!permissions.apply(*file)) {
    YUL_LOG(3) << className << ": Can't set user, group, and permissions for temp file="
               << quotedPath(file->path());
    return nullptr;
  }
  // Gives the file its full length at once, so that chunks can be written at their offsets in
  // whatever order they come.
  if (yul::os::retry([&] { return ::ftruncate(file->descriptor(), static_cast<off_t>(size)); })) {
    YUL_LOG(3) << className << ": Can't pre-size temp file=" << quotedPath(file->path())
               << " to size=" << size << ": " << errorText(errno);
    return nullptr;
  }
  unlinker.release();
  return file;
} catch (const system_error& error) {
  YUL_LOG(3) << className << ": Can't create temp file in dir=" << fs::path(path).parent_path()
             << ": " << errorText(error.code());
  return nullptr;
}

bool IncomingFile::moveStagingFile(const std::string& stagingPath, const Destination& destination,
                                   bool forceCopy) try {
  const Destination::Entered target(destination);
  if (!forceCopy) {
    if (std::rename(stagingPath.c_str(), target.name.c_str()) == 0) return true;
    // Only EXDEV, source and target on different file systems, leads on to a copy; after another
    // error, such as a missing directory, copying is not tried.
    if (errno != EXDEV) {
      YUL_LOG(2) << className << ": Can't rename staging file=" << quotedPath(stagingPath) << ": "
                 << errorText(errno);
      return false;
    }
  }
  copyIntoPlace(stagingPath, target.name, destination.permissions);
  // The staging file goes last, when the copy is already in place; failing to remove it is logged
  // but doesn't undo the success.
  unlinkTemporaryFile(stagingPath);
  return true;
} catch (const system_error& error) {
  YUL_LOG(2) << className << ": Can't securely move staging file=" << quotedPath(stagingPath)
             << ": " << error.what();
  return false;
}

void IncomingFile::pro_print(std::ostream& out) const {
  pro_printIdentity(out << className << '[');
  out << ' ' << state();
}

}  // namespace kmx::core::detail
