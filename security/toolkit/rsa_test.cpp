/*
 * Tests the toolkit's RSA entries as they are found in a context after registration, with
 * libcrypto as the independent judge. Numbers is the common currency: the fixture reads a key out
 * of the toolkit with get() and puts one in with set(), and OpensslKey takes the same array to
 * build the matching libcrypto key. The fixture owns one set of parameters and at most one key
 * pair at a time; start() destroys the old ones before it creates new parameters, and generate()
 * or set() supplies the key. The helpers from encrypt() to verifyPss() work on that key, and the
 * tests call the entries directly where they expect a certain error code.
 */
#include <gmock/gmock.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <functional>

#include "security/toolkit/register.h"
#include "security/toolkit/rsa_vectors.h"
#include "testing/bignum.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::RsaEntries;
using qe::u32;
using qe::u8;

namespace {

// Indexes Numbers. OpensslKey's list of names and the short initialiser in SurvivesWithoutMemory
// rely on this order, with count as the array's size at the end.
enum Number { e, n, d, p, q, dp, dq, qinv, count };
using Numbers = std::array<Bytes, count>;

// Reads big-endian bytes. Leading zeros vanish, so {0, 17} equals {17}, and no bytes at all give
// zero.
Bignum numberOf(const Bytes& bytes) {
  Bignum number;
  BN_bin2bn(bytes.data(), bytes.size(), number.get());
  return number;
}

// What differs between the hashes, for libcrypto and for the toolkit. The PSS entries are held as
// pointers to members, not as functions, so that the table can be constant and still follow
// whichever provider is registered when signPss() or verifyPss() looks them up.
constexpr struct Hash {
  const EVP_MD* (*md)();
  // The toolkit's number of the hash, not its place in hashes: SHA-256 is hashes[2] but has 4.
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
  // Builds the key in three steps: parameters from the builder, a context for RSA, then the key
  // from both. The intermediate objects can go at the end, since key_ holds its own copies.
  explicit OpensslKey(const Numbers& numbers) {
    // In the order of Number, as the loop below pairs names and values by index.
    constexpr const char* names[] = {
        OSSL_PKEY_PARAM_RSA_E,         OSSL_PKEY_PARAM_RSA_N,
        OSSL_PKEY_PARAM_RSA_D,         OSSL_PKEY_PARAM_RSA_FACTOR1,
        OSSL_PKEY_PARAM_RSA_FACTOR2,   OSSL_PKEY_PARAM_RSA_EXPONENT1,
        OSSL_PKEY_PARAM_RSA_EXPONENT2, OSSL_PKEY_PARAM_RSA_COEFFICIENT1};
    OSSL_PARAM_BLD* const builder = OSSL_PARAM_BLD_new();
    // The builder keeps only pointers to the numbers until OSSL_PARAM_BLD_to_param() copies them,
    // so they have to live until then.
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
  OpensslKey(const OpensslKey&) = delete;
  OpensslKey& operator=(const OpensslKey&) = delete;

  // The check needs neither an init function nor a padding. It covers the primes and the numbers
  // derived from them, so it fails for a key whose parts don't belong together.
  bool isSound() const {
    const Operation check(key_, nullptr, 0);
    return EVP_PKEY_check(check.ctx) == 1;
  }
  Bytes encrypt(int padding, const Bytes& message) const {
    return run(Operation(key_, EVP_PKEY_encrypt_init, padding), EVP_PKEY_encrypt, message);
  }
  Bytes decrypt(int padding, const Bytes& input) const {
    return run(Operation(key_, EVP_PKEY_decrypt_init, padding), EVP_PKEY_decrypt, input);
  }
  Bytes sign(int padding, const Hash& hash, int salt, const Bytes& digest) const {
    const Operation operation(key_, EVP_PKEY_sign_init, padding, &hash, salt);
    return run(operation, EVP_PKEY_sign, digest);
  }
  // libcrypto returns 0 for a wrong signature and may return negative numbers for errors; both
  // count as false.
  bool verify(int padding, const Hash& hash, int salt, const Bytes& digest,
              const Bytes& signature) const {
    const Operation operation(key_, EVP_PKEY_verify_init, padding, &hash, salt);
    return EVP_PKEY_verify(operation.ctx, signature.data(), signature.size(), digest.data(),
                           digest.size()) == 1;
  }

 private:
  // Owns a context for one run of one operation. The order in the constructor matters: libcrypto
  // accepts settings only after the init call, and a salt length only once the padding is PSS.
  struct Operation {
    Operation(EVP_PKEY* key, int (*init)(EVP_PKEY_CTX*), int padding, const Hash* hash = nullptr,
              int salt = 0)
        : ctx(EVP_PKEY_CTX_new(key, nullptr)) {
      if (init) init(ctx);
      // 0 means none was asked for; RSA_NO_PADDING is 3 and does get set.
      if (padding) EVP_PKEY_CTX_set_rsa_padding(ctx, padding);
      if (hash) EVP_PKEY_CTX_set_signature_md(ctx, hash->md());
      if (padding == RSA_PKCS1_PSS_PADDING) EVP_PKEY_CTX_set_rsa_pss_saltlen(ctx, salt);
    }
    ~Operation() { EVP_PKEY_CTX_free(ctx); }
    EVP_PKEY_CTX* const ctx;
  };

  template <class Run>
  static Bytes run(const Operation& operation, Run run, const Bytes& input) {
    size_t size = 0;
    // Without an output it just reports the room needed, which may be more than the result takes;
    // a decrypted message, for one, is shorter than the modulus. Hence the second resize.
    run(operation.ctx, nullptr, &size, input.data(), input.size());
    Bytes output(size);
    EXPECT_EQ(run(operation.ctx, output.data(), &size, input.data(), input.size()), 1);
    output.resize(size);
    return output;
  }

  EVP_PKEY* key_ = nullptr;
};

// Holds the context, the generator and the toolkit's three handles for a test. The handles are
// plain pointers that clear() gives back, whether at the end or before the next start().
class Rsa : public Test {
 protected:
  Rsa() { qe_RegisterKpRSA(ctx_); }
  ~Rsa() override { clear(); }

  // The keys go first because destroying them takes params_. Each handle is tested, as the entries
  // refuse null ones with a code, and there may be just a public or just a private key. The calls
  // get the pointers' addresses and have to null them, or the next clear() would destroy them
  // again.
  void clear() {
    if (private_) rsa().keyDestroy(params_, &private_, nullptr, ctx_);
    if (public_) rsa().keyDestroy(params_, nullptr, &public_, ctx_);
    if (params_) rsa().paramsDestroy(&params_, ctx_);
  }
  // Looked up in the context at each call, so registering another provider takes effect at once,
  // also for keys that already exist.
  const RsaEntries& rsa() const { return ctx_->rsa; }

  // The generator is handed over by address, so rng_ has to outlive params_; the destructor sees
  // to that by clearing first.
  void start(u32 bits) {
    clear();
    ASSERT_EQ(rsa().paramsCreate(bits, &rng_, nullptr, &params_, ctx_), 0);
  }
  // Without an exponent it passes length 0 and null, and the toolkit takes 65537.
  void generate(u32 bits, const Bytes& exponent = {}) {
    start(bits);
    const u8* const e = exponent.empty() ? nullptr : exponent.data();
    ASSERT_EQ(rsa().keyGen(params_, exponent.size(), e, &private_, &public_, ctx_), 0);
  }
  // Numbers that are empty aren't given.
  u32 set(const Numbers& key, bool withPrivate = true, bool withPublic = true) {
    // An empty vector's data() need not be null, so absence is spelled out.
    const auto at = [&](Number i) { return key[i].empty() ? nullptr : key[i].data(); };
    // Returns the code instead of asserting success, as several tests want a refusal. The flags
    // leave out a half of the pair by passing null for its handle.
    return rsa().keySet(params_, key[e].size(), at(e), key[n].size(), at(n), key[d].size(), at(d),
                        key[p].size(), at(p), key[q].size(), at(q), key[dp].size(), at(dp),
                        key[dq].size(), at(dq), key[qinv].size(), at(qinv),
                        withPrivate ? &private_ : nullptr, withPublic ? &public_ : nullptr, ctx_);
  }
  // Reads twice: the first pass has no room to offer and fetches the sizes, the second fills
  // buffers of just these sizes. read() takes each data() anew, because resize() has moved the
  // buffers in between. A number the key doesn't hold comes back empty.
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

  // Calls an operation whose last arguments are the output's length and the output: asks for the
  // length first, then checks that nothing is written behind it.
  template <class Operation, class... Arguments>
  Bytes call(Operation operation, Arguments... arguments) {
    u32 length = 0;
    EXPECT_EQ(operation(params_, arguments..., &length, nullptr, ctx_), 0);
    // The entry is told length without the extra byte, so one that writes a byte too many
    // overwrites the 0xEE.
    Bytes output(length + 1, 0xEE);
    EXPECT_EQ(operation(params_, arguments..., &length, output.data(), ctx_), 0);
    EXPECT_EQ(output.back(), 0xEE);
    // Takes the length as the second call left it, which cuts off the extra byte and whatever a
    // decryption didn't use.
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
    // 9 is neither answer. If the code is 0, valid has to be 0 or 1; with an error !code is 0, so
    // valid must have been reset to 0. An entry that forgot to write it fails either way.
    u32 valid = 9;
    const u32 code =
        rsa().pkcs1v15NoHashVerify(params_, public_, hash.id, digest.size(), digest.data(),
                                   signature.size(), signature.data(), &valid, ctx_);
    EXPECT_LE(valid, !code);
    return valid;
  }
  // The entry takes no digest length, so digest must have the size that belongs to hash.
  Bytes signPss(const Hash& hash, u32 salt, const Bytes& digest) {
    return call(rsa().*hash.pssSign, private_, digest.data(), salt);
  }
  bool verifyPss(const Hash& hash, u32 salt, const Bytes& digest, const Bytes& signature) {
    u32 valid = 9;
    EXPECT_EQ((rsa().*hash.pssVerify)(params_, public_, digest.data(), salt, signature.size(),
                                      signature.data(), &valid, ctx_),
              0);
    return valid;
  }

  // random_ has a fixed seed, so the bytes are the same in each run as long as the calls keep
  // their order.
  Bytes random(size_t size) { return randomBytes(random_, size); }

  WatchedContext ctx_;
  TestRng rng_;
  std::mt19937 random_{1};
  qe::RsaParams* params_ = nullptr;
  qe::RsaPrivateKey* private_ = nullptr;
  qe::RsaPublicKey* public_ = nullptr;
};

TEST_F(Rsa, ReproducesPublishedExamples) {
  for (const auto registerProvider : {qe_RegisterKpRSA, qe_RegisterKpRSABlinding}) {
    // The key from the first pass still exists here in the second and is destroyed by start()
    // through the newly registered entries, so both providers must agree on the objects' form.
    registerProvider(ctx_);
    for (const auto& vector : rsa_vectors::vectors) {
      Numbers key;
      key[n] = bytesOf(vector.n);
      key[d] = bytesOf(vector.d);
      const Bytes message = bytesOf(vector.message), result = bytesOf(vector.result);
      start(numberOf(key[n]).bits());
      ASSERT_EQ(set(key), 0);
      rng_.state.next = bytesOf(vector.random);
      switch (vector.scheme) {
        case rsa_vectors::oaep:
          EXPECT_EQ(encryptOaep(message), result);
          EXPECT_EQ(decryptOaep(result), message);
          break;
        case rsa_vectors::encrypt:
          EXPECT_EQ(encrypt(message), result);
          EXPECT_EQ(decrypt(result), message);
          break;
        case rsa_vectors::pss:
          EXPECT_EQ(signPss(hashes[0], 20, hashes[0].digest(message)), result);
          break;
        case rsa_vectors::sign:
          EXPECT_EQ(sign(hashes[0], hashes[0].digest(message)), result);
      }
    }
  }
}

TEST_F(Rsa, VerifiesPublishedSignatures) {
  for (const auto& vector : rsa_vectors::signatures) {
    start(1024);
    Numbers key;
    key[e] = {0x10, 0x01};
    key[n] = bytesOf(vector.n);
    // Only the public half, which is all that verifying takes; private_ stays null.
    ASSERT_EQ(set(key, false), 0);
    const Hash& hash = hashes[vector.hash];
    const Bytes digest = hash.digest(bytesOf(vector.message));
    Bytes signature = bytesOf(vector.signature);
    // The vectors' PSS signatures have an empty salt, and the length has to match exactly.
    EXPECT_TRUE(vector.pss ? verifyPss(hash, 0, digest, signature)
                           : verify(hash, digest, signature));
    signature.back() ^= 1;
    EXPECT_FALSE(vector.pss ? verifyPss(hash, 0, digest, signature)
                            : verify(hash, digest, signature));
  }
}

TEST_F(Rsa, AgreesWithLibcrypto) {
  for (const u32 bits : {1024, 1025, 1039, 1536, 2048}) {
    (bits % 2 ? qe_RegisterKpRSABlinding : qe_RegisterKpRSA)(ctx_);
    generate(bits);
    const OpensslKey theirs(get());
    ASSERT_TRUE(theirs.isSound());
    const u32 k = (bits + 7) / 8;
    // 1039 bits and below get 200 rounds, the slower sizes 20.
    for (int round = 0; round < (bits < 1100 ? 200 : 20); ++round) {
      SCOPED_TRACE(std::to_string(bits) + ", round " + std::to_string(round));
      Bytes input = random(k);
      input[0] = 0;
      Bytes output(k);
      ASSERT_EQ(rsa().publicDecrypt(params_, public_, input.data(), output.data(), ctx_), 0);
      EXPECT_EQ(output, theirs.encrypt(RSA_NO_PADDING, input));
      ASSERT_EQ(rsa().privateEncrypt(params_, private_, output.data(), output.data(), ctx_), 0);
      EXPECT_EQ(output, input);

      // From empty up to k - 42 bytes, the longest that OAEP with SHA-1 takes and well within PKCS
      // #1 v1.5's k - 11.
      const Bytes message = random(random_() % (k - 41));
      EXPECT_EQ(theirs.decrypt(RSA_PKCS1_PADDING, encrypt(message)), message);
      EXPECT_EQ(decrypt(theirs.encrypt(RSA_PKCS1_PADDING, message)), message);
      EXPECT_EQ(theirs.decrypt(RSA_PKCS1_OAEP_PADDING, encryptOaep(message)), message);
      EXPECT_EQ(decryptOaep(theirs.encrypt(RSA_PKCS1_OAEP_PADDING, message)), message);

      const Hash& hash = hashes[random_() % std::size(hashes)];
      const Bytes digest = hash.digest(message);
      constexpr int pkcs1 = RSA_PKCS1_PADDING, pss = RSA_PKCS1_PSS_PADDING;
      EXPECT_EQ(sign(hash, digest), theirs.sign(pkcs1, hash, 0, digest));
      EXPECT_TRUE(verify(hash, digest, theirs.sign(pkcs1, hash, 0, digest)));
      // Up to k - digest - 3, for example 128 - 64 - 3 = 61 with SHA-512 at 1024 bits. One more
      // would still fit there, but not at 1025 bits, where the encoding is a byte shorter than the
      // modulus.
      const u32 salt = random_() % (k - digest.size() - 2);
      EXPECT_TRUE(theirs.verify(pss, hash, salt, digest, signPss(hash, salt, digest)));
      EXPECT_TRUE(verifyPss(hash, salt, digest, theirs.sign(pss, hash, salt, digest)));
    }
  }
}

TEST_F(Rsa, GeneratesKeysForAnExponent) {
  for (const Bytes& exponent : std::vector<Bytes>{{}, {3}, {0, 17}, {1, 0, 0, 0, 0, 0, 0, 0, 1}}) {
    generate(513, exponent);
    const Numbers key = get();
    const Bignum one = 1, p1 = numberOf(key[p]) - 1, q1 = numberOf(key[q]) - 1;
    const Bignum exponentNumber = exponent.empty() ? Bignum(65537) : numberOf(exponent);
    EXPECT_EQ(numberOf(key[e]), exponentNumber);
    EXPECT_EQ(numberOf(key[n]).bits(), 513);
    // The larger prime comes first, which settles the prime that each of dp, dq and qinv belongs
    // to.
    EXPECT_GT(BN_cmp(p1.get(), q1.get()), 0);
    EXPECT_EQ(numberOf(key[d]) * exponentNumber % (p1 * q1), one);
    EXPECT_TRUE(OpensslKey(key).isSound());
  }
  // No prime goes with an even exponent.
  const u8 even = 2;
  start(512);
  EXPECT_EQ(rsa().keyGen(params_, 1, &even, &private_, &public_, ctx_), 0xFE01);
  // After a failure both handles have to be null, or clear() would destroy something that was
  // never made.
  EXPECT_EQ(private_, nullptr);
  EXPECT_EQ(public_, nullptr);
}

TEST_F(Rsa, CompletesKeysFromWhatIsGiven) {
  generate(1024);
  const Numbers whole = get();
  // The cases that succeed give n with d, or n with both primes, dp and dq. What is missing is
  // derived, apart from d; dp without dq or d isn't enough.
  const struct {
    std::vector<Number> given;
    u32 code;
  } cases[] = {
      {{n, d}, 0},           {{e, n, d}, 0}, {{n, p, q, d}, 0},       {{n, p, q, dp, dq}, 0},
      {{n, p, q, dp, d}, 0}, {{n}, 0xE11E},  {{p, q, n, dp}, 0xE11E}, {{d, p, n}, 0},
      {{d}, 0xE11E},         {{}, 0xE11E},
  };
  for (const auto& c : cases) {
    start(1024);
    Numbers part;
    for (const Number number : c.given) part[number] = whole[number];
    ASSERT_EQ(set(part), c.code) << PrintToString(c.given);
    if (c.code) continue;
    Numbers key = get();
    if (part[d].empty()) key[d] = whole[d];  // isn't needed, so stays away
    EXPECT_EQ(key, whole) << PrintToString(c.given);
  }
  // The private key alone does without the modulus too.
  start(1024);
  Numbers part = whole;
  part[n].clear();
  ASSERT_EQ(set(part, true, false), 0);
  EXPECT_EQ(get(), whole);
  // The numbers belong to 1024 bits, so parameters for 1023 refuse each half.
  start(1023);
  EXPECT_EQ(set(part, true, false), 0xE704);
  EXPECT_EQ(set(whole, false), 0xE704);

  // A wrong exponent doesn't lead to the primes.
  start(1024);
  part = {};
  part[n] = whole[n];
  part[d] = whole[d];
  // Keeps d odd but off by 2, so e * d - 1 is no longer the multiple that the search for the
  // primes needs.
  part[d].back() ^= 2;
  EXPECT_EQ(set(part), 0xFC01);
  // With both 1, e * d - 1 is 0, which would be so for any modulus.
  part[d] = {1};
  part[e] = {1};
  EXPECT_EQ(set(part), 0xFC01);
}

TEST_F(Rsa, MovesKeysToOtherContexts) {
  generate(1024);
  const Numbers key = get();
  u32 length;
  ASSERT_EQ(rsa().keyPairExportData(params_, private_, public_, &length, nullptr, ctx_), 0);
  Bytes data(length);
  // After the refusal length must hold the needed size again, since the next call passes it on
  // unchanged.
  --length;
  EXPECT_EQ(rsa().keyPairExportData(params_, private_, public_, &length, data.data(), ctx_),
            0xE123);
  ASSERT_EQ(rsa().keyPairExportData(params_, private_, public_, &length, data.data(), ctx_), 0);
  EXPECT_EQ(length, 22 + 3 + 2 * 128 + 5 * 64);
  // Read big-endian, bytes 2 to 5 are 1024, the key's size, then 0, 3 is the exponent's length and
  // 1, 0, 1 is 65537.
  EXPECT_THAT(Bytes(data.begin(), data.begin() + 11), ElementsAre(1, 1, 0, 0, 4, 0, 0, 3, 1, 0, 1));

  const WatchedContext other;
  qe_RegisterKpRSABlinding(other);
  qe::RsaParams* params = nullptr;
  qe::RsaPrivateKey* privateKey = nullptr;
  qe::RsaPublicKey* publicKey = nullptr;
  // The copy belongs to other, so it is exported and destroyed with that context.
  ASSERT_EQ(rsa().keyPairCopy(ctx_, params_, private_, public_, other, &rng_, nullptr, &params,
                              &privateKey, &publicKey),
            0);
  Bytes copy(length);
  EXPECT_EQ(rsa().keyPairExportData(params, privateKey, publicKey, &length, copy.data(), other), 0);
  EXPECT_EQ(copy, data);
  rsa().keyDestroy(params, &privateKey, &publicKey, other);
  rsa().paramsDestroy(&params, other);

  clear();
  const auto import = [&](const Bytes& bytes) {
    return rsa().keyPairImportData(bytes.size(), bytes.data(), &rng_, nullptr, &params_, &private_,
                                   &public_, ctx_);
  };
  // Cuts 0 and 5 miss part of the first six bytes; from 10 to 600 of 601 something later is
  // missing. No attempt may leave parameters behind.
  for (u32 cut = 0; cut < length; cut += 5) {
    EXPECT_EQ(import({data.begin(), data.begin() + cut}), cut < 6 ? 0xE11B : 0xE11E);
    EXPECT_EQ(params_, nullptr);
  }
  ASSERT_EQ(import(data), 0);
  EXPECT_EQ(get(), key);
  data[1] = 2;
  EXPECT_EQ(import(data), 0x3011);
}

// What may be wrong with a call.
enum Fault {
  nullParams,
  wrongParams,
  nullKey,
  wrongKey,
  noRng,
  nullLabel,
  nullInput,
  nullLength,
  longInput,
  shortInput,
  shortOutput
};

TEST_F(Rsa, ChecksArgumentsInOrder) {
  generate(1024);
  struct Arguments {
    const qe::RsaParams* params;
    const qe::RsaPrivateKey* privateKey;
    const qe::RsaPublicKey* publicKey;
    const u8 *label, *input;
    u32 length;
    u32* outputLength;
  };
  Bytes output(128);
  const auto plain = [&](auto operation, auto key) {
    return [=, this, &output](const Arguments& a) {
      return operation(a.params, a.*key, a.length, a.input, a.outputLength, output.data(), ctx_);
    };
  };
  const auto labelled = [&](auto operation, auto key) {
    return [=, this, &output](const Arguments& a) {
      return operation(a.params, a.*key, 1, a.label, a.length, a.input, a.outputLength,
                       output.data(), ctx_);
    };
  };
  // Takes a digest, whose length the entry knows, and a salt of 20 bytes, so its list has no fault
  // in the input's length.
  const auto pss = [&](const Arguments& a) {
    return rsa().pssSha1NoHashSign(a.params, a.privateKey, a.input, 20, a.outputLength,
                                   output.data(), ctx_);
  };
  const struct {
    u32 length;  // of a right input
    std::function<u32(const Arguments&)> call;
    std::vector<std::pair<Fault, u32>> faults;  // as they are reported when there are several
  } operations[] = {
      {20,
       plain(rsa().pkcs1v15Enc, &Arguments::publicKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE115},
        {nullLength, 0xE121},
        {nullInput, 0xE11C},
        {wrongParams, 0xE103},
        {wrongKey, 0xE116},
        {noRng, 0xE108},
        {longInput, 0xE11D},
        {shortOutput, 0xE123}}},
      {128,
       plain(rsa().pkcs1v15Dec, &Arguments::privateKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE111},
        {nullLength, 0xE121},
        {nullInput, 0xE11C},
        {wrongParams, 0xE103},
        {wrongKey, 0xE112},
        {shortInput, 0xE11D}}},
      {20,
       plain(rsa().pkcs1v15SigPadExponent, &Arguments::privateKey),
       {{nullInput, 0xE11C},
        {nullLength, 0xE121},
        {nullParams, 0xE101},
        {wrongParams, 0xE103},
        {longInput, 0xE11D},
        {shortOutput, 0xE123},
        {nullKey, 0xE111},
        {wrongKey, 0xE112}}},
      {128,
       plain(rsa().pkcs1v15VerPadExponent, &Arguments::publicKey),
       {{nullLength, 0xE121},
        {nullInput, 0xE11C},
        {nullParams, 0xE101},
        {wrongParams, 0xE103},
        {shortInput, 0xE11D},
        {nullKey, 0xE115},
        {wrongKey, 0xE116}}},
      {20,
       labelled(rsa().pkcs1v21Sha1Encrypt, &Arguments::publicKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE115},
        {nullLabel, 0xE124},
        {nullInput, 0xE11C},
        {nullLength, 0xE121},
        {wrongParams, 0xE103},
        {wrongKey, 0xE116},
        {noRng, 0xE108},
        {longInput, 0xE11D},
        {shortOutput, 0xE123}}},
      {128,
       labelled(rsa().pkcs1v21Sha1Decrypt, &Arguments::privateKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE111},
        {nullLabel, 0xE124},
        {nullInput, 0xE11C},
        {nullLength, 0xE121},
        {wrongParams, 0xE103},
        {wrongKey, 0xE112},
        {shortInput, 0xE11D}}},
      {20,
       pss,
       {{nullParams, 0xE101},
        {nullKey, 0xE111},
        {nullInput, 0xE11C},
        {nullLength, 0xE121},
        {wrongParams, 0xE103},
        {wrongKey, 0xE112},
        {noRng, 0xE107},
        {shortOutput, 0xE123}}},
  };

  qe::RsaParams* withoutRng = nullptr;
  rsa().paramsCreate(1024, nullptr, nullptr, &withoutRng, ctx_);
  const qe::RsaParams otherParams{{1}};
  const qe::RsaPrivateKey otherPrivate{{1}};
  const qe::RsaPublicKey otherPublic{{1}};
  // Starts with 0x01, so as a block of 1024 bits it is below any modulus of that size.
  const Bytes input(128, 1);
  for (const auto& operation : operations) {
    for (auto first = operation.faults.begin(); first != operation.faults.end(); ++first) {
      u32 outputLength = 128;
      Arguments a{params_,      private_,         public_,      input.data(),
                  input.data(), operation.length, &outputLength};
      // With the later faults as well, so that this one has to be found first.
      for (auto fault = operation.faults.end(); fault-- != first;) {
        // Faults are applied from the last to this one, so that for a shared field the earlier
        // replaces the later: null replaces &otherParams, and that replaces withoutRng.
        switch (fault->first) {
          case nullParams:
            a.params = nullptr;
            break;
          case wrongParams:
            a.params = &otherParams;
            break;
          case nullKey:
            a.privateKey = nullptr;
            a.publicKey = nullptr;
            break;
          case wrongKey:
            a.privateKey = &otherPrivate;
            a.publicKey = &otherPublic;
            break;
          case noRng:
            a.params = withoutRng;
            break;
          case nullLabel:
            a.label = nullptr;
            break;
          case nullInput:
            a.input = nullptr;
            break;
          case nullLength:
            a.outputLength = nullptr;
            break;
          case longInput:
            // One more than 128 - 11 = 117, the limit without OAEP; with OAEP it is 86.
            a.length = 118;
            break;
          case shortInput:
            // Sealed input has to be exactly as long as the modulus.
            a.length = 127;
            break;
          case shortOutput:
            outputLength = 127;
        }
      }
      EXPECT_EQ(operation.call(a), first->second)
          << "operation " << &operation - operations << ", fault " << first->first;
    }
  }
  EXPECT_THAT(output, Each(0));
  rsa().paramsDestroy(&withoutRng, ctx_);
}

