/*
 * Lets tests compare the toolkit's RSA with libcrypto's. The Rsa fixture calls the registered
 * provider's entries and keeps one set of parameters with a private and a public key; start() or
 * generate() must come before the other operations. Key numbers travel between the two sides as a
 * Numbers array: get() reads them from the toolkit, OpensslKey takes them over, and set() brings
 * them back. Signing and verifying work on digests, which Hash makes from messages.
 */
#pragma once

#include <gmock/gmock.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include "security/toolkit/register.h"
#include "testing/bignum.h"
#include "testing/toolkit.h"

namespace testing {

using qe::RsaEntries;
using qe::u32;
using qe::u8;

// The order is shared by Numbers and by the parameter names in OpensslKey, so a change here needs
// the same change there. count stays last, as it gives the size of the arrays.
enum Number { e, n, d, p, q, dp, dq, qinv, count };
using Numbers = std::array<Bytes, count>;

// The bytes are read as a big-endian number: 01 00 01 gives 65537. No bytes at all give zero.
inline Bignum numberOf(const Bytes& bytes) {
  Bignum number;
  BN_bin2bn(bytes.data(), bytes.size(), number.get());
  return number;
}

// A row ties libcrypto's digest to the toolkit's id for the same hash and to its PSS functions.
// These are pointers to members, not functions, so the table needs no context; the fixture applies
// them to whichever provider is registered at the time of the call.
inline constexpr struct Hash {
  const EVP_MD* (*md)();
  u32 id;
  RsaEntries::PssSign* RsaEntries::*pssSign;
  RsaEntries::PssVerify* RsaEntries::*pssVerify;

  Bytes digest(const Bytes& message) const {
    Bytes digest(EVP_MD_get_size(md()));
    EVP_Digest(message.data(), message.size(), digest.data(), nullptr, md(), nullptr);
    return digest;
  }
} hashes[] = {
    {EVP_sha1, 0, &RsaEntries::pssSha1NoHashSign, &RsaEntries::pssSha1NoHashVerify},
    {EVP_sha224, 3, &RsaEntries::pssSha224NoHashSign, &RsaEntries::pssSha224NoHashVerify},
    {EVP_sha256, 4, &RsaEntries::pssSha256NoHashSign, &RsaEntries::pssSha256NoHashVerify},
    {EVP_sha384, 5, &RsaEntries::pssSha384NoHashSign, &RsaEntries::pssSha384NoHashVerify},
    {EVP_sha512, 6, &RsaEntries::pssSha512NoHashSign, &RsaEntries::pssSha512NoHashVerify},
};

// A key pair of the toolkit's in libcrypto's hands.
class OpensslKey {
 public:
  explicit OpensslKey(const Numbers& numbers) {
    constexpr const char* names[] = {
        OSSL_PKEY_PARAM_RSA_E,         OSSL_PKEY_PARAM_RSA_N,
        OSSL_PKEY_PARAM_RSA_D,         OSSL_PKEY_PARAM_RSA_FACTOR1,
        OSSL_PKEY_PARAM_RSA_FACTOR2,   OSSL_PKEY_PARAM_RSA_EXPONENT1,
        OSSL_PKEY_PARAM_RSA_EXPONENT2, OSSL_PKEY_PARAM_RSA_COEFFICIENT1};
    OSSL_PARAM_BLD* const builder = OSSL_PARAM_BLD_new();
    // The builder keeps only pointers to the numbers, so they must live until
    // OSSL_PARAM_BLD_to_param has copied them.
    std::vector<Bignum> values;
    for (const Bytes& number : numbers) values.push_back(numberOf(number));
    for (u32 i = 0; i < count; ++i) OSSL_PARAM_BLD_push_BN(builder, names[i], values[i].get());
    OSSL_PARAM* const params = OSSL_PARAM_BLD_to_param(builder);
    EVP_PKEY_CTX* const ctx = EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr);
    EVP_PKEY_fromdata_init(ctx);
    EVP_PKEY_fromdata(ctx, &key_, EVP_PKEY_KEYPAIR, params);
    EVP_PKEY_CTX_free(ctx);
    OSSL_PARAM_free(params);
    OSSL_PARAM_BLD_free(builder);
  }
  ~OpensslKey() { EVP_PKEY_free(key_); }
  // The destructor frees key_, so a copy would free it a second time.
  OpensslKey(const OpensslKey&) = delete;
  OpensslKey& operator=(const OpensslKey&) = delete;

