/*
 * Writes and reads a backup as a plain header followed by an encrypted zlib stream. The header is
 * 4 magic bytes, a 4-byte version and a 16-byte IV, 24 bytes in all, and the Reader takes them in
 * the order in which the Writer puts them. Text passes through deflate, then the cipher, then the
 * file; reading goes the other way. The Writer works under a temporary name until finish() renames
 * the file, so a backup given up before that doesn't replace an earlier one.
 */
#include "services/backup/backup_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#define ZLIB_CONST
#include <zlib.h>

#include <cstdio>
#include <filesystem>

#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "security/shared_values.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

constexpr char logName[] = "kmx::core::BackupFile";
constexpr std::string_view magic = "KMX!";
constexpr std::uint32_t currentVersion = 1;
constexpr std::size_t ivSize = 16, keySize = 32;
constexpr std::size_t bufferSize = 16384;

// Serves both directions: the Writer passes currentVersion, the Reader the version found in the
// file. Version 0 takes its secret from the registration id as decimal text, version 1 from the
// decrypted registration key. A profile that lacks the needed value throws.
std::string deriveKey(const data::Profile& profile, const yul::crypto::KpCrypto& crypto,
                      std::uint32_t version) {
  std::string secret, key;
  if (version == 0) {
    if (!profile->registrationId) throw backup_error("Cannot backup without a userid");
    secret = std::to_string(*profile->registrationId);
  } else if (version == 1) {
    if (profile->encryptedRegistrationKey.empty()) throw backup_error("Missing registration key");
    try {
      crypto.decryptFromBase64(profile->keyNegoEncryptionKey, profile->encryptedRegistrationKey,
                               secret, true);
    } catch (const yul::crypto::crypto_error&) {
      throw backup_error("Cannot decrypt registration key");
    }
  } else {
    YUL_LOG(2) << logName << ": Unsupported backup file version " << version;
    throw backup_error("Unsupported version");
  }
  // The label depends on the version as the secret does. Changing either for a version would make
  // its existing files unreadable.
  crypto.deriveKey(version == 0 ? yul::crypto::shared::oldBackupLabel : "", secret, keySize, key);
  return key;
}

[[noreturn]] void fail(const std::string& text) {
  // Saved before the message is put together, since allocating may change errno.
  const int code = errno;
  throw backup_error(text + std::to_string(code), code);
}

// In place of what a run that was killed has left.
yul::os::File createAnew(const std::string& path) {
  ::unlink(path.c_str());
  // O_EXCL refuses a file that has turned up since the unlink, and 0600 keeps the backup to its
  // owner.
  return {path, O_WRONLY | O_CREAT | O_EXCL, 0600};
}

}  // namespace

// ---- Writing

BackupFile::Writer::Writer(const data::Profile& profile, const yul::crypto::KpCrypto& crypto,
                           std::string path)
    : path_(std::move(path)),
      cipher_(crypto, deriveKey(profile, crypto, currentVersion)),
      unfinished_(unfinishedPath(path_)),
      file_(createAnew(unfinished_.path())),
      stream_(std::make_unique<z_stream>()) {
  // Goes past the cipher, because the Reader needs the IV before it can decrypt. The version is
  // stored lowest byte first, so 1 becomes 1, 0, 0, 0.
  prv_append(std::string(magic) + std::string{char(currentVersion), 0, 0, 0} + cipher_.iv());
  if (deflateInit(stream_.get(), Z_BEST_COMPRESSION) != Z_OK) {
    throw backup_error("Could not initialize zlib");
  }
}

BackupFile::Writer::~Writer() {
  // Ending a stream midway, as when finish() was never reached, gives an error here. It is only
  // logged, as a destructor must not throw.
  if (const int result = deflateEnd(stream_.get())) {
    YUL_LOG(3) << logName << ": deflateEnd failed: (" << result
               << "): " << (stream_->msg ? stream_->msg : "");
  }
}

// Zlib may hold the text back to compress it better, so a write need not add anything to the file.
void BackupFile::Writer::write(std::string_view text) { prv_deflate(text, Z_NO_FLUSH); }

void BackupFile::Writer::finish() try {
  prv_deflate({}, Z_FINISH);
  // The data must be on disk before the rename, or a crash could leave the final name on an
  // incomplete file.
  if (!yul::os::fsync(file_.descriptor())) fail("Failed to write to file: ");
  if (!yul::os::closeNoIntr(file_.release())) fail("Failed to close file: ");
  if (std::rename(unfinished_.path().c_str(), path_.c_str())) throw yul::os::system_error(errno);
  unfinished_.release();
  const auto folder = std::filesystem::path(path_).parent_path();
  // Syncing the folder makes the rename itself last through a crash. A failure is ignored, as the
  // backup is already in place.
  const yul::os::Descriptor entry(::open(folder.c_str(), O_RDONLY | O_CLOEXEC));
  if (entry.descriptor() >= 0) yul::os::fsync(entry.descriptor());
} catch (const std::runtime_error& error) {
  YUL_LOG(2) << logName << ": Backup file failed to close: " << error.what();
  throw;
}

