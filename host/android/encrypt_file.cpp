#include "host/android/encrypt_file.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <utility>

#include "runtime/log/sinks.h"
#include "runtime/os/system_error.h"
#include "runtime/os/unlinker.h"
#include "security/secret.h"
#include "security/toolkit/api.h"
#include "security/toolkit/register.h"

// The output is a container of two chunks, all numbers big-endian:
//
//   "FORM" size "REDF"
//   "EDMP" size, the IV, and encrypted in one chain: HMAC key, size of the rest without padding,
//                PIN, the input, zeros up to whole blocks, HMAC of PIN and input
//   "EKEY" size, the AES key, encrypted for the recipient
namespace kmx::android {

const RecipientKey recipientKey = {
    0xbe, 0xef, 0x16, 0x44, 0xa2, 0x46, 0x84, 0x3b, 0xe5, 0x9d, 0xd8, 0xba, 0x02, 0x09, 0x2c, 0xc0,
    0x6a, 0x5e, 0xf5, 0xa1, 0xf2, 0xb9, 0x8d, 0xf8, 0x33, 0xd6, 0x05, 0xf7, 0x17, 0xb5, 0xe2, 0xb9,
    0x99, 0x44, 0xd1, 0x6c, 0xac, 0x14, 0x13, 0x51, 0x90, 0x33, 0xc2, 0xde, 0x6f, 0xa1, 0x18, 0x41,
    0x6f, 0x35, 0x0c, 0x21, 0xf7, 0xf7, 0xc8, 0x10, 0x14, 0xe8, 0x10, 0xe3, 0xb7, 0x77, 0x4f, 0xa3,
    0x2e, 0x17, 0xee, 0xf4, 0x8b, 0x4b, 0xab, 0x14, 0xb8, 0x4f, 0xbd, 0x41, 0x1b, 0x2d, 0x19, 0x46,
    0xb1, 0x32, 0x3a, 0xbf, 0x2a, 0x67, 0x8f, 0xee, 0x81, 0x09, 0xe2, 0xcf, 0xdf, 0x8f, 0xbe, 0xaa,
    0xac, 0xda, 0x91, 0xd1, 0xf2, 0xd5, 0xec, 0xbe, 0x76, 0x28, 0x98, 0xde, 0xd7, 0x61, 0x4f, 0x0c,
    0x7e, 0x27, 0x8c, 0xad, 0x90, 0x6f, 0xa0, 0x2d, 0xa0, 0xb6, 0xb5, 0x58, 0x8d, 0xd5, 0x37, 0xff};

namespace {

using qe::u32;
using qe::u8;

constexpr u32 block = 16;
constexpr u32 headSize = 8;       // of the input, in the first block
constexpr u32 fixedPayload = 88;  // of the first chunk: all but input and padding
constexpr u32 keyChunkSize = 8 + 128;

struct failure {};  // logged where it is thrown

void logArguments(const char* format, std::va_list arguments) {
  char text[1024];
  std::vsnprintf(text, sizeof text, format, arguments);
  yul::log::writeAndroidError(text);
}

[[gnu::format(printf, 1, 2)]] void log(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  logArguments(format, arguments);
  va_end(arguments);
}

[[noreturn, gnu::format(printf, 1, 2)]] void fail(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  logArguments(format, arguments);
  va_end(arguments);
  throw failure();
}

void check(u32 result, const char* operation) {
  if (result) fail("Return value of %s = 0x%x\n", operation, result);
}

// Input and first numbers fill whole blocks.
constexpr u32 paddingOf(u32 inputSize) { return (block - (inputSize + headSize) % block) % block; }

void putNumber(u8* to, u32 number) {
  for (int shift = 24; shift >= 0; shift -= 8) *to++ = static_cast<u8>(number >> shift);
}

// Destroys a toolkit object.
class CleanupGuard {
 public:
  explicit CleanupGuard(std::function<u32()> destroy) : destroy_(std::move(destroy)) {}
  ~CleanupGuard() {
    const u32 result = destroy_ ? destroy_() : 0;
    if (result) log("A cleanup function failed with 0x%x\n", result);
  }
  CleanupGuard(const CleanupGuard&) = delete;
  CleanupGuard& operator=(const CleanupGuard&) = delete;
  void disarm() { destroy_ = nullptr; }

 private:
  std::function<u32()> destroy_;
};

// The toolkit, with its own providers only.
struct Toolkit {
  Toolkit() {
    if (const u32 result = prv_create()) {
      prv_destroy();
      fail("Return value of CreateKpContexts = 0x%x\n", result);
    }
  }
  ~Toolkit() { prv_destroy(); }
  Toolkit(const Toolkit&) = delete;
  Toolkit& operator=(const Toolkit&) = delete;

  qe::Context* context = nullptr;
  qe::Rng* rng = nullptr;