  bool isSound() const {
    // The check needs a context but no init call, hence the null init and the zero padding.
    const Operation check(key_, nullptr, 0);
    return EVP_PKEY_check(check.ctx) == 1;
  }
  Bytes encrypt(int padding, const Bytes& message) const {
    return run(Operation(key_, EVP_PKEY_encrypt_init, padding), EVP_PKEY_encrypt, message);
  }
  Bytes decrypt(int padding, const Bytes& input) const {
    return run(Operation(key_, EVP_PKEY_decrypt_init, padding), EVP_PKEY_decrypt, input);
  }
  // The input is a digest that has already been made: EVP_PKEY_sign doesn't hash. The salt length
  // has an effect with PSS padding only.
  Bytes sign(int padding, const Hash& hash, int salt, const Bytes& digest) const {
    const Operation operation(key_, EVP_PKEY_sign_init, padding, &hash, salt);
    return run(operation, EVP_PKEY_sign, digest);
  }
  bool verify(int padding, const Hash& hash, int salt, const Bytes& digest,
              const Bytes& signature) const {
    const Operation operation(key_, EVP_PKEY_verify_init, padding, &hash, salt);
    // A signature that doesn't match gives 0 and other failures may give negative values;
    // comparing with 1 makes both false.
    return EVP_PKEY_verify(operation.ctx, signature.data(), signature.size(), digest.data(),
                           digest.size()) == 1;
  }

 private:
  // Holds the context of one call. The init function runs first because it sets the kind of
  // operation that the padding, digest and salt settings apply to.
  struct Operation {
    Operation(EVP_PKEY* key, int (*init)(EVP_PKEY_CTX*), int padding, const Hash* hash = nullptr,
              int salt = 0)
        : ctx(EVP_PKEY_CTX_new(key, nullptr)) {
      if (init) init(ctx);
      if (padding) EVP_PKEY_CTX_set_rsa_padding(ctx, padding);
      if (hash) EVP_PKEY_CTX_set_signature_md(ctx, hash->md());
      if (padding == RSA_PKCS1_PSS_PADDING) EVP_PKEY_CTX_set_rsa_pss_saltlen(ctx, salt);
    }
    ~Operation() { EVP_PKEY_CTX_free(ctx); }
    EVP_PKEY_CTX* const ctx;
  };

  template <class Run>
  static Bytes run(const Operation& operation, Run run, const Bytes& input) {
    // The call without an output gives the most room that the result can take, and the second
    // gives its true length. Decrypting 3 bytes with a 2048-bit key and PKCS #1 padding first asks
    // for 256 bytes and then reports 3, so the output is cut to fit.
    size_t size = 0;
    run(operation.ctx, nullptr, &size, input.data(), input.size());
    Bytes output(size);
    EXPECT_EQ(run(operation.ctx, output.data(), &size, input.data(), input.size()), 1);
    output.resize(size);
    return output;
  }

  EVP_PKEY* key_ = nullptr;
};

// Calls the RSA provider that is registered; it begins with the one that doesn't blind.
class Rsa : public Test {
 protected:
  Rsa() { qe_RegisterKpRSA(ctx_); }
  ~Rsa() override { clear(); }

  // The keys go before the parameters, which their destruction still needs. The entries get the
  // pointers' addresses, and clear() counts on finding null there afterwards, since the destructor
  // runs it again after any earlier call.
  void clear() {
    if (private_) rsa().keyDestroy(params_, &private_, nullptr, ctx_);
    if (public_) rsa().keyDestroy(params_, nullptr, &public_, ctx_);
    if (params_) rsa().paramsDestroy(&params_, ctx_);
  }
  const RsaEntries& rsa() const { return ctx_->rsa; }