// Until zlib has taken all of the text, and has no more to give.
void BackupFile::Writer::prv_deflate(std::string_view text, int flush) {
  z_stream& stream = *stream_;
  stream.next_in = reinterpret_cast<const Bytef*>(text.data());
  stream.avail_in = text.size();
  char buffer[bufferSize];
  std::string encrypted;
  do {
    stream.next_out = reinterpret_cast<Bytef*>(buffer);
    stream.avail_out = sizeof buffer;
    if (const int result = deflate(&stream, flush); result == Z_STREAM_ERROR) {
      throw backup_error("Deflate failed: " + std::to_string(result));
    }
    // Nothing came out, so there is nothing to encrypt. This also ends the loop when the last
    // output filled the buffer exactly. Of 20000 bytes, 16384 come first, then 3616, and the room
    // left over ends it.
    if (stream.avail_out == sizeof buffer) break;
    encrypted.clear();
    cipher_.encrypt({buffer, sizeof buffer - stream.avail_out}, encrypted);
    prv_append(encrypted);
  } while (stream.avail_out == 0);
}

void BackupFile::Writer::prv_append(std::string_view bytes) {
  while (!bytes.empty()) {
    // A write may take only part of the bytes, so the rest is tried again.
    const auto count =
        yul::os::retry([&] { return ::write(file_.descriptor(), bytes.data(), bytes.size()); });
    if (count <= 0) fail("Failed to write to file: ");
    bytes.remove_prefix(count);
  }
}

// ---- Reading

BackupFile::Reader::Reader(const data::Profile& profile, const yul::crypto::KpCrypto& crypto,
                           const std::string& path)
    : file_(path, O_RDONLY | O_NONBLOCK), stream_(std::make_unique<z_stream>()) {
  if (const std::string seen = prv_readHeader(magic.size(), "magic"); seen != magic) {
    YUL_LOG(2) << logName << ": Saw magic number \"" << seen << "\" when expecting \"" << magic
               << '"';
    throw backup_error("Invalid magic number");
  }
  std::uint32_t version = 0;
  // Undoes the Writer's byte order with shifts of 0, 8, 16 and 24: the bytes 1, 0, 0, 0 give 1.
  // The unsigned type keeps bytes above 127 from turning negative.
  for (int shift = 0; const unsigned char byte : prv_readHeader(4, "version")) {
    version |= std::uint32_t{byte} << std::exchange(shift, shift + 8);
  }
  std::string iv = prv_readHeader(ivSize, "IV");
  cipher_.emplace(crypto, deriveKey(profile, crypto, version), std::move(iv));
  if (struct stat status; ::fstat(file_.descriptor(), &status) == 0) {
    YUL_LOG(5) << logName << ": Restoring " << status.st_size << " bytes";
  }
  // Stays last, because the destructor doesn't run when a constructor throws, and zlib's state
  // would then leak.
  if (inflateInit(stream_.get()) != Z_OK) throw backup_error("Could not initialize zlib");
}

BackupFile::Reader::~Reader() { inflateEnd(stream_.get()); }

std::string BackupFile::Reader::prv_readHeader(std::size_t size, const char* field) {
  std::string bytes;
  if (yul::string::readExactly(file_, bytes, size)) return bytes;
  throw backup_error(std::string("Could not read ") + field);
}

// Replaces text with up to count bytes, and gives fewer only once the stream or the file has
// ended. As result_ outlives the call, reading on after the end returns 0.
std::size_t BackupFile::Reader::read(std::string& text, std::size_t count) {
  if (count > 0x1FFFFFFE) {
    throw backup_error("Invalid read size specified. Too much memory required");
  }
  text.resize(count);
  z_stream& stream = *stream_;
  stream.next_out = reinterpret_cast<Bytef*>(text.data());
  stream.avail_out = count;
  // Without further input zlib may still have output; Z_BUF_ERROR says that it has none.
  while (stream.avail_out && result_ == Z_OK) {
    // Only when all input is used up, since prv_fill replaces the buffer that next_in points into.
    if (!stream.avail_in) prv_fill();
    result_ = inflate(&stream, Z_SYNC_FLUSH);
  }
  if (result_ != Z_OK && result_ != Z_STREAM_END && result_ != Z_BUF_ERROR) {
    YUL_LOG(2) << logName << ": Compression error: " << result_;
    throw backup_error("Decompression error when reading backup file");
  }
  text.resize(count - stream.avail_out);
  return text.size();
}

// A file that can't be read on counts as ended.
void BackupFile::Reader::prv_fill() {
  char buffer[bufferSize];
  const auto count =
      yul::os::retry([&] { return ::read(file_.descriptor(), buffer, sizeof buffer); });
  // Leaves avail_in at 0, so inflate reports Z_BUF_ERROR once it has no output left, and read()
  // takes that as the end.
  if (count <= 0) return;
  input_.clear();
  // These pieces are cut by file reads, not where the Writer cut its own, so decryption has to
  // carry on across calls.
  cipher_->decrypt({buffer, static_cast<std::size_t>(count)}, input_);
  // Zlib keeps this pointer between reads, which is why input_ is a member and not a local.
  stream_->next_in = reinterpret_cast<const Bytef*>(input_.data());
  stream_->avail_in = input_.size();
}

}  // namespace kmx::core
