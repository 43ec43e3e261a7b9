#include <gmock/gmock.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include "security/toolkit/register.h"
#include "security/toolkit/rsa_vectors.h"
#include "testing/bignum.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;
using qe::u8;

namespace {

Bignum numberOf(const Bytes& bytes) {
  Bignum number;
  BN_bin2bn(bytes.data(), bytes.size(), number.get());
  return number;
}

// A key as libcrypto holds it.
using OpensslKey = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

enum Number { e, n, d, p, q, dp, dq, qinv, count };
using Numbers = std::array<Bytes, count>;

class Rsa : public Test {
 protected:
  Rsa() { qe_RegisterKpRSA(ctx_); }
  ~Rsa() override { clear(); }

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

  WatchedContext ctx_;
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
