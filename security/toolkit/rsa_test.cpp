#include <gmock/gmock.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <cstring>
#include <map>

#include "security/toolkit/register.h"
#include "security/toolkit/rsa_vectors.h"
#include "testing/bignum.h"

using namespace testing;
using qe::u32;
using qe::u8;
using Bytes = std::vector<u8>;

namespace {

Bytes bytesOf(std::string_view hex) {
  Bytes bytes(hex.size() / 2);
  size_t length;
  if (!hex.empty()) {
    OPENSSL_hexstr2buf_ex(bytes.data(), bytes.size(), &length, std::string(hex).c_str(), '\0');
  }
  return bytes;
}

Bignum numberOf(const Bytes& bytes) {
  Bignum number;
  BN_bin2bn(bytes.data(), bytes.size(), number.get());
  return number;
}

// Random bytes that repeat from run to run, after those that a test wants first.
struct TestRng : qe::Rng {
  struct State : qe::RngState {
    Bytes next;
    std::mt19937 random{1};
  } state;

  TestRng() : qe::Rng{} {
    type = qe::typeRng;
    active = &state;
    generate = [](qe::RngState* object, u32, const u8*, u32 length, u8* output, qe::Context*) {
      auto& state = static_cast<State&>(*object);
      for (u32 i = 0; i < length; ++i) {
        if (state.next.empty()) {
          output[i] = state.random();
        } else {
          output[i] = state.next.front();
          state.next.erase(state.next.begin());
        }
      }
      return u32{0};
    };
  }
};

// Memory that is checked when it is released: all of it must have been wiped by then.
class WatchedMemory {
 public:
  ~WatchedMemory() { EXPECT_THAT(sizes_, IsEmpty()); }

  void* allocate(u32 size) {
    if (failAfter_ && !--failAfter_) return nullptr;
    void* const memory = std::malloc(size);
    sizes_[memory] = size;
    return memory;
  }
  void release(void* memory) {
    if (!memory) return;
    const auto block = sizes_.extract(memory);
    ASSERT_FALSE(block.empty());
    const auto* const bytes = static_cast<const u8*>(memory);
    EXPECT_TRUE(std::all_of(bytes, bytes + block.mapped(), [](u8 byte) { return !byte; }));
    std::free(memory);
  }
  // The allocation of this number from now on finds no memory.
  void failAt(u32 count) { failAfter_ = count; }

 private:
  std::map<void*, u32> sizes_;
  u32 failAfter_ = 0;
};

// A key as libcrypto holds it.
using OpensslKey = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

enum Number { e, n, d, p, q, dp, dq, qinv, count };
using Numbers = std::array<Bytes, count>;

class Rsa : public Test {
 protected:
  Rsa() {
    using Memory = WatchedMemory;
    qe_GlobalCtxCreate(
        [](u32 size, void* memory) { return static_cast<Memory*>(memory)->allocate(size); },
        [](void* block, void* memory) { static_cast<Memory*>(memory)->release(block); },
        [](void* to, const void* from, u32 length, void*) { std::memcpy(to, from, length); },
        [](const void* a, const void* b, u32 length, void*) { return std::memcmp(a, b, length); },
        [](void* to, int value, u32 length, void*) { std::memset(to, value, length); },
        [](void*) { return time_t{0}; }, &memory_, &ctx_);
    qe_RegisterKpRSA(ctx_);
  }
  ~Rsa() override {
    clear();
    qe_GlobalCtxDestroy(&ctx_);
  }

  void clear() {
    if (private_) rsa().keyDestroy(params_, &private_, nullptr, ctx_);
    if (public_) rsa().keyDestroy(params_, nullptr, &public_, ctx_);
    if (params_) rsa().paramsDestroy(&params_, ctx_);
  }
  const qe::RsaEntries& rsa() const { return ctx_->rsa; }

