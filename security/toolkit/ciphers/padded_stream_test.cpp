/*
 * Tests the padded streams on AES, one-shot and in pieces, by comparing them with the unpadded
 * message function on input that the test has padded itself. The fixture keeps one set of
 * parameters and one key, and start replaces both for a given mode, so it has to run before the
 * helpers that encrypt or decrypt. Random data come from a fixed seed, so a failure can be
 * repeated.
 */
#include <gtest/gtest.h>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

class PaddedStream : public Test {
 protected:
  PaddedStream() { qe_RegisterKpAES(ctx_); }
  ~PaddedStream() override { clear(); }

  void clear() {
    // The key goes first, because destroying it takes the parameters.
    if (key_) qe_AESKeyDestroy(params_, &key_, ctx_);
    if (params_) qe_AESParamsDestroy(&params_, ctx_);
  }
  void start(u32 mode) {
    clear();
    ASSERT_EQ(qe_AESParamsCreate(mode, mode == 5 ? 64 : 128, nullptr, 0, &params_, ctx_), 0);
    const Bytes key(32, 7);
    ASSERT_EQ(qe_AESKeySet(params_, 256, key.data(), &key_, ctx_), 0);
  }
  // Without padding, so that a test can choose the last block's bytes.
  Bytes encryptRaw(const Bytes& input) {
    Bytes output(input.size());
    EXPECT_EQ(qe_SymEncryptMsg(params_, key_, 16, iv_.data(), input.size(), input.data(),
                               output.data(), ctx_),
              0);
    return output;
  }
  u32 decrypt(const Bytes& input, Bytes& output) {
    // The output's size is the room going in; afterwards output is cut to the length reported.
    u32 length = output.size();
    const u32 code = qe_PadDecrypt(params_, key_, 16, iv_.data(), input.size(), input.data(),
                                   &length, output.data(), ctx_);
    output.resize(length);
    return code;
  }

  WatchedContext ctx_;
  const Bytes iv_ = Bytes(16, 3);
  qe::SymParams* params_ = nullptr;
  qe::SymKey* key_ = nullptr;
};

TEST_F(PaddedStream, FillsBlocks) {
  std::mt19937 random(6);
  for (const u32 mode : {1, 2, 3, 4, 6}) {
    start(mode);
    // Of these modes only 1 and 2 pad; for the others the output is as long as the input.
    const bool pads = mode < 3;
    for (u32 size = 1; size < 70; ++size) {
      const Bytes input = randomBytes(random, size);
      Bytes padded = input;
      // 5 bytes become 16 with eleven bytes of 11, and 16 become 32 with sixteen of 16.
      if (pads) padded.resize((size / 16 + 1) * 16, 16 - size % 16);
      const Bytes expected = encryptRaw(padded);

      u32 length = 0;
      ASSERT_EQ(
          qe_PadEncrypt(params_, key_, 16, iv_.data(), size, input.data(), &length, nullptr, ctx_),
          0);
      ASSERT_EQ(length, expected.size());
      // length is now exactly the size announced, so this also shows that no more room is needed,
      // and the extra byte that no more is used.
      Bytes output(length + 1, 0xEE);
      ASSERT_EQ(qe_PadEncrypt(params_, key_, 16, iv_.data(), size, input.data(), &length,
                              output.data(), ctx_),
                0);
      ASSERT_EQ(output.back(), 0xEE);
      output.resize(length);
      ASSERT_EQ(output, expected);
      ASSERT_EQ(decrypt(expected, output), 0);
      ASSERT_EQ(output, input);

      // In pieces, in either direction.
      for (const bool decrypts : {false, true}) {
        const auto update = decrypts ? qe_PadStreamDecryptUpdate : qe_PadStreamEncryptUpdate;
        const Bytes& from = decrypts ? expected : input;
        qe::PadStream* stream = nullptr;
        ASSERT_EQ(qe_PadStreamCreate(params_, key_, 16, iv_.data(), &stream, ctx_), 0);
        output.assign(200, 0);
        u32 written = 0;
        for (u32 done = 0; done < from.size();) {
          const u32 count = std::min<u32>(from.size() - done, 1 + random() % 40);
          // length is the room left before each call and the bytes written after it, which may be
          // 0 while a block is still filling.
          length = output.size() - written;
          ASSERT_EQ(
              update(stream, count, from.data() + done, &length, output.data() + written, ctx_), 0);
          done += count;
          written += length;
        }
        length = output.size() - written;
        ASSERT_EQ(qe_PadStreamFinal(&stream, &length, output.data() + written, ctx_), 0);
        output.resize(written + length);
        ASSERT_EQ(output, decrypts ? input : expected);
      }
    }
  }
}

