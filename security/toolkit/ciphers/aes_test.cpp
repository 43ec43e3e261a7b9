/*
 * Tests the software AES through its table of entry points against published vectors, against
 * libcrypto and for the codes it returns on bad arguments. A test typically calls the fixture's
 * start for the mode, then setKey, then process, which begins a stream, feeds the input in random
 * pieces and ends it. The order matters because a key is made with the current parameters.
 * encryptWithLibcrypto takes its input in one go, so agreement also shows that the cutting makes
 * no difference.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

// The bits from 8 up are the mode's parameter, so 0x8007 is mode 7 with a counter of 0x80 = 128
// bits; likewise xts(32) is 0x2008.
constexpr u32 ecb = 1, cbc = 2, cfb128 = 3, ofb = 4, keyWrap = 5, cfb8 = 6, ctr = 0x8007;
constexpr u32 xts(u32 dataUnitLength) { return dataUnitLength << 8 | 8; }

const Bytes zeroIv(16);

class Aes : public Test {
 protected:
  using KeySet = decltype(qe::AesEntries::keySet);

  Aes() { qe_RegisterKpAES(ctx_); }
  // The key goes first, because keyDestroy still takes the parameters.
  ~Aes() override {
    clearKey();
    if (params_) aes_.paramsDestroy(&params_, ctx_);
  }
  // start and setKey run this one after the other, which relies on keyDestroy setting key_ to
  // null.
  void clearKey() {
    if (key_) aes_.keyDestroy(params_, &key_, ctx_);
  }

  void start(u32 mode) {
    clearKey();
    if (params_) aes_.paramsDestroy(&params_, ctx_);
    // Key wrap works on halves of 8 bytes, hence 64 block bits; KnowsItsModes checks that 128 is
    // refused for it.
    ASSERT_EQ(aes_.paramsCreate(mode, mode == keyWrap ? 64 : 128, nullptr, 0, &params_, ctx_), 0);
  }
  // Passing encryptKeySet or decryptKeySet as set makes a key for one direction. Sizes are counted
  // in bits, so 16 bytes become 128.
  void setKey(const Bytes& key, KeySet set = qe::software::aes.keySet) {
    clearKey();
    ASSERT_EQ(set(params_, 8 * key.size(), key.data(), &key_, ctx_), 0);
  }

  // In pieces of any size that the mode allows, half of them in place.
  Bytes process(decltype(qe::AesEntries::encrypt) operation, const Bytes& iv, const Bytes& input,
                u32 unit) {
    qe::SymCtx* object = nullptr;
    EXPECT_EQ(aes_.begin(params_, key_, iv.size(), iv.data(), &object, ctx_), 0);
    // One byte more than needed, still 0xEE at the end unless an operation wrote past its output.
    Bytes output(input.size() + 1, 0xEE);
    for (u32 done = 0; done < input.size();) {
      u32 count = std::min<u32>(input.size() - done, (1 + random_() % 40));
      // Rounded up to whole units: with unit 16, a count of 17 becomes 32. It stays within the
      // input as long as the input is itself a multiple of unit.
      if (count % unit) count = (count / unit + 1) * unit;
      const uint8_t* from = input.data() + done;
      if (random_() % 2) {
        std::copy(from, from + count, output.begin() + done);
        from = output.data() + done;
      }
      EXPECT_EQ(operation(object, count, from, output.data() + done, ctx_), 0);
      done += count;
    }
    EXPECT_EQ(aes_.end(&object, ctx_), 0);
    EXPECT_EQ(output.back(), 0xEE);
    output.pop_back();
    return output;
  }

  const qe::AesEntries& aes_ = qe::software::aes;
  WatchedContext ctx_;
  // The fixed seed gives the same numbers on each run, so a failure can be repeated.
  std::mt19937 random_{4};
  qe::SymParams* params_ = nullptr;
  qe::SymKey* key_ = nullptr;
};

Bytes encryptWithLibcrypto(const std::string& cipher, const Bytes& key, const Bytes& iv,
                           const Bytes& input) {
  const std::unique_ptr<EVP_CIPHER, decltype(&EVP_CIPHER_free)> method(
      EVP_CIPHER_fetch(nullptr, cipher.c_str(), nullptr), EVP_CIPHER_free);
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> object(EVP_CIPHER_CTX_new(),
                                                                               EVP_CIPHER_CTX_free);
  // libcrypto wants this flag before it accepts a wrap cipher, which WrapsKeys asks for.
  EVP_CIPHER_CTX_set_flags(object.get(), EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
  EXPECT_EQ(EVP_EncryptInit_ex2(object.get(), method.get(), key.data(), iv.data(), nullptr), 1);
  // Without padding, ECB and CBC give as many bytes as they get, and whole blocks need no final
  // call.
  EVP_CIPHER_CTX_set_padding(object.get(), 0);
  // Key wrap adds 8 bytes to its input, so there is room to spare until the real length is known.
  Bytes output(input.size() + 16);
  int length = 0;
  EXPECT_EQ(EVP_EncryptUpdate(object.get(), output.data(), &length, input.data(), input.size()), 1);
  output.resize(length);
  return output;
}

TEST_F(Aes, GivesPublishedCiphertexts) {
  // NIST SP 800-38A, appendix F, with the key of 256 bits
  const Bytes key = bytesOf("603DEB1015CA71BE2B73AEF0857D77811F352C073B6108D72D9810A30914DFF4");
  const Bytes input = bytesOf("6BC1BEE22E409F96E93D7E117393172A");
  const char *const iv = "000102030405060708090A0B0C0D0E0F", *const counter =
                                                                 "F0F1F2F3F4F5F6F7F8F9FAFBFCFDFEFF";
  // The input is one block, and there CFB128 and OFB agree: both add it to the encrypted IV and
  // part ways from the second block on. CFB8 shares just the first byte, DC.
  const struct {
    u32 mode;
    const char *iv, *output;
  } cases[] = {{ecb, iv, "F3EED1BDB5D2A03C064B5A7E3DB181F8"},
               {cbc, iv, "F58C4C04D6E5F1BA779EABFB5F7BFBD6"},
               {cfb128, iv, "DC7E84BFDA79164B7ECD8486985D3860"},
               {cfb8, iv, "DC1F1A8520A64DB55FCC8AC554844E88"},
               {ofb, iv, "DC7E84BFDA79164B7ECD8486985D3860"},
               {ctr, counter, "601EC313775789A5B7A7F504BBF3D228"}};
  for (const auto& test : cases) {
    start(test.mode);
    setKey(key);
    EXPECT_EQ(process(aes_.encrypt, bytesOf(test.iv), input, 16), bytesOf(test.output));
  }
}

TEST_F(Aes, AgreesWithLibcrypto) {
  // unit is what the length of a piece must be a multiple of: whole blocks for ECB and CBC, single
  // bytes for the rest.
  const struct {
    u32 mode;
    const char* name;
    u32 unit;
  } modes[] = {{ecb, "ECB", 16}, {cbc, "CBC", 16},  {cfb128, "CFB", 1},
               {ofb, "OFB", 1},  {cfb8, "CFB8", 1}, {ctr, "CTR", 1}};
  for (const auto& [mode, name, unit] : modes) {
    for (int round = 0; round < 500; ++round) {
      const u32 bits = 128 + 64 * (random_() % 3);
      const std::string cipher = "AES-" + std::to_string(bits) + "-" + name;
      const Bytes key = randomBytes(random_, bits / 8);
      Bytes iv = randomBytes(random_, 16);
      // After its first block, the CTR counter carries through fifteen bytes of 0xFF into the
      // first byte.
      if (round % 8 == 0) std::fill(iv.begin() + 1, iv.end(), 0xFF);  // a counter about to overflow
      // The rounds with such an IV get the long messages, up to 299 units; the others stop at 19.
      // Either kind may be empty, so that a stream begins and ends without data.
      const Bytes input = randomBytes(random_, unit * (random_() % (round % 8 ? 20 : 300)));
      const Bytes expected = encryptWithLibcrypto(cipher, key, iv, input);

      // A key for both directions serves them in any order; the others have only one.
      start(mode);
      setKey(key);
      ASSERT_EQ(process(aes_.encrypt, iv, input, unit), expected) << cipher;
      ASSERT_EQ(process(aes_.decrypt, iv, expected, unit), input) << cipher;
      setKey(key, aes_.encryptKeySet);
      ASSERT_EQ(process(aes_.encrypt, iv, input, unit), expected) << cipher;
      // In CFB, OFB and CTR decryption encrypts blocks, so a key for decryption must work with an
      // encryption schedule there.
      setKey(key, aes_.decryptKeySet);
      ASSERT_EQ(process(aes_.decrypt, iv, expected, unit), input) << cipher;
    }
  }
}

// One key serves modes that want different forms of it.
TEST_F(Aes, KeysChangeModes) {
  for (const KeySet set : {aes_.keySet, aes_.decryptKeySet}) {
    start(cbc);
    const Bytes key = randomBytes(random_, 32), iv = randomBytes(random_, 16);
    const Bytes input = randomBytes(random_, 64);
    setKey(key, set);
    // CBC and ECB decrypt blocks while CFB and CTR encrypt them. CBC comes again after CFB to show
    // that the key can return to a form it has left.
    for (const auto& [mode, name] :
         {std::pair{cbc, "CBC"}, {cfb128, "CFB"}, {cbc, "CBC"}, {ctr, "CTR"}, {ecb, "ECB"}}) {
      const Bytes ciphertext = encryptWithLibcrypto(std::string("AES-256-") + name, key, iv, input);
      qe::SymCtx* object = nullptr;
      Bytes output(64);
      // beginV2 takes its own mode, so the parameters stay at CBC while the streams change.
      ASSERT_EQ(aes_.beginV2(params_, key_, mode, 16, iv.data(), &object, ctx_), 0);
      EXPECT_EQ(aes_.decrypt(object, 64, ciphertext.data(), output.data(), ctx_), 0);
      EXPECT_EQ(output, input);
      // The stream starts again.
      EXPECT_EQ(aes_.ctxReset(16, iv.data(), object, ctx_), 0);
      EXPECT_EQ(aes_.decrypt(object, 64, ciphertext.data(), output.data(), ctx_), 0);
      EXPECT_EQ(output, input);
      EXPECT_EQ(aes_.end(&object, ctx_), 0);
    }
  }
}

TEST_F(Aes, CountersKeepTheirWidth) {
  // The last blocks of a counter, and the first of the next round.
  const struct {
    // With 12 bits EFFF turns to E000, as the E lies above the counter and stays, whereas E0FF
    // carries to E100 inside it.
    u32 bits;
    const char *first, *second;
  } cases[] = {{32, "00112233445566778899AABBFFFFFFFF", "00112233445566778899AABB00000000"},
               {12, "00112233445566778899AABBCCDDEFFF", "00112233445566778899AABBCCDDE000"},
               {12, "00112233445566778899AABBCCDDE0FF", "00112233445566778899AABBCCDDE100"},
               {128, "FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF", "00000000000000000000000000000000"}};
  // Zero input leaves the keystream itself as output, which must equal the two counter blocks
  // encrypted by ECB.
  const Bytes key(16, 7), input(32);
  for (const auto& [bits, first, second] : cases) {
    start(bits << 8 | 7);
    setKey(key);
    const Bytes counter = bytesOf(first), counters = counter + bytesOf(second);
    EXPECT_EQ(process(aes_.encrypt, counter, input, 1),
              encryptWithLibcrypto("AES-128-ECB", key, {}, counters))
        << first;
  }
}

TEST_F(Aes, XtsCountsDataUnits) {
  // IEEE 1619 by NIST, with data unit 187
  const Bytes key = bytesOf(
      "EF010CA1A3663E32534349BC0BAE62232A1573348568FB9EF41768A7674F507A727F98755397D0E0AA32F83033"
      "8CC7A926C773F09E57B357CD156AFBCA46E1A0");
  start(xts(32));
  setKey(key);
  Bytes iv(16);
  iv[0] = 187;
  EXPECT_EQ(
      process(aes_.encrypt, iv,
              bytesOf("ED98E01770A853B49DB9E6AAF88F0A41B9B56E91A5A2B11D40529254F5523E75"), 16),
      bytesOf("CA20C55E8DC149687D2541DE39C3DF6300BB5A163C10CED3666B1357DB8BD39D"));

  // A stream runs through the units and may begin inside of one. The IV holds both numbers.
  for (int round = 0; round < 300; ++round) {
    const u32 unitBlocks = 1 + random_() % 8, first = random_() % unitBlocks;
    // From 0xFFFE the five units run to 0x10002, carrying into the third byte of the number. The
    // other choice, below 256, may cross from one byte to two.
    const u32 unit = random_() % 2 ? 0xFFFE : random_() % 256;
    const Bytes key = randomBytes(random_, random_() % 2 ? 32 : 64);
    // XTS splits the key into one for data and one for the tweak, so 32 bytes make AES-128: 4 * 32
    // = 128.
    const std::string cipher = "AES-" + std::to_string(4 * key.size()) + "-XTS";
    const Bytes units = randomBytes(random_, 16 * unitBlocks * 5);
    Bytes expected;
    // libcrypto takes one tweak for a call, so each unit is encrypted by itself, with its number
    // lowest byte first.
    for (u32 i = 0; i < 5; ++i) {
      Bytes tweak(16);
      for (u32 j = 0; j < 4; ++j) tweak[j] = (unit + i) >> 8 * j;
      const auto start = units.begin() + i * 16 * unitBlocks;
      expected =
          expected + encryptWithLibcrypto(cipher, key, tweak, {start, start + 16 * unitBlocks});
    }
    start(xts(16 * unitBlocks));
    setKey(key);
    Bytes iv(16);
    for (u32 j = 0; j < 4; ++j) iv[j] = unit >> 8 * j;
    // Byte 8 holds the block to start with. With units of 4 blocks and first = 3, the leading 48
    // bytes drop out of input and output, and one block remains of the first unit.
    iv[8] = first;
    const Bytes input(units.begin() + 16 * first, units.end());
    const Bytes output(expected.begin() + 16 * first, expected.end());
    ASSERT_EQ(process(aes_.encrypt, iv, input, 16), output);
    ASSERT_EQ(process(aes_.decrypt, iv, output, 16), input);
  }
}

TEST_F(Aes, WrapsKeys) {
  // RFC 3394, 4.6
  const Bytes key = bytesOf("000102030405060708090A0B0C0D0E0F101112131415161718191A1B1C1D1E1F");
  const Bytes data = bytesOf("00112233445566778899AABBCCDDEEFF000102030405060708090A0B0C0D0E0F");
  const Bytes published =
      bytesOf("28C9F404C4B810F4CBCCB35CFB87F8263F5786E2D80ED326CBC7F0E71A99F43BFB988B9B7A02DD21");
  start(keyWrap);
  setKey(key);
  Bytes wrapped(40), unwrapped(32);
  u32 length = 0;
  // Without an output buffer the call just reports the length needed, 32 + 8.
  EXPECT_EQ(aes_.keyWrap(params_, key_, 32, data.data(), &length, nullptr, ctx_), 0);
  EXPECT_EQ(length, 40);
  EXPECT_EQ(aes_.keyWrap(params_, key_, 32, data.data(), &length, wrapped.data(), ctx_), 0);
  EXPECT_EQ(wrapped, published);

  for (int round = 0; round < 500; ++round) {
    const Bytes key = randomBytes(random_, 16 + 8 * (random_() % 3));
    const Bytes data = randomBytes(random_, 8 * (2 + random_() % 10));
    setKey(key);
    // Room for the 8 added bytes and one guard byte, which is checked and dropped before the
    // comparison.
    wrapped.assign(data.size() + 9, 0xEE);
    length = data.size() + 8;
    ASSERT_EQ(aes_.keyWrap(params_, key_, data.size(), data.data(), &length, wrapped.data(), ctx_),
              0);
    EXPECT_EQ(wrapped.back(), 0xEE);
    wrapped.pop_back();
    // 0xA6 eight times is the initial value that RFC 3394 sets by default.
    ASSERT_EQ(wrapped, encryptWithLibcrypto("AES-" + std::to_string(8 * key.size()) + "-WRAP", key,
                                            Bytes(8, 0xA6), data));

    setKey(key, aes_.decryptKeySet);
    unwrapped.assign(data.size(), 0xEE);
    length = data.size();
    // One flipped bit anywhere must fail the integrity check, and unwrapped must keep its 0xEE
    // instead of receiving wrong key data.
    wrapped[random_() % wrapped.size()] ^= 1 << random_() % 8;
    ASSERT_EQ(aes_.keyUnwrap(params_, key_, wrapped.size(), wrapped.data(), &length,
                             unwrapped.data(), ctx_),
              0xE80B);
    ASSERT_EQ(unwrapped, Bytes(data.size(), 0xEE));
  }
  setKey(key);
  length = 32;
  unwrapped.resize(32);
  EXPECT_EQ(aes_.keyUnwrap(params_, key_, 40, published.data(), &length, unwrapped.data(), ctx_),
            0);
  EXPECT_EQ(unwrapped, data);

  // 0, 8 and 17 are below 16 or no multiple of 8. 32 is a fitting size, but its result takes 40
  // bytes and length was set to 32.
  const std::pair<u32, u32> wrapCodes[] = {{0, 0xE11D}, {8, 0xE11D}, {17, 0xE11D}, {32, 0xE123}};
  for (const auto& [size, code] : wrapCodes) {
    EXPECT_EQ(aes_.keyWrap(params_, key_, size, data.data(), &length, wrapped.data(), ctx_), code);
  }
  // Wrapped data has at least 24 bytes, so 16 fails here though it can be wrapped; 48 would give
  // 40 bytes.
  const std::pair<u32, u32> codes[] = {{0, 0xE11D}, {16, 0xE11D}, {25, 0xE11D}, {48, 0xE123}};
  for (const auto& [size, code] : codes) {
    EXPECT_EQ(aes_.keyUnwrap(params_, key_, size, data.data(), &length, unwrapped.data(), ctx_),
              code);
  }
  start(ecb);
  setKey(key);
  // Ample room, so that a short buffer cannot be the reason for the refusal.
  length = 100;
  EXPECT_EQ(aes_.keyWrap(params_, key_, 16, data.data(), &length, wrapped.data(), ctx_), 0xE801);
}

TEST_F(Aes, KnowsItsModes) {
  // Parameters at their limits: 0x8007 asks for 128 counter bits and 0x8107 for 129; XTS units of
  // 16 bytes pass, but not 0, 15 or 24. Mode 9 with 64 block bits gives 0xE80A and not 0xE801, so
  // the block size is checked before the mode.
  const struct {
    u32 mode, blockBits, code;
  } cases[] = {{0, 128, 0},           {9, 128, 0xE801},      {0x8007, 128, 0},
               {0x8107, 128, 0xE801}, {0x1008, 128, 0},      {0x0F08, 128, 0xE801},
               {0x1808, 128, 0xE801}, {5, 128, 0xE80A},      {5, 64, 0},
               {1, 64, 0xE80A},       {0x0008, 128, 0xE801}, {9, 64, 0xE80A}};
  for (const auto& [mode, blockBits, code] : cases) {
    qe::SymParams* params = nullptr;
    EXPECT_EQ(aes_.paramsCreate(mode, blockBits, nullptr, 0, &params, ctx_), code) << mode;
    // A refused creation leaves params null, which paramsDestroy answers with 0xE101.
    EXPECT_EQ(aes_.paramsDestroy(&params, ctx_), code ? 0xE101 : 0);
  }

  // XTS counts both of its keys, so 512 bits are two of 256, while ECB refuses that length.
  const struct {
    u32 mode, bits, code;
  } keys[] = {{1, 160, 0xE110}, {1, 512, 0xE110}, {xts(16), 128, 0xE110}, {xts(16), 512, 0}};
  const Bytes bytes(64);
  for (const auto& [mode, bits, code] : keys) {
    start(mode);
    EXPECT_EQ(aes_.keySet(params_, bits, bytes.data(), &key_, ctx_), code);
  }
}

// Many calls break several rules at once, and the code returned shows which check comes first. The
// call after it often puts that argument right to reach the next check, so these lines pin the
// order of the checks.
TEST_F(Aes, ChecksItsArguments) {
  Bytes buffer(32, 0xEE);
  const uint8_t* const data = buffer.data();
  uint8_t* const output = buffer.data() + 16;
  qe::SymKey foreignKey{{qe::typeAesParams}};
  qe::SymParams foreignParams{{qe::typeAesKey}};
  qe::SymParams* noParams = nullptr;
  qe::SymKey* noKey = nullptr;
  qe::SymCtx foreignCtx{{qe::typeAesKey}}, *object = nullptr;
  u32 length = 0;
  // The parameters name no mode, which begin answers with 0xE80C below, while beginV2 brings its
  // own.
  start(0);

  EXPECT_EQ(aes_.paramsCreate(1, 64, nullptr, 0, nullptr, ctx_), 0xE102);
  EXPECT_EQ(aes_.paramsGet(nullptr, nullptr, nullptr, ctx_), 0xE101);
  EXPECT_EQ(aes_.paramsGet(&foreignParams, nullptr, nullptr, ctx_), 0xE120);
  EXPECT_EQ(aes_.paramsGet(&foreignParams, &length, nullptr, ctx_), 0xE103);
  EXPECT_EQ(aes_.paramsDestroy(nullptr, ctx_), 0xE102);
  EXPECT_EQ(aes_.paramsDestroy(&noParams, ctx_), 0xE101);

  EXPECT_EQ(aes_.keySet(nullptr, 1, nullptr, nullptr, ctx_), 0xE11C);
  EXPECT_EQ(aes_.keySet(nullptr, 1, data, nullptr, ctx_), 0xE101);
  EXPECT_EQ(aes_.keySet(&foreignParams, 1, data, nullptr, ctx_), 0xE10D);
  EXPECT_EQ(aes_.keySet(&foreignParams, 1, data, &noKey, ctx_), 0xE103);
  EXPECT_EQ(aes_.keyGen(params_, 128, &noKey, ctx_), 0xE108);
  ctx_.failAt(1);
  EXPECT_EQ(aes_.keySet(params_, 128, data, &noKey, ctx_), 0xF001);
  EXPECT_EQ(noKey, nullptr);
  EXPECT_EQ(aes_.keyDestroy(nullptr, nullptr, ctx_), 0xE101);
  EXPECT_EQ(aes_.keyDestroy(params_, nullptr, ctx_), 0xE10D);
  EXPECT_EQ(aes_.keyDestroy(params_, &noKey, ctx_), 0xE10C);

  setKey(Bytes(16, 1), aes_.encryptKeySet);
  EXPECT_EQ(aes_.keyGet(params_, nullptr, nullptr, nullptr, ctx_), 0xE10C);
  EXPECT_EQ(aes_.keyGet(params_, key_, nullptr, nullptr, ctx_), 0xE10F);
  // One bit short: the call must report the 128 it needs and write no key.
  length = 127;
  EXPECT_EQ(aes_.keyGet(params_, &foreignKey, &length, nullptr, ctx_), 0xE10E);
  EXPECT_EQ(aes_.keyGet(params_, key_, &length, output, ctx_), 0xE123);
  EXPECT_EQ(length, 128);

  EXPECT_EQ(aes_.begin(nullptr, nullptr, 0, nullptr, nullptr, ctx_), 0xE101);
  EXPECT_EQ(aes_.begin(&foreignParams, nullptr, 0, nullptr, nullptr, ctx_), 0xE10C);
  EXPECT_EQ(aes_.begin(&foreignParams, &foreignKey, 0, nullptr, nullptr, ctx_), 0xE105);
  EXPECT_EQ(aes_.begin(&foreignParams, &foreignKey, 0, nullptr, &object, ctx_), 0xE103);
  EXPECT_EQ(aes_.begin(params_, &foreignKey, 0, nullptr, &object, ctx_), 0xE80C);
  EXPECT_EQ(aes_.beginV2(params_, &foreignKey, 9, 0, nullptr, &object, ctx_), 0xE801);
  EXPECT_EQ(aes_.beginV2(params_, &foreignKey, 2, 0, nullptr, &object, ctx_), 0xE10E);
  EXPECT_EQ(aes_.beginV2(params_, key_, xts(16), 0, nullptr, &object, ctx_), 0xE10E);
  EXPECT_EQ(aes_.beginV2(params_, key_, 2, 16, nullptr, &object, ctx_), 0xE807);
  EXPECT_EQ(aes_.beginV2(params_, key_, 2, 15, data, &object, ctx_), 0xE808);
  EXPECT_EQ(object, nullptr);

  ASSERT_EQ(aes_.beginV2(params_, key_, cbc, 16, data, &object, ctx_), 0);
  EXPECT_EQ(aes_.encrypt(nullptr, 1, nullptr, nullptr, ctx_), 0xE104);
  EXPECT_EQ(aes_.encrypt(&foreignCtx, 1, nullptr, nullptr, ctx_), 0xE11C);
  EXPECT_EQ(aes_.encrypt(&foreignCtx, 1, data, nullptr, ctx_), 0xE120);
  // With length 0 the null pointers pass, so the wrong type of the stream is what gets reported.
  EXPECT_EQ(aes_.encrypt(&foreignCtx, 0, nullptr, nullptr, ctx_), 0xE106);
  // The key was set for encryption, so decryption fails even for empty input.
  EXPECT_EQ(aes_.decrypt(object, 0, nullptr, nullptr, ctx_), 0xE10E);
  EXPECT_EQ(aes_.encrypt(object, 0, nullptr, nullptr, ctx_), 0);
  EXPECT_EQ(aes_.encrypt(object, 15, data, output, ctx_), 0xE11D);
  EXPECT_EQ(aes_.end(&object, ctx_), 0);
  // end has set object to null, so a second call gets the same code as encrypt without a stream.
  EXPECT_EQ(aes_.end(&object, ctx_), 0xE104);

  // Nothing streams in key-wrap mode.
  ASSERT_EQ(aes_.beginV2(params_, key_, keyWrap, 16, data, &object, ctx_), 0);
  EXPECT_EQ(aes_.encrypt(object, 16, data, output, ctx_), 0xE801);
  EXPECT_EQ(aes_.end(&object, ctx_), 0);
  // data and output are halves of this buffer, so one comparison shows that none of the refused
  // calls wrote to either.
  EXPECT_EQ(buffer, Bytes(32, 0xEE));
}

}  // namespace