 private:
  u32 prv_create() {
    u32 result = 0;
    const auto failed = [&result](const char* operation, u32 code) {
      result = code;
      if (code) log("%s = 0x%x\n", operation, code);
      return code != 0;
    };
    if (failed("qe_GlobalCtxCreateDefault", qe_GlobalCtxCreateDefault(&context)) ||
        failed("qe_RegisterKpAES", qe_RegisterKpAES(context)) ||
        failed("qe_RegisterKpHMACSHA256", qe_RegisterKpHMACSHA256(context)) ||
        failed("qe_RegisterKpRSA", qe_RegisterKpRSA(context)) ||
        failed("qe_RegisterKpFIPS140ANSIRng", qe_RegisterKpFIPS140ANSIRng(context))) {
      return result;
    }
    u8 seed[32];
    u32 seedLength = sizeof seed;
    failed("qe_SeedFromSystem", qe_SeedFromSystem(&seedLength, seed, context)) ||
        failed("qe_RngCreate", qe_RngCreate(seedLength, seed, nullptr, nullptr, 0, &rng, context));
    yul::crypto::wipe(seed, sizeof seed);
    return result;
  }
  void prv_destroy() {
    const CleanupGuard contextGuard([this] { return context ? qe_GlobalCtxDestroy(&context) : 0; });
    const CleanupGuard rngGuard([this] { return rng ? qe_RngDestroy(&rng, context) : 0; });
  }
};

// All that must not stay in memory.
struct Secrets {
  u8 key[32], iv[16], hmacKey[32], mac[32], work[8192], keyBlock[34], encryptedKey[1024];

  Secrets() = default;
  ~Secrets() { yul::crypto::wipe(this, sizeof *this); }
  Secrets(const Secrets&) = delete;
  Secrets& operator=(const Secrets&) = delete;
};

class Encryption {
 public:
  Encryption(std::istream& input, std::ostream& output, u32 inputSize, u32 pin)
      : input_(input),
        output_(output),
        size_(inputSize),
        padding_(paddingOf(inputSize)),
        pin_(pin) {}

  void run(const RecipientKey& recipient) {
    prv_writeHeader();
    const Toolkit toolkit;
    context_ = toolkit.context;
    prv_writeContent(toolkit.rng);
    prv_writeKey(toolkit.rng, recipient);
  }

 private:
  void prv_writeHeader() {
    const u32 payload = size_ + padding_ + fixedPayload;
    u8 header[20];
    std::memcpy(header, "FORM....REDFEDMP", 16);
    putNumber(header + 4, 8 + payload + keyChunkSize);
    putNumber(header + 16, payload);
    prv_write(header, sizeof header, 1);
  }

  void prv_writeContent(qe::Rng* rng) {
    qe::SymParams* params = nullptr;
    check(qe_AESParamsCreate(2, 8 * block, rng, 0, &params, context_), "qe_AESParamsCreate");
    const CleanupGuard paramsGuard([&] { return qe_AESParamsDestroy(&params, context_); });

    prv_random(rng, secrets_.key);
    qe::SymKey* key = nullptr;
    check(qe_AESKeySet(params, 256, secrets_.key, &key, context_), "qe_AESKeySet");
    const CleanupGuard keyGuard([&] { return qe_AESKeyDestroy(params, &key, context_); });

    prv_random(rng, secrets_.iv);
    prv_write(secrets_.iv, sizeof secrets_.iv, 2);
    check(qe_AESBegin(params, key, sizeof secrets_.iv, secrets_.iv, &cipher_, context_),
          "qe_AESBegin");
    const CleanupGuard cipherGuard([this] { return qe_AESEnd(&cipher_, context_); });

    prv_random(rng, secrets_.hmacKey);
    check(qe_HMACSHA256Begin(sizeof secrets_.hmacKey, secrets_.hmacKey, 0, &hmac_, context_),
          "qe_HMACSHA256Begin");
    CleanupGuard hmacGuard(
        [this] { return qe_HMACSHA256End(&hmac_, sizeof secrets_.mac, secrets_.mac, context_); });
    prv_encrypt(secrets_.hmacKey, sizeof secrets_.hmacKey, 3);

    prv_writeInput();

    hmacGuard.disarm();
    check(qe_HMACSHA256End(&hmac_, sizeof secrets_.mac, secrets_.mac, context_),
          "qe_HMACSHA256End");
    prv_encrypt(secrets_.mac, sizeof secrets_.mac, 6);
  }

  void prv_writeInput() {
    u8* const work = secrets_.work;
    std::fill_n(work, block, 0);
    putNumber(work, size_ + 4);
    putNumber(work + 4, pin_);
    u32 done = prv_read(work + headSize, headSize, 1);
    prv_hash(work + 4, 4 + done);
    prv_encrypt(work, block, 4);

    while (input_.good()) {
      const u32 count = prv_read(work, sizeof secrets_.work, 2);
      if (!count) break;
      u32 padding = 0;
      if (count < sizeof secrets_.work) {
        padding = (block - count % block) % block;
        if (padding != padding_) {
          fail("Padding computation mismatch padding=+%u vs actualPadding=+%u\n", padding_,
               padding);
        }
        std::fill_n(work + count, padding, 0);
      }
      if (count > size_ - std::min(done, size_)) fail("File grew\n");
      done += count;
      prv_hash(work, count);
      prv_encrypt(work, count + padding, 5);
    }
    if (done != size_) fail("File size changed\n");
  }

