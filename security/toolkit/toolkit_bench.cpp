/*
 * Times SHA-1, SHA-256, SHA-512 and AES-256 over one 64 KiB message, through the qe functions and
 * through libcrypto, and reports the bytes processed per second. The hash and AES runs on the qe
 * side share one context that is built on first use, while the last benchmark builds and destroys
 * its own in each pass. The runs overwrite one output buffer, so they can't go on in several
 * threads at once.
 */
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <vector>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/portable_libcrypto.h"

// Hashes and AES beside libcrypto's.
namespace {

// 65536 bytes are 4096 whole AES blocks, so CBC encryption leaves no partial block.
constexpr uint32_t size = 1 << 16;
const std::vector<uint8_t> input(size, 5);
std::vector<uint8_t> output(size);
const uint8_t key[32] = {1, 2, 3}, iv[16] = {4, 5, 6};

qe::Context* context() {
  // Built by the first call alone and never destroyed, so the pointer holds for the whole process.
  static qe::Context* const ctx = [] {
    qe::Context* ctx;
    qe_GlobalCtxCreateDefault(&ctx);
    for (const auto registration : {qe_RegisterKpAES, qe_RegisterKpSHA1, qe_RegisterKpSHA256,
                                    qe_RegisterKpSHA512, qe_RegisterKpHMACSHA256}) {
      registration(ctx);
    }
    return ctx;
  }();
  return ctx;
}

template <class Message>
void hash(benchmark::State& state, const Message& message, uint32_t digestLength) {
  for (auto _ : state) message(digestLength, 0, size, input.data(), output.data(), context());
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK_CAPTURE(hash, SHA1, qe_SHA1Msg, 20);
BENCHMARK_CAPTURE(hash, SHA256, qe_SHA256Msg, 32);
BENCHMARK_CAPTURE(hash, SHA512, qe_SHA512Msg, 64);

void libcryptoHash(benchmark::State& state, const char* name) {
  const EVP_MD* const md = EVP_get_digestbyname(name);
  for (auto _ : state) EVP_Digest(input.data(), size, output.data(), nullptr, md, nullptr);
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK_CAPTURE(libcryptoHash, SHA1, "SHA1");
BENCHMARK_CAPTURE(libcryptoHash, SHA256, "SHA256");
BENCHMARK_CAPTURE(libcryptoHash, SHA512, "SHA512");

void aes(benchmark::State& state, uint32_t mode) {
  qe::SymParams* params = nullptr;
  qe::SymKey* keyObject = nullptr;
  qe_AESParamsCreate(mode, 128, nullptr, 0, &params, context());
  // The key is made before the loop, so only the message is timed. 256 is in bits and matches the
  // 32 bytes of key.
  qe_AESKeySet(params, 256, key, &keyObject, context());
  for (auto _ : state) {
    qe_SymEncryptMsg(params, keyObject, 16, iv, size, input.data(), output.data(), context());
  }
  state.SetBytesProcessed(state.iterations() * size);
  qe_AESKeyDestroy(params, &keyObject, context());
  qe_AESParamsDestroy(&params, context());
}
BENCHMARK_CAPTURE(aes, CTR, 0x8007);
BENCHMARK_CAPTURE(aes, CBC, 2);

void libcryptoAes(benchmark::State& state, const EVP_CIPHER* method) {
  EVP_CIPHER_CTX* const cipher = EVP_CIPHER_CTX_new();
  for (auto _ : state) {
    int length;
    // Starts each pass from the same IV; otherwise the counter or chain would run on from the pass
    // before. The key is set up again too, within the timed part.
    EVP_EncryptInit_ex(cipher, method, nullptr, key, iv);
    EVP_EncryptUpdate(cipher, output.data(), &length, input.data(), size);
  }
  state.SetBytesProcessed(state.iterations() * size);
  EVP_CIPHER_CTX_free(cipher);
}
BENCHMARK_CAPTURE(libcryptoAes, CTR, EVP_aes_256_ctr());
BENCHMARK_CAPTURE(libcryptoAes, CBC, EVP_aes_256_cbc());

// The groups engine makes a context for each of its calls.
void contextAndTag(benchmark::State& state) {
  for (auto _ : state) {
    qe::Context* ctx;
    qe_GlobalCtxCreateDefault(&ctx);
    for (const auto registration : {qe_RegisterKpAES, qe_RegisterKpANSIRng, qe_RegisterKpECC,
                                    qe_RegisterKpKdfDerive, qe_RegisterKpHMACSHA512}) {
      registration(ctx);
    }
    // The 16 bytes of iv serve as the message, and the tag is SHA-512's full 64 bytes.
    qe_HMACSHA512Msg(32, key, 0, 16, iv, 64, output.data(), ctx);
    qe_GlobalCtxDestroy(&ctx);
  }
}
BENCHMARK(contextAndTag);

}  // namespace
