/*
 * Times the toolkit's RSA with a 2048-bit modulus beside libcrypto's: private operations with and
 * without blinding, public operations and key generation. A fixture builds context, generator,
 * parameters and key pair through the context's table of entries and takes them down again. The
 * timed loops hold the bare operation, except for key generation, where the fixture is timed as
 * well. The libcrypto runs use raw RSA on the same input.
 */
#include <benchmark/benchmark.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <memory>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/portable_libcrypto.h"

// RSA beside libcrypto's.
namespace {

using namespace qe;

constexpr u32 bits = 2048, length = bits / 8;

struct Ours {
  Ours() {
    qe_GlobalCtxCreateDefault(&ctx);
    qe_RegisterKpANSIRng(ctx);
    const u8 seed[20] = {1};
    qe_RngCreate(sizeof seed, seed, nullptr, nullptr, 0, &rng, ctx);
  }
  // With or without blinding of private operations.
  void generate(u32 (*registerProvider)(Context*)) {
    // The provider has to be registered first, since the calls below go through the table
    // ctx->rsa.
    registerProvider(ctx);
    ctx->rsa.paramsCreate(bits, rng, nullptr, &params, ctx);
    ctx->rsa.keyGen(params, 0, nullptr, &privateKey, &publicKey, ctx);
  }
  ~Ours() {
    // Destroyed in reverse order of creation: keyDestroy refuses to work without parameters, and
    // every call here takes the context.
    ctx->rsa.keyDestroy(params, &privateKey, &publicKey, ctx);
    ctx->rsa.paramsDestroy(&params, ctx);
    qe_RngDestroy(&rng, ctx);
    qe_GlobalCtxDestroy(&ctx);
  }

  Context* ctx = nullptr;
  Rng* rng = nullptr;
  RsaParams* params = nullptr;
  RsaPrivateKey* privateKey = nullptr;
  RsaPublicKey* publicKey = nullptr;
};

void privateOperation(benchmark::State& state, u32 (*registerProvider)(Context*)) {
  Ours ours;
  ours.generate(registerProvider);
  // The leading 0 keeps the input, as a big-endian number, below every modulus of 2048 bits.
  u8 input[length] = {0, 1}, output[length];
  for (auto _ : state)
    ours.ctx->rsa.privateEncrypt(ours.params, ours.privateKey, input, output, ours.ctx);
}
BENCHMARK_CAPTURE(privateOperation, plain, qe_RegisterKpRSA);
BENCHMARK_CAPTURE(privateOperation, blinding, qe_RegisterKpRSABlinding);

void publicOperation(benchmark::State& state) {
  Ours ours;
  ours.generate(qe_RegisterKpRSA);
  u8 input[length] = {0, 1}, output[length];
  for (auto _ : state)
    ours.ctx->rsa.publicDecrypt(ours.params, ours.publicKey, input, output, ours.ctx);
}
BENCHMARK(publicOperation);

void keyGeneration(benchmark::State& state) {
  // Each pass makes a new context from the same seed, so setup and teardown count in the result.
  for (auto _ : state) Ours().generate(qe_RegisterKpRSA);
}
BENCHMARK(keyGeneration)->Unit(benchmark::kMillisecond);

template <auto start, auto run>
void libcrypto(benchmark::State& state) {
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_RSA_gen(bits), EVP_PKEY_free);
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> ctx(
      EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
  start(ctx.get());
  EVP_PKEY_CTX_set_rsa_padding(ctx.get(), RSA_NO_PADDING);
  u8 input[length] = {0, 1}, output[length];
  for (auto _ : state) {
    // The call overwrites this with the length it wrote, so the full room is set again each time.
    size_t size = length;
    run(ctx.get(), output, &size, input, length);
  }
}
BENCHMARK(libcrypto<EVP_PKEY_decrypt_init, EVP_PKEY_decrypt>)->Name("libcrypto/private");
BENCHMARK(libcrypto<EVP_PKEY_encrypt_init, EVP_PKEY_encrypt>)->Name("libcrypto/public");

}  // namespace