TEST_F(PaddedStream, RefusesWrongPadding) {
  start(2);
  // left is 32 minus the padding, or 0 where it must be refused; an accepted padding leaves at
  // least 16, so the two can't be confused. 0102 fails because the byte before the last isn't 02,
  // and 11 because 17 exceeds a block.
  const struct {
    const char* ending;  // of the last block
    u32 left;
  } cases[] = {{"00", 0},      {"11", 0},
               {"01", 31},     {"0202", 30},
               {"0102", 0},    {"03FF0303", 0},
               {"030303", 29}, {"10101010101010101010101010101010", 16},
               {"FF", 0},      {"11101010101010101010101010101010", 0}};
  for (const auto& [ending, left] : cases) {
    Bytes plaintext(32, 0xAA);
    const Bytes last = bytesOf(ending);
    std::copy(last.begin(), last.end(), plaintext.end() - last.size());
    const Bytes ciphertext = encryptRaw(plaintext);
    Bytes output(33, 0xEE);
    u32 length = 32;
    EXPECT_EQ(qe_PadDecrypt(params_, key_, 16, iv_.data(), 32, ciphertext.data(), &length,
                            output.data(), ctx_),
              left ? 0 : 0xF701)
        << ending;
    EXPECT_EQ(length, left);
    EXPECT_EQ(output[32], 0xEE);
    // The first block is decrypted before the padding is seen to be wrong, so the whole 32 bytes
    // must have been cleared.
    if (!left) EXPECT_EQ(Bytes(output.begin(), output.begin() + 32), Bytes(32));
  }
}

TEST_F(PaddedStream, ChecksItsArguments) {
  start(2);
  const Bytes input(17);
  Bytes output(40, 0xEE);
  // One short of the 32 that 17 bytes need.
  u32 length = 31;
  // foreign is only the base part with another type, so it must be refused before the stream's own
  // fields are touched.
  qe::PadStream foreign{{qe::typeSha1}}, *stream = nullptr;
  const auto encrypt = [&](u32 size, const uint8_t* data, u32* outputLength) {
    return qe_PadEncrypt(params_, key_, 16, iv_.data(), size, data, outputLength, output.data(),
                         ctx_);
  };
  // From here to the call with 17 bytes, each supplies one more good argument than the last, which
  // pins down the order of the checks.
  EXPECT_EQ(qe_PadEncrypt(params_, key_, 16, iv_.data(), 0, nullptr, nullptr, nullptr, nullptr),
            0xEF01);
  EXPECT_EQ(encrypt(0, nullptr, nullptr), 0xE11D);
  EXPECT_EQ(encrypt(1, nullptr, nullptr), 0xE11C);
  EXPECT_EQ(encrypt(1, input.data(), nullptr), 0xE121);
  EXPECT_EQ(encrypt(17, input.data(), &length), 0xE123);
  // Lack of room sets the length to 0, not to the size needed.
  EXPECT_EQ(length, 0);
  EXPECT_EQ(decrypt(input, output), 0xE11D);
  EXPECT_EQ(qe_PadStreamEncryptUpdate(nullptr, 0, nullptr, nullptr, nullptr, ctx_), 0xE104);
  // The length is checked before the type, so the wrong type shows only in the next call.
  EXPECT_EQ(qe_PadStreamEncryptUpdate(&foreign, 0, nullptr, nullptr, nullptr, ctx_), 0xE11D);
  EXPECT_EQ(qe_PadStreamEncryptUpdate(&foreign, 1, input.data(), &length, nullptr, ctx_), 0xE106);
  EXPECT_EQ(qe_PadStreamFinal(&stream, nullptr, nullptr, ctx_), 0xE104);
  ASSERT_EQ(qe_PadStreamCreate(params_, key_, 16, iv_.data(), &stream, ctx_), 0);
  EXPECT_EQ(qe_PadStreamFinal(&stream, nullptr, nullptr, ctx_), 0);
  EXPECT_EQ(stream, nullptr);

  const std::pair<u32, u32> modes[] = {
      {5, 0x3009}, {0x1008, 0xE10E}, {0x8007, 0xE801}, {0, 0xE80C}};
  for (const auto& [mode, code] : modes) {
    // 0x1008 borrows a key made under mode 1; its own parameters serve just the create call and
    // are destroyed after it.
    start(mode == 0x1008 ? 1 : mode);
    qe::SymParams* params = params_;
    if (mode == 0x1008) ASSERT_EQ(qe_AESParamsCreate(mode, 128, nullptr, 0, &params, ctx_), 0);
    EXPECT_EQ(qe_PadStreamCreate(params, key_, 16, iv_.data(), &stream, ctx_), code) << mode;
    if (params != params_) qe_AESParamsDestroy(&params, ctx_);
  }
}

}  // namespace