TEST_F(Rsa, GivesNothingAwayOfBrokenCiphertexts) {
  generate(1024);
  const Bytes message = random(40), label = random(5);
  const Bytes oaep = encryptOaep(message, label), pkcs1 = encrypt(message);
  const auto open = [&](bool isOaep, Bytes input, const Bytes& usedLabel, u32 room, u32& length) {
    Bytes output(message.size(), 0xEE);
    length = room;
    const u32 code =
        isOaep ? rsa().pkcs1v21Sha1Decrypt(params_, private_, usedLabel.size(), usedLabel.data(),
                                           input.size(), input.data(), &length, output.data(), ctx_)
               : rsa().pkcs1v15Dec(params_, private_, input.size(), input.data(), &length,
                                   output.data(), ctx_);
    EXPECT_THAT(output, Each(0xEE));
    return code;
  };
  u32 length;
  for (u32 bit = 0; bit < 8 * 128; bit += 37) {
    Bytes changed = oaep;
    changed[bit / 8] ^= 1 << bit % 8;
    EXPECT_EQ(open(true, changed, label, 40, length), 0xF702);
    changed = pkcs1;
    changed[bit / 8] ^= 1 << bit % 8;
    EXPECT_EQ(open(false, changed, {}, 40, length), 0xF701);
  }
  EXPECT_EQ(open(true, oaep, random(5), 40, length), 0xF702);
  for (const bool isOaep : {false, true}) {
    // Here the padding is right and just the room is short, so the caller may learn the real
    // length.
    EXPECT_EQ(open(isOaep, isOaep ? oaep : pkcs1, label, 39, length), 0xE123);
    EXPECT_EQ(length, 40);
    EXPECT_EQ(open(isOaep, Bytes(128, 0), label, 40, length), isOaep ? 0xF702 : 0xF701);
  }
  generate(1024);  // another key
  EXPECT_EQ(open(true, oaep, label, 40, length), 0xF702);
  EXPECT_EQ(open(false, pkcs1, {}, 40, length), 0xF701);
}