  void start(u32 bits) {
    clear();
    ASSERT_EQ(rsa().paramsCreate(bits, &rng_, nullptr, &params_, ctx_), 0);
  }
  void generate(u32 bits) {
    start(bits);
    ASSERT_EQ(rsa().keyGen(params_, 0, nullptr, &private_, &public_, ctx_), 0);
  }
  // Without the numbers that are empty.
  u32 set(const Numbers& key, bool withPrivate = true, bool withPublic = true) {
    const auto at = [&](Number i) { return key[i].empty() ? nullptr : key[i].data(); };
    return rsa().keySet(params_, key[e].size(), at(e), key[n].size(), at(n), key[d].size(), at(d),
                        key[p].size(), at(p), key[q].size(), at(q), key[dp].size(), at(dp),
                        key[dq].size(), at(dq), key[qinv].size(), at(qinv),
                        withPrivate ? &private_ : nullptr, withPublic ? &public_ : nullptr, ctx_);
  }
  Numbers get() {
    std::array<u32, count> sizes{};
    Numbers key;
    const auto read = [&] {
      return rsa().keyGetV2(params_, private_, public_, &sizes[e], key[e].data(), &sizes[n],
                            key[n].data(), &sizes[d], key[d].data(), &sizes[p], key[p].data(),
                            &sizes[q], key[q].data(), &sizes[dp], key[dp].data(), &sizes[dq],
                            key[dq].data(), &sizes[qinv], key[qinv].data(), ctx_);
    };
    EXPECT_EQ(read(), 0);
    for (u32 i = 0; i < count; ++i) key[i].resize(sizes[i]);
    EXPECT_EQ(read(), 0);
    return key;
  }

  // Calls an operation whose last arguments are the output's length and the output, and checks
  // that it respects the length.
  template <class Operation, class... Arguments>
  Bytes call(Operation operation, Arguments... arguments) {
    u32 length = 0;
    EXPECT_EQ(operation(params_, arguments..., &length, nullptr, ctx_), 0);
    Bytes output(length + 1, 0xEE);
    EXPECT_EQ(operation(params_, arguments..., &length, output.data(), ctx_), 0);
    EXPECT_EQ(output.back(), 0xEE);
    output.resize(length);
    return output;
  }

  WatchedMemory memory_;
  qe::Context* ctx_ = nullptr;
  TestRng rng_;
  qe::RsaParams* params_ = nullptr;
  qe::RsaPrivateKey* private_ = nullptr;
  qe::RsaPublicKey* public_ = nullptr;
};

Bytes digestOf(const EVP_MD* md, const Bytes& message) {
  Bytes digest(EVP_MD_get_size(md));
  EVP_Digest(message.data(), message.size(), digest.data(), nullptr, md, nullptr);
  return digest;
}

TEST_F(Rsa, ReproducesPublishedExamples) {
  for (const auto blinding : {false, true}) {
    (blinding ? qe_RegisterKpRSABlinding : qe_RegisterKpRSA)(ctx_);
    for (const auto& vector : rsa_vectors::vectors) {
      Numbers key;
      key[n] = bytesOf(vector.n);
      key[d] = bytesOf(vector.d);
      const Bytes message = bytesOf(vector.message), result = bytesOf(vector.result);
      start(numberOf(key[n]).bits());
      ASSERT_EQ(set(key), 0);
      rng_.state.next = bytesOf(vector.random);
      const Bytes digest = digestOf(EVP_sha1(), message);
      u32 valid = 0;
      switch (vector.scheme) {
        case rsa_vectors::oaep:
          EXPECT_EQ(
              call(rsa().pkcs1v21Sha1Encrypt, public_, 0, nullptr, message.size(), message.data()),
              result);
          EXPECT_EQ(
              call(rsa().pkcs1v21Sha1Decrypt, private_, 0, nullptr, result.size(), result.data()),
              message);
          break;
        case rsa_vectors::encrypt:
          EXPECT_EQ(call(rsa().pkcs1v15Enc, public_, message.size(), message.data()), result);
          EXPECT_EQ(call(rsa().pkcs1v15Dec, private_, result.size(), result.data()), message);
          break;
        case rsa_vectors::pss:
          EXPECT_EQ(call(rsa().pssSha1NoHashSign, private_, digest.data(), 20), result);
          EXPECT_EQ(rsa().pssSha1NoHashVerify(params_, public_, digest.data(), 20, result.size(),
                                              result.data(), &valid, ctx_),
                    0);
          EXPECT_TRUE(valid);
          break;
        case rsa_vectors::sign:
          EXPECT_EQ(call(rsa().pkcs1v15NoHashSign, private_, 0, digest.size(), digest.data()),
                    result);
          EXPECT_EQ(rsa().pkcs1v15NoHashVerify(params_, public_, 0, digest.size(), digest.data(),
                                               result.size(), result.data(), &valid, ctx_),
                    0);
          EXPECT_TRUE(valid);
      }
    }
  }
}

}  // namespace
