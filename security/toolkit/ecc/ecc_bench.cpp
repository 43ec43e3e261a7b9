/*
 * Times signing, verifying, key agreement and key generation through the toolkit's C API, and the
 * same four in libcrypto. Each side is a class whose constructor makes a key pair and one
 * signature, so verify has a valid input in its first round. The run template builds one side
 * ahead of the timed loop, then calls a single method over and over on that object, so a method
 * must leave the object ready for the next round.
 */
#include <benchmark/benchmark.h>
#include <openssl/ec.h>
#include <openssl/evp.h>

#include <memory>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/portable_libcrypto.h"

// What a protected message costs: a signature on secp521r1 to send it, a verification to read it.
// libcrypto does the same beside it.
namespace {

class Own {
 public:
  // The order matters: the generator must exist before the parameters that take it, the parameters
  // before the keys, and the keys before sign.
  Own() {
    qe_GlobalCtxCreateDefault(&ctx_);
    qe_RegisterKpECC(ctx_);
    qe_RegisterKpECCSecp521r1(ctx_);
    qe_RegisterKpANSIRng(ctx_);
    qe_RngCreate(sizeof digest_, digest_, nullptr, nullptr, 0, &rng_, ctx_);
    qe_ECCParamsCreate(qe::secp521r1, rng_, nullptr, &params_, ctx_);
    qe_ECCKeyGen(params_, &secret_, &open_, ctx_);
    sign();
  }
  ~Own() {
    qe_ECCKeyDestroy(params_, &secret_, &open_, ctx_);
    qe_ECCParamsDestroy(&params_, ctx_);
    qe_RngDestroy(&rng_, ctx_);
    qe_GlobalCtxDestroy(&ctx_);
  }

  void sign() {
    qe_ECDSANoHashSign(params_, secret_, sizeof digest_, digest_, &length_, s_, &length_, r_, ctx_);
  }
  void verify() {
    uint32_t valid = 0;
    qe_ECDSANoHashVerify(params_, open_, sizeof digest_, digest_, length_, s_, length_, r_, &valid,
                         ctx_);
    if (!valid) std::abort();
  }
  void agree() {
    uint8_t secret[66];
    qe_ECDHCofacRawSharedGen(params_, secret_, open_, &length_, secret, ctx_);
  }
  // Destroying the old pair first keeps the loop from piling up keys; its cost is part of the time
  // measured.
  void generate() {
    qe_ECCKeyDestroy(params_, &secret_, &open_, ctx_);
    qe_ECCKeyGen(params_, &secret_, &open_, ctx_);
  }
  void readKey() {
    // One prefix byte and 66 bytes of x make a compressed point, so setting the key again includes
    // finding y by a square root.
    uint8_t point[67];
    uint32_t length = sizeof point;
    qe_ECCKeyGet(params_, nullptr, open_, nullptr, nullptr, &length, point, ctx_);
    qe_ECCKeyDestroy(params_, nullptr, &open_, ctx_);
    qe_ECCKeySet(params_, 0, nullptr, length, point, nullptr, &open_, ctx_);
  }

 private:
  qe::Context* ctx_;
  qe::Rng* rng_;
  qe::EccParams* params_;
  qe::EccPrivateKey* secret_;
  qe::EccPublicKey* open_;
  uint8_t digest_[64] = {1}, s_[66], r_[66];
  uint32_t length_ = 66;
};

class Libcrypto {
 public:
  Libcrypto() { sign(); }

  void sign() {
    // EVP_PKEY_sign reads the room from length_ and leaves the DER length there, which varies
    // between signatures, so it is reset each time.
    length_ = sizeof signature_;
    EVP_PKEY_sign_init(ctx_.get());
    EVP_PKEY_sign(ctx_.get(), signature_, &length_, digest_, sizeof digest_);
  }
  void verify() {
    EVP_PKEY_verify_init(ctx_.get());
    if (EVP_PKEY_verify(ctx_.get(), signature_, length_, digest_, sizeof digest_) != 1)
      std::abort();
  }
  void agree() {
    uint8_t secret[66];
    size_t length = sizeof secret;
    EVP_PKEY_derive_init(ctx_.get());
    // The 0 skips the check of the peer key, which here is this side's own key.
    EVP_PKEY_derive_set_peer_ex(ctx_.get(), key_.get(), 0);
    EVP_PKEY_derive(ctx_.get(), secret, &length);
  }
  void generate() { EVP_PKEY_free(EVP_EC_gen("P-521")); }

 private:
  std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_{EVP_EC_gen("P-521"), EVP_PKEY_free};
  // Members are built in the order of their declaration, so ctx_ must stay below key_.
  std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> ctx_{
      EVP_PKEY_CTX_new(key_.get(), nullptr), EVP_PKEY_CTX_free};
  uint8_t digest_[64] = {1}, signature_[160];
  size_t length_;
};

template <class Side, void (Side::*operation)()>
void run(benchmark::State& state) {
  Side side;
  for (auto _ : state) (side.*operation)();
}

#define BOTH(name)                                                                    \
  BENCHMARK(run<Own, &Own::name>)->Name("own/" #name)->Unit(benchmark::kMicrosecond); \
  BENCHMARK(run<Libcrypto, &Libcrypto::name>)                                         \
      ->Name("libcrypto/" #name)                                                      \
      ->Unit(benchmark::kMicrosecond)
BOTH(sign);
BOTH(verify);
BOTH(agree);
BOTH(generate);
BENCHMARK(run<Own, &Own::readKey>)->Name("own/readKey")->Unit(benchmark::kMicrosecond);

}  // namespace