  void prv_writeKey(qe::Rng* rng, const RecipientKey& recipient) {
    check(qe_RegisterKpRSABlinding(context_), "qe_RegisterKpRSABlinding");
    qe::RsaParams* params = nullptr;
    check(qe_RSAParamsCreate(8 * recipient.size(), rng, nullptr, &params, context_),
          "qe_RSAParamsCreate");
    const CleanupGuard paramsGuard([&] { return qe_RSAParamsDestroy(&params, context_); });

    constexpr u8 exponent[] = {1, 0, 1};
    qe::RsaPublicKey* key = nullptr;
    check(qe_RSAKeySet(params, sizeof exponent, exponent, recipient.size(), recipient.data(), 0,
                       nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, nullptr,
                       &key, context_),
          "qe_RSAKeySet");
    const CleanupGuard keyGuard([&] { return qe_RSAKeyDestroy(params, nullptr, &key, context_); });

    secrets_.keyBlock[0] = sizeof secrets_.key;
    secrets_.keyBlock[1] = 6;
    std::copy_n(secrets_.key, sizeof secrets_.key, secrets_.keyBlock + 2);
    u32 length = sizeof secrets_.encryptedKey;
    check(qe_RSAPKCS1v15Enc(params, key, sizeof secrets_.keyBlock, secrets_.keyBlock, &length,
                            secrets_.encryptedKey, context_),
          "qe_RSAPKCS1v15Enc");
    u8 header[8] = {'E', 'K', 'E', 'Y'};
    putNumber(header + 4, length);
    prv_write(header, sizeof header, 7);
    prv_write(secrets_.encryptedKey, length, 7);
    if (!output_.flush()) prv_failWrite(7);
  }

  template <u32 length>
  void prv_random(qe::Rng* rng, u8 (&bytes)[length]) {
    check(qe_RngGetBytes(rng, length, bytes, context_), "qe_RngGetBytes");
  }
  void prv_hash(const u8* bytes, u32 length) {
    check(qe_HMACSHA256Hash(hmac_, length, bytes, context_), "qe_HMACSHA256Hash");
  }
  void prv_encrypt(u8* bytes, u32 length, int step) {  // in place, and writes it
    check(qe_AESEncrypt(cipher_, length, bytes, bytes, context_), "qe_AESEncrypt");
    prv_write(bytes, length, step);
  }

  // Steps tell the log where a stream failed.
  void prv_write(const u8* bytes, u32 length, int step) {
    if (!output_.write(reinterpret_cast<const char*>(bytes), length)) prv_failWrite(step);
  }
  [[noreturn]] static void prv_failWrite(int step) {
    fail("Write error %d: maybe %s\n", step, yul::os::errorText(errno).c_str());
  }
  u32 prv_read(u8* bytes, u32 length, int step) {
    input_.read(reinterpret_cast<char*>(bytes), length);
    if (input_.bad()) {
      fail("Read error %d: maybe %s\n", step, yul::os::errorText(errno).c_str());
    }
    return static_cast<u32>(input_.gcount());
  }

  std::istream& input_;
  std::ostream& output_;
  const u32 size_, padding_, pin_;
  Secrets secrets_;
  qe::Context* context_ = nullptr;
  qe::SymCtx* cipher_ = nullptr;
  qe::MacCtx* hmac_ = nullptr;
};

u32 parsePin(const std::string& text) {
  u32 pin = 0;
  const char* const end = text.data() + text.size();
  const auto [last, error] = std::from_chars(text.data(), end, pin, 16);
  if (text.size() != 8 || error != std::errc() || last != end) {
    fail("Invalid PIN=%s\n", text.c_str());
  }
  return pin;
}

u32 sizeOf(std::istream& input) {
  const std::streamoff size = input.seekg(0, std::ios::end).tellg();
  if (!input.seekg(0) || size < 0 || size > 0xFFFFFFF7) {
    fail("Unable to read or represent file size\n");
  }
  const auto total = std::uint64_t{8} + fixedPayload + size + paddingOf(size) + keyChunkSize;
  if (total > 0xFFFFFFFF) {
    fail("Input file is too large: inputSize=+%u\n", static_cast<u32>(size));
  }
  return static_cast<u32>(size);
}

}  // namespace

bool encryptFile(const std::string& inputPath, const std::string& outputPath,
                 const std::string& pinText, const RecipientKey& recipient) try {
  const u32 pin = parsePin(pinText);
  std::ifstream input(inputPath, std::ios::binary);
  if (!input) fail("Can't open %s\n", inputPath.c_str());
  std::error_code error;
  const bool same = std::filesystem::equivalent(inputPath, outputPath, error);
  std::ofstream output;
  if (!same) output.open(outputPath, std::ios::binary | std::ios::trunc);
  if (same || !output) fail("Can't open %s\n", outputPath.c_str());
  yul::os::Unlinker remains(outputPath);
  Encryption(input, output, sizeOf(input), pin).run(recipient);
  remains.release();
  return true;
} catch (...) {
  return false;
}

}  // namespace kmx::android
