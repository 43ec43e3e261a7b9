/*
 * Hashes prefixes of one buffer in pieces and compares them with OpenSSL's digest, to catch errors
 * in how bytes are carried over between updates.
 */
#include "security/sha1.h"

#include <gtest/gtest.h>
#include <openssl/sha.h>

namespace yul::crypto {
namespace {

// Every length around the ends of blocks, in pieces of every size, against another implementation.
TEST(Sha1, IsTheSameInOnePieceAndInMany) {
  std::string data;
  // The 200 bytes all differ, so a lost or swapped one changes the digest.
  for (int i = 0; i < 200; ++i) data += static_cast<char>(i * 7 + 3);
  for (std::size_t length = 0; length <= data.size(); ++length) {
    std::string expected(SHA_DIGEST_LENGTH, '\0');
    SHA1(reinterpret_cast<const unsigned char*>(data.data()), length,
         reinterpret_cast<unsigned char*>(expected.data()));
    Sha1 hash;
    // One object serves all six rounds, which also tests that final starts it anew.
    for (const std::size_t piece : {1, 13, 63, 64, 65, 200}) {
      for (std::size_t at = 0; at < length; at += piece) {
        hash.update(std::string_view(data).substr(at, std::min(piece, length - at)));
      }
      // The text in front shows that final appends.
      std::string out = "before";
      hash.final(out);
      EXPECT_EQ(out, "before" + expected) << "length " << length << " in pieces of " << piece;
    }
  }
}

}  // namespace
}  // namespace yul::crypto
