#define OPENSSL_SUPPRESS_DEPRECATED  // the record must be copied like those of the other hashes
#include "platform/kpv/md5.h"

#include <openssl/md5.h>

#include "security/toolkit/hashes/hash_provider.h"

namespace qe {

namespace {

class Md5 : public HashCtx {
 public:
  static constexpr Type objectType = typeMd5;
  static constexpr u32 digestLength = MD5_DIGEST_LENGTH;

  void reset() {
    type = objectType;
    MD5_Init(&state_);
  }
  void update(u32 length, const u8* data) { MD5_Update(&state_, data, length); }
  void finish(u8* digest) { MD5_Final(digest, &state_); }

 private:
  MD5_CTX state_;
};

}  // namespace

constinit const HashEntries software::md5 = HashProvider<Md5>::entries;

}  // namespace qe