  void start(u32 bits) {
    clear();
    ASSERT_EQ(rsa().paramsCreate(bits, &rng_, nullptr, &params_, ctx_), 0);
  }
  // Without an exponent the provider gets length 0 and a null pointer.
  void generate(u32 bits, const Bytes& exponent = {}) {
    start(bits);
    const u8* const e = exponent.empty() ? nullptr : exponent.data();
    ASSERT_EQ(rsa().keyGen(params_, exponent.size(), e, &private_, &public_, ctx_), 0);
  }
  // Numbers that are empty aren't given.
  u32 set(const Numbers& key, bool withPrivate = true, bool withPublic = true) {
    // The code is returned, not checked, so a test can also offer numbers that should be refused.
    // A null in place of a key's address asks for no key of that kind. params_ must exist already.
    const auto at = [&](Number i) { return key[i].empty() ? nullptr : key[i].data(); };
    return rsa().keySet(params_, key[e].size(), at(e), key[n].size(), at(n), key[d].size(), at(d),
                        key[p].size(), at(p), key[q].size(), at(q), key[dp].size(), at(dp),
                        key[dq].size(), at(dq), key[qinv].size(), at(qinv),
                        withPrivate ? &private_ : nullptr, withPublic ? &public_ : nullptr, ctx_);
  }
  Numbers get() {
    std::array<u32, count> sizes{};
    Numbers key;
    // Runs twice with the same arguments: first with empty buffers and zero lengths, to learn the
    // lengths, then with buffers resized to them. The pointers are taken afresh in each call,
    // because resizing moves the data.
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

  // Calls an operation whose last arguments are the output's length and the output: asks for the
  // length first, then checks that nothing is written behind it.
  template <class Operation, class... Arguments>
  Bytes call(Operation operation, Arguments... arguments) {
    u32 length = 0;
    EXPECT_EQ(operation(params_, arguments..., &length, nullptr, ctx_), 0);
    // The buffer has one byte more than was asked for: with a length of 256, byte 256 must still
    // be 0xEE after the call. The final resize drops that byte and also shortens the output if the
    // second call reported less, as decryption can.
    Bytes output(length + 1, 0xEE);
    EXPECT_EQ(operation(params_, arguments..., &length, output.data(), ctx_), 0);
    EXPECT_EQ(output.back(), 0xEE);
    output.resize(length);
    return output;
  }
  Bytes encrypt(const Bytes& message) {
    return call(rsa().pkcs1v15Enc, public_, message.size(), message.data());
  }
  Bytes decrypt(const Bytes& input) {
    return call(rsa().pkcs1v15Dec, private_, input.size(), input.data());
  }
  Bytes encryptOaep(const Bytes& message, const Bytes& label = {}) {
    return call(rsa().pkcs1v21Sha1Encrypt, public_, label.size(), label.data(), message.size(),
                message.data());
  }
  Bytes decryptOaep(const Bytes& input, const Bytes& label = {}) {
    return call(rsa().pkcs1v21Sha1Decrypt, private_, label.size(), label.data(), input.size(),
                input.data());
  }
  Bytes sign(const Hash& hash, const Bytes& digest) {
    return call(rsa().pkcs1v15NoHashSign, private_, hash.id, digest.size(), digest.data());
  }
  bool verify(const Hash& hash, const Bytes& digest, const Bytes& signature) {
    // 9 is neither answer, so a provider that leaves valid alone is noticed. If code is 0, valid
    // may be 0 or 1; with any other code, !code is 0 and valid must be 0 too.
    u32 valid = 9;
    const u32 code =
        rsa().pkcs1v15NoHashVerify(params_, public_, hash.id, digest.size(), digest.data(),
                                   signature.size(), signature.data(), &valid, ctx_);
    EXPECT_LE(valid, !code);
    return valid;
  }
  Bytes signPss(const Hash& hash, u32 salt, const Bytes& digest) {
    // No digest length is passed, so the digest must have the size that belongs to this hash.
    return call(rsa().*hash.pssSign, private_, digest.data(), salt);
  }
  bool verifyPss(const Hash& hash, u32 salt, const Bytes& digest, const Bytes& signature) {
    u32 valid = 9;
    // Unlike in verify(), the code must be 0 even for a signature that doesn't match; the answer
    // is in valid alone.
    EXPECT_EQ((rsa().*hash.pssVerify)(params_, public_, digest.data(), salt, signature.size(),
                                      signature.data(), &valid, ctx_),
              0);
    return valid;
  }

  Bytes random(size_t size) { return randomBytes(random_, size); }

  WatchedContext ctx_;
  TestRng rng_;
  // The fixed seed gives each test the same sequence of bytes, so a failure can be repeated.
  std::mt19937 random_{1};
  qe::RsaParams* params_ = nullptr;
  qe::RsaPrivateKey* private_ = nullptr;
  qe::RsaPublicKey* public_ = nullptr;
};

}  // namespace testing
