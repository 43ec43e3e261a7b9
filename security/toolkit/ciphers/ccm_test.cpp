/*
 * Checks the CCM functions that registering AES puts into the context, against a published packet,
 * against libcrypto and with bad input. The fixture owns parameters, key and mode; a test swaps
 * the last two with setKey, then opens a sealed message in one call or drives the begin, update
 * and end functions itself. Expected results are bare numbers, so a changed error code shows up
 * here.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

struct Message {
  Bytes key, nonce, aad, plaintext;
  u32 tagLength;
};

// The ciphertext and the tag behind it.
Bytes sealWithLibcrypto(const Message& message) {
  // The key's size picks the method: 16 bytes give index 0, 24 give 1, 32 give 2.
  const EVP_CIPHER* const methods[] = {EVP_aes_128_ccm(), EVP_aes_192_ccm(), EVP_aes_256_ccm()};
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> object(EVP_CIPHER_CTX_new(),
                                                                               EVP_CIPHER_CTX_free);
  EVP_CIPHER_CTX* const ccm = object.get();
  EVP_EncryptInit_ex(ccm, methods[message.key.size() / 8 - 2], nullptr, nullptr, nullptr);
  // Both lengths come after the cipher and before key and nonce, because libcrypto uses them when
  // it sets those up.
  EVP_CIPHER_CTX_ctrl(ccm, EVP_CTRL_AEAD_SET_IVLEN, message.nonce.size(), nullptr);
  EVP_CIPHER_CTX_ctrl(ccm, EVP_CTRL_AEAD_SET_TAG, message.tagLength, nullptr);
  EVP_EncryptInit_ex(ccm, nullptr, nullptr, message.key.data(), message.nonce.data());
  const u32 length = message.plaintext.size();
  Bytes output(length + message.tagLength);
  int count;
  // With neither input nor output, this announces the text's length, which libcrypto wants before
  // any aad.
  EVP_EncryptUpdate(ccm, nullptr, &count, nullptr, length);
  if (!message.aad.empty()) {
    EVP_EncryptUpdate(ccm, nullptr, &count, message.aad.data(), message.aad.size());
  }
  // An empty vector may give a null pointer, and libcrypto tells the kinds of call apart by which
  // pointers are null. A real address makes the empty text count as text.
  const uint8_t nothing = 0;
  EVP_EncryptUpdate(ccm, output.data(), &count, length ? message.plaintext.data() : &nothing,
                    length);
  EVP_CIPHER_CTX_ctrl(ccm, EVP_CTRL_AEAD_GET_TAG, message.tagLength, output.data() + length);
  return output;
}

class Ccm : public Test {
 protected:
  Ccm() {
    qe_RegisterKpAES(ctx_);
    qe_AESParamsCreate(0, 128, nullptr, 0, &params_, ctx_);
    setKey(Bytes(16, 1));
  }
  ~Ccm() override {
    clearKey();
    qe_AESParamsDestroy(&params_, ctx_);
  }
  // The mode goes first, since it holds a pointer to the key.
  void clearKey() {
    if (mode_) qe_ModeKeyDestroy(&mode_, ctx_);
    if (key_) qe_AESKeyDestroy(params_, &key_, ctx_);
  }
  void setKey(const Bytes& key, u32 mode = 1) {
    clearKey();
    ASSERT_EQ(qe_AESKeySet(params_, 8 * key.size(), key.data(), &key_, ctx_), 0);
    ASSERT_EQ(qe_ModeKeyCreate(params_, key_, mode, &mode_, ctx_), 0);
  }
  // sealed holds the ciphertext and the tag behind it, and its size counts both.
  u32 open(const Message& message, const Bytes& sealed, Bytes& plaintext) {
    return ctx_->aes.ccmStarAuthDecrypt(params_, key_, message.nonce.size(), message.nonce.data(),
                                        message.aad.size(), message.aad.data(), sealed.size(),
                                        sealed.data(), message.tagLength, plaintext.data(), ctx_);
  }

  WatchedContext ctx_;
  std::mt19937 random_{5};
  qe::SymParams* params_ = nullptr;
  qe::SymKey* key_ = nullptr;
  qe::ModeKey* mode_ = nullptr;
};

TEST_F(Ccm, GivesThePublishedPacket) {
  // RFC 3610, packet vector 1
  const Message message{bytesOf("C0C1C2C3C4C5C6C7C8C9CACBCCCDCECF"),
                        bytesOf("00000003020100A0A1A2A3A4A5"), bytesOf("0001020304050607"),
                        bytesOf("08090A0B0C0D0E0F101112131415161718191A1B1C1D1E"), 8};
  // 31 bytes: 23 of ciphertext and 8 of tag.
  const Bytes sealed = bytesOf("588C979A61C663D2F066D0C2C0F989806D5F6B61DAC38417E8D12CFDF926E0");
  setKey(message.key);
  Bytes opened(message.plaintext.size());
  EXPECT_EQ(open(message, sealed, opened), 0);
  EXPECT_EQ(opened, message.plaintext);
}

TEST_F(Ccm, AgreesWithLibcrypto) {
  const u32 tagLengths[] = {4, 6, 8, 10, 12, 14, 16};
  for (int round = 0; round < 1000; ++round) {
    // From time to time the encoding of the lengths changes.
    const u32 aadLength = round % 100 ? random_() % 60 : 0xFF00 - round / 100 % 2;
    // Rounds 0, 100, 200 and so on have at least 0x10000 bytes, too many for a two-byte length,
    // and the counter widens as well. Their aad switches between 0xFF00 and 0xFEFF bytes, the two
    // sides of the border where its length prefix shrinks from six bytes to two. Being even, these
    // rounds drive mode1.
    const u32 length = round % 100 ? random_() % 100 : 0x10000 + random_() % 100;
    // Nonces have 7 to 13 bytes, but at most 12 with a long text, since 13 would leave too few for
    // its length.
    const Message message{randomBytes(random_, 16 + 8 * (random_() % 3)),
                          randomBytes(random_, 7 + random_() % (length >> 16 ? 6 : 7)),
                          randomBytes(random_, aadLength), randomBytes(random_, length),
                          tagLengths[random_() % 7]};
    const Bytes sealed = sealWithLibcrypto(message);

    setKey(message.key, 1 + round % 2);
    const qe::ModeEntries& ccm = round % 2 ? ctx_->mode2 : ctx_->mode1;
    qe::ModeCtx* object = nullptr;
    ASSERT_EQ(ccm.begin(params_, mode_, message.nonce.size(), message.nonce.data(), aadLength,
                        length, message.tagLength, &object, ctx_),
              0);
    // Pieces of 1 to 17 bytes end inside blocks, on their borders and just past them, which
    // exercises the buffering. An empty input makes no call, so encryptEnd must cope with aad that
    // is still open.
    const auto inPieces = [&](u32 total, auto process) {
      for (u32 done = 0; done < total;) {
        const u32 count = std::min<u32>(total - done, 1 + random_() % (total > 1000 ? 9999 : 17));
        ASSERT_EQ(process(done, count), 0);
        done += count;
      }
    };
    Bytes output(sealed.size());
    inPieces(aadLength, [&](u32 done, u32 count) {
      return ccm.aadUpdate(object, count, message.aad.data() + done, ctx_);
    });
    inPieces(length, [&](u32 done, u32 count) {
      return ccm.encryptUpdate(object, count, message.plaintext.data() + done, output.data() + done,
                               ctx_);
    });
    ASSERT_EQ(ccm.encryptEnd(&object, message.tagLength, output.data() + length, ctx_), 0);
    ASSERT_EQ(output, sealed);

    Bytes opened(length + 1, 0xEE);
    ASSERT_EQ(open(message, sealed, opened), 0);
    EXPECT_EQ(opened.back(), 0xEE);
    opened.pop_back();
    ASSERT_EQ(opened, message.plaintext);
  }
}

TEST_F(Ccm, ShowsNothingForged) {
  const Message message{Bytes(16, 1), Bytes(13, 2), Bytes(8, 3), Bytes(20, 4), 8};
  const Bytes sealed = sealWithLibcrypto(message), untouched(20, 0xEE);
  Bytes output = untouched;
  for (u32 i = 0; i < sealed.size(); ++i) {
    Bytes forged = sealed;
    forged[i] ^= 1;
    ASSERT_EQ(open(message, forged, output), 0xE80E);
  }
  Message other = message;
  other.nonce[0] ^= 1;
  EXPECT_EQ(open(other, sealed, output), 0xE80E);
  other = message;
  other.aad.pop_back();
  EXPECT_EQ(open(other, sealed, output), 0xE80E);
  // 27 bytes still divide into 19 of text and 8 of tag, so this fails on the tag; the 7 bytes
  // after it can't hold a tag and fail on the length.
  EXPECT_EQ(open(message, {sealed.begin(), sealed.end() - 1}, output), 0xE80E);
  EXPECT_EQ(open(message, {sealed.begin(), sealed.begin() + 7}, output), 0xE11D);
  EXPECT_EQ(output, untouched);
}

TEST_F(Ccm, ChecksItsArguments) {
  const uint8_t nonce[16] = {};
  // The last cases sit on the length field's limits: 13 bytes of nonce leave two, good for 65535,
  // and 12 leave three, good for 2^24 - 1.
  const struct {
    u32 mode, nonceLength, length, tagLength, code;
  } cases[] = {{1, 13, 0, 0, 0xE129}, {2, 13, 0, 0, 0},           {1, 13, 0, 2, 0xE129},
               {1, 13, 0, 3, 0xE129}, {1, 13, 0, 18, 0xE129},     {1, 6, 0, 4, 0xE11D},
               {1, 14, 0, 4, 0xE11D}, {1, 13, 65535, 4, 0},       {1, 13, 65536, 4, 0xE11D},
               {1, 12, 65536, 4, 0},  {1, 12, 1 << 24, 4, 0xE11D}};
  for (const auto& [mode, nonceLength, length, tagLength, code] : cases) {
    setKey(Bytes(16, 1), mode);
    const qe::ModeEntries& ccm = mode == 1 ? ctx_->mode1 : ctx_->mode2;
    qe::ModeCtx* object = nullptr;
    EXPECT_EQ(ccm.begin(params_, mode_, nonceLength, nonce, 0, length, tagLength, &object, ctx_),
              code);
    if (object) {
      // A wrong tag length must leave the context usable for the next call.
      EXPECT_EQ(ccm.encryptEnd(&object, tagLength + 1, nullptr, ctx_), 0xE123);
      uint8_t tag[16];
      // No text was given, so a promised length other than 0 makes the end fail, yet the context
      // is released all the same.
      EXPECT_EQ(ccm.encryptEnd(&object, tagLength, tag, ctx_), length ? 0xE129 : 0);
    }
    EXPECT_EQ(object, nullptr);
  }

  // Without a tag there are no associated data.
  setKey(Bytes(16, 1), 2);
  qe::ModeCtx* object = nullptr;
  ASSERT_EQ(ctx_->mode2.begin(params_, mode_, 13, nonce, 0, 1, 0, &object, ctx_), 0);
  EXPECT_EQ(ctx_->mode2.aadUpdate(object, 0, nullptr, ctx_), 0);
  EXPECT_EQ(ctx_->mode2.aadUpdate(object, 1, nonce, ctx_), 0xE11D);
  // Refused without ending the context, which the calls below go on using.
  EXPECT_EQ(ctx_->mode2.decryptEnd(&object, 4, nullptr, ctx_), 0xE11D);
  uint8_t byte = 0;
  EXPECT_EQ(ctx_->mode2.decryptUpdate(object, 1, &byte, &byte, ctx_), 0);
  EXPECT_EQ(ctx_->mode2.decryptEnd(&object, 0, nullptr, ctx_), 0);
}

}  // namespace