TEST_F(Rsa, TellsBadPaddingByOneCode) {
  generate(1024);
  const auto block = [](u8 type, u32 padding, u8 fill) {
    Bytes block(128, 7);
    block[0] = 0;
    block[1] = type;
    std::fill_n(block.begin() + 2, padding, fill);
    block[2 + padding] = 0;
    return block;
  };
  // Type 1 with 0xFF to the last byte: there is no zero to end the padding.
  Bytes withoutEnd(128, 0xFF);
  withoutEnd[0] = 0;
  withoutEnd[1] = 1;
  const struct {
    Bytes block;
    u32 encryption, signature;  // the codes of both kinds of opening
  } cases[] = {
      {block(2, 8, 9), 0, 0xF701},         {block(2, 7, 9), 0xF701, 0xF701},
      {block(2, 0, 9), 0xF701, 0xF701},    {block(1, 8, 0xFF), 0xF701, 0},
      {block(1, 7, 0xFF), 0xF701, 0xF701}, {block(1, 8, 0xFE), 0xF701, 0xF701},
      {withoutEnd, 0xF701, 0xF701},
  };
  for (const auto& c : cases) {
    Bytes input(128), output(128);
    u32 length = 128;
    rsa().publicDecrypt(params_, public_, c.block.data(), input.data(), ctx_);
    EXPECT_EQ(rsa().pkcs1v15Dec(params_, private_, 128, input.data(), &length, output.data(), ctx_),
              c.encryption);
    // The call before may have changed it.
    length = 128;
    rsa().privateEncrypt(params_, private_, c.block.data(), input.data(), ctx_);
    EXPECT_EQ(rsa().pkcs1v15VerPadExponent(params_, public_, 128, input.data(), &length,
                                           output.data(), ctx_),
              c.signature);
  }
}

