#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/os/file.h"
#include "runtime/os/unlinker.h"
#include "security/sym_cipher.h"
#include "services/backup/backup_error.h"

struct z_stream_s;

namespace kmx::data {
class Profile;
}

namespace kmx::core {

// The container of a backup, written and read in pieces:
//
//   "KMX!", the version (4 bytes, little-endian), an IV (16 bytes),
//   the document as a zlib stream, under AES-256 in counter mode
//
// The key comes from the account's registration key. There is no tag: a wrong key or damage shows
// as an error of decompression. All of it throws backup_error, yul::os::system_error or
// crypto_error.
struct BackupFile {
  class Writer {
   public:
    // What lies at the path stays until finish(), and for good without it.
    Writer(const data::Profile& profile, const yul::crypto::KpCrypto& crypto, std::string path);
    ~Writer();

    void write(std::string_view text);
    void finish();  // the file is on the disk, whole, when this returns

   private:
    void prv_deflate(std::string_view text, int flush);
    void prv_append(std::string_view bytes);

    const std::string path_;
    yul::crypto::SymCipher cipher_;
    yul::os::Unlinker unfinished_;
    yul::os::File file_;
    const std::unique_ptr<z_stream_s> stream_;
  };

  class Reader {
   public:
    Reader(const data::Profile& profile, const yul::crypto::KpCrypto& crypto,
           const std::string& path);
    ~Reader();

    // Replaces the text with the next bytes of the document; fewer than asked for are the last.
    std::size_t read(std::string& text, std::size_t count);

   private:
    std::string prv_readHeader(std::size_t size, const char* field);
    void prv_fill();

    yul::os::File file_;
    std::optional<yul::crypto::SymCipher> cipher_;
    const std::unique_ptr<z_stream_s> stream_;
    std::string input_;  // decrypted; the stream points into it
    int result_ = 0;     // zlib's latest
  };

  static std::string unfinishedPath(const std::string& path) { return path + ".tmp"; }
};

}  // namespace kmx::core