TEST_F(Rsa, SharesSecrets) {
  generate(1024);
  u32 secretLength = 0, length = 0;
  Bytes secret(128), sealed(128), opened(128);
  // With both outputs null it only tells the lengths.
  EXPECT_EQ(
      rsa().kemRawSecretEncrypt(params_, public_, &secretLength, nullptr, &length, nullptr, ctx_),
      0);
  EXPECT_EQ(secretLength, 128);
  EXPECT_EQ(length, 128);
  rng_.state.next.assign(128, 0xFF);  // above the modulus
  ASSERT_EQ(rsa().kemRawSecretEncrypt(params_, public_, &secretLength, secret.data(), &length,
                                      sealed.data(), ctx_),
            0);
  // Bytes above the modulus were on offer, yet the secret has to be below it, so they may not be
  // used as they are. Equal lengths let the byte order stand for the numbers'.
  EXPECT_LT(secret, get()[n]);
  ASSERT_EQ(rsa().kemRawSecretDecrypt(params_, private_, 128, sealed.data(), &length, opened.data(),
                                      ctx_),
            0);
  EXPECT_EQ(opened, secret);
  EXPECT_EQ(rsa().kemRawSecretDecrypt(params_, private_, 127, sealed.data(), &length, opened.data(),
                                      ctx_),
            0xE11D);
}

// Whichever allocation fails, the operation says so and leaves nothing behind.
TEST_F(Rsa, SurvivesWithoutMemory) {
  qe_RegisterKpRSABlinding(ctx_);
  generate(512);
  const Numbers key = get();
  const Bytes message = random(5), sealed = encryptOaep(message);
  const std::function<u32()> operations[] = {
      [&] {
        // Each run starts from nothing, as the one before may have got as far as the parameters.
        clear();
        const u32 code = rsa().paramsCreate(512, &rng_, nullptr, &params_, ctx_);
        return code ? code : set({key[e], key[n], key[d]});
      },
      [&] {
        Bytes output(64);
        u32 length = 64;
        return rsa().pkcs1v21Sha1Decrypt(params_, private_, 0, nullptr, 64, sealed.data(), &length,
                                         output.data(), ctx_);
      },
      [&] {
        Bytes output(64);
        u32 length = 64;
        // Any 20 bytes do as a digest; the modulus has 64.
        return rsa().pssSha1NoHashSign(params_, private_, key[n].data(), 10, &length, output.data(),
                                       ctx_);
      },
  };
  for (const auto& operation : operations) {
    // 0xF001 is the code for a failed allocation. at moves the failure one allocation further each
    // time, until none is hit and the operation succeeds. The first operation ends with the same
    // key in place, which the other two need.
    u32 code = 0xF001;
    for (u32 at = 1; code == 0xF001; ++at) {
      ctx_.failAt(at);
      code = operation();
    }
    EXPECT_EQ(code, 0);
    ctx_.failAt(0);
  }
}

}  // namespace
