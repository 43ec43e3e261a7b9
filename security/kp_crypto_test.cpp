/*
 * Compares the crypto object with libcrypto and with known values. Where both can do a job, one
 * side encrypts, signs or multiplies and the other checks it; elsewhere two calls of the object
 * must agree. The fixture gives each test a new object, a fixed key and IV, and an output string
 * that is often left filled on purpose, to show whether a call appends, replaces or leaves it
 * alone. Failures are checked by code and message through one helper.
 */
#include "security/kp_crypto.h"

#include <gmock/gmock.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/obj_mac.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "runtime/pin/pin.h"
#include "runtime/text/base64.h"
#include "security/sym_cipher.h"
#include "testing/toolkit.h"

using namespace testing;
using namespace yul;
using namespace std::literals;

namespace {

std::string text(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }

// The code of the error that the call throws, whose message has the text.
template <class Call>
int codeOf(Call call, std::string_view message) {
  try {
    call();
  } catch (const crypto::crypto_error& error) {
    EXPECT_THAT(error.what(), AllOf(StartsWith("yul::crypto::crypto_error: "), HasSubstr(message)));
    EXPECT_THAT(error.what(), EndsWith("; error=" + std::to_string(error.code())));
    return error.code();
  }
  ADD_FAILURE() << "nothing thrown: " << message;
  return 0;
}

// Encrypts or decrypts in one go with libcrypto, as the independent side of the comparisons. CBC
// pads here by default, counter mode doesn't.
std::string cipher(const EVP_CIPHER* method, const std::string& key, const std::string& iv,
                   std::string_view input, bool encrypts) {
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> object(EVP_CIPHER_CTX_new(),
                                                                               EVP_CIPHER_CTX_free);
  // The cast also drops const, because the key, the IV and the input are read through the same
  // helper that gives the writable output.
  const auto bytes = [](auto& text) { return (uint8_t*)text.data(); };
  // Padding adds at most one block of 16 bytes.
  std::string output(input.size() + 16, '\0');
  int first = 0, last = 0;
  EVP_CipherInit_ex(object.get(), method, nullptr, bytes(key), bytes(iv), encrypts);
  EVP_CipherUpdate(object.get(), bytes(output), &first, bytes(input), input.size());
  // When decrypting CBC, this fails unless the padding is right, so it also tells whether key,
  // mode and text belong together.
  EXPECT_EQ(EVP_CipherFinal_ex(object.get(), bytes(output) + first, &last), 1);
  output.resize(first + last);
  return output;
}

class KpCrypto : public Test {
 protected:
  crypto::KpCrypto crypto_;
  const std::string key_ = std::string(32, 'k'), iv_ = std::string(16, 'v');
  // The IV of the Base64 texts, which carry none themselves.
  const std::string zeroIv_ = std::string(16, '\0');
  std::string output_;
};

TEST_F(KpCrypto, AppendsDigests) {
  const struct {
    void (crypto::KpCrypto::*digest)(std::string_view, std::string&) const;
    // Only the first 16 bytes of each digest, which is all of MD5; of the longer ones the rest is
    // checked by length alone.
    const char* ofAbc;
    size_t length;
  } cases[] = {{&crypto::KpCrypto::md5, "900150983CD24FB0D6963F7D28E17F72", 16},
               {&crypto::KpCrypto::sha1, "A9993E364706816ABA3E25717850C26C", 20},
               {&crypto::KpCrypto::sha256, "BA7816BF8F01CFEA414140DE5DAE2223", 32},
               {&crypto::KpCrypto::sha512, "DDAF35A193617ABACC417349AE204131", 64}};
  for (const auto& [digest, ofAbc, length] : cases) {
    std::string output = "old";
    (crypto_.*digest)("abc", output);
    // The 3 bytes of "old" stay in front, since digests are appended.
    EXPECT_EQ(output.size(), 3 + length);
    EXPECT_THAT(output, StartsWith("old" + text(bytesOf(ofAbc))));
  }
  EXPECT_EQ(crypto::sensitive(crypto_, ""), "d41d8cd98f00b204e9800998ecf8427e");
}

TEST_F(KpCrypto, DrawsRandomBytes) {
  std::string first = "12345", second;
  // Starts with 5 bytes and must end with 21, not 26: random bytes replace the output.
  crypto_.randomBytes(21, first);
  crypto_.randomBytes(21, second);
  EXPECT_EQ(first.size(), 21);
  EXPECT_NE(first, second);
  // Two objects must not start from the same seed. Equal numbers by chance are possible, once in
  // 2^32 runs.
  EXPECT_NE(crypto::KpCrypto().randomUint32(), crypto::KpCrypto().randomUint32());
  EXPECT_EQ(codeOf([&] { crypto_.randomBytes(0, first); }, "Could not generate random bytes"),
            0xE123);
}

TEST_F(KpCrypto, EncryptsLikeOthers) {
  crypto_.generateAes256Key(output_);
  EXPECT_EQ(output_.size(), 32);

  // The empty text comes first, while output_ still holds the 32 bytes of the new key, so
  // decrypting nothing has to clear it.
  for (const auto& plaintext : {""s, "hello"s, std::string(1000, 'x')}) {
    std::string ciphertext = "old";
    crypto_.encrypt(key_, plaintext, iv_, ciphertext);
    EXPECT_EQ(ciphertext, "old" + cipher(EVP_aes_256_ctr(), key_, iv_, plaintext, true));
    // Skips "old". What remains is as long as the plaintext, for counter mode needs no padding.
    crypto_.decrypt(key_, std::string_view(ciphertext).substr(3), iv_, output_);
    EXPECT_EQ(output_, plaintext);
  }

  // The number of an envelope begins its IV and the envelope itself.
  std::string envelope, next;
  crypto_.encryptWithCounterIv(key_, "some text", envelope);
  crypto_.encryptWithCounterIv(key_, "some text", next);
  // The number is kept with its lowest byte first, so the next envelope differs by one right at
  // the start.
  EXPECT_EQ(next[0], envelope[0] + 1);
  const std::string number = envelope.substr(0, 4);
  // 4 bytes of number and 12 zero bytes make the 16 of the IV. The ciphertext begins after the
  // number, at offset 4.
  EXPECT_EQ(
      cipher(EVP_aes_256_cbc(), key_, number + std::string(12, '\0'), envelope.substr(4), false),
      "some text");
  crypto_.decryptWithCounterIv(key_, next, output_);
  EXPECT_EQ(output_, "some text");

  std::string base64, ciphertext;
  crypto_.encryptToBase64(key_, "14 bytes long.", base64, true);
  // 2 bytes of length and 14 of text fill a block exactly, so the padding adds a whole one: 32
  // bytes, which Base64 turns into 4 * 11 = 44 characters.
  EXPECT_EQ(base64.size(), 44);
  ASSERT_TRUE(string::base64::decode(string::base64::standard, ciphertext, base64));
  // The length stands in front with its high byte first; octal 016 is 14.
  EXPECT_EQ(cipher(EVP_aes_256_cbc(), key_, zeroIv_, ciphertext, false),
            "\0\016"
            "14 bytes long."s);
  crypto_.decryptFromBase64(key_, base64, output_, true);
  EXPECT_EQ(output_, "14 bytes long.");
  base64.clear();
  crypto_.encryptToBase64(key_, "2A", base64, true);
  // Neither the case of the digits nor the missing leading zeros matter: "2A" is the pin 0000002a.
  EXPECT_EQ(crypto_.decryptPin(key_, base64), pin::Pin("0000002a"));

  // 72 bytes need a second block, as SHA-512 gives 64. The first must be the hash of the secret, a
  // counter of 1 in four bytes and the shared info, in this order.
  crypto_.deriveKey("info", "secret", 72, output_);
  std::string block;
  crypto_.sha512("secret\0\0\0\1info"s, block);
  EXPECT_THAT(output_, AllOf(SizeIs(72), StartsWith(block)));
}

TEST_F(KpCrypto, StreamsInPieces) {
  // The first cipher gets no IV and makes its own; the other two are given it, so all three start
  // from the same state. It must therefore be declared first.
  crypto::SymCipher cipher(crypto_, key_), again(crypto_, key_, cipher.iv()),
      back(crypto_, key_, cipher.iv());
  const std::string plaintext(1000, 'p');
  std::string pieces, whole;
  // The pieces have 0, 1, 2 and so on up to 44 bytes, 990 together, and substr cuts the last to
  // the 10 that remain. They cross block borders at uneven places, so the cipher has to carry its
  // position from call to call.
  for (size_t i = 0, count = 0; i < plaintext.size(); i += count++) {
    cipher.encrypt(std::string_view(plaintext).substr(i, count), pieces);
  }
  again.encrypt(plaintext, whole);
  EXPECT_EQ(pieces, whole);
  back.decrypt(whole, output_);
  EXPECT_EQ(output_, plaintext);
  EXPECT_EQ(cipher.iv().size(), 16);
  EXPECT_NE(crypto::SymCipher(crypto_, key_).iv(), cipher.iv());
}

TEST_F(KpCrypto, OpensOnlyWhatHasItsTag) {
  std::string sealed, tag;
  crypto_.encryptAndMac(key_, "short iv", "mac", "a secret", sealed, tag);
  EXPECT_EQ(tag.size(), 16);
  crypto_.decryptAndVerifyMac(key_, "short iv", "mac", sealed, tag, output_);
  EXPECT_EQ(output_, "a secret");

  std::string changed = sealed;
  changed[3] ^= 1;
  // Besides a flipped bit, tags that are a byte short, a byte long or empty must fail: the length
  // has to match, not just the common part. An empty text doesn't get by with the tag of another.
  const std::pair<std::string, std::string> wrong[] = {
      {changed, tag}, {sealed, tag.substr(0, 15)}, {sealed, tag + '\0'}, {sealed, ""}, {"", tag}};
  output_ = "untouched";
  for (const auto& pair : wrong) {
    EXPECT_EQ(codeOf(
                  [&] {
                    crypto_.decryptAndVerifyMac(key_, "short iv", "mac", pair.first, pair.second,
                                                output_);
                  },
                  "decmac failure: HMAC mismatch"),
              65535);
  }
  // The tag is checked before anything is written, so a refused text leaves no trace in the
  // output.
  EXPECT_EQ(output_, "untouched");
}

TEST_F(KpCrypto, TellsWhatIsWrong) {
  // Makes Base64 texts that open under the key but whose content encryptToBase64 would not
  // produce, as the caller writes the length bytes itself.
  const auto base64Of = [&](std::string_view plaintext) {
    std::string ciphertext, base64;
    crypto_.symEncrypt(key_, plaintext, zeroIv_, true, 2, 2, ciphertext);
    string::base64::encode(string::base64::standard, base64, ciphertext);
    return base64;
  };
  // The first has a correct length of 3 but no pin; the second claims 7 bytes and has 5; the third
  // has one byte where the length takes two. The sv suffix keeps the zero bytes.
  const std::string noPin = base64Of("\0\003xyz"sv), wrongLength = base64Of("\0\007fiver"sv),
                    tooShort = base64Of("\0"sv);
  // Two whole blocks, so the size is accepted and only the padding turns out wrong.
  std::string garbage(32, 'g'), garbage64;
  string::base64::encode(string::base64::standard, garbage64, garbage);
  const struct {
    std::function<void()> call;
    const char* message;
    // Tells cases with one message apart. Under "Could not SymCipher decrypt padded", wrong
    // padding gives 0xF701, while the 3 bytes left of "1234567" after its number are no whole
    // block and give 0xE11D. The text of 65536 bytes is one more than two length bytes can
    // express.
    int code;
  } cases[] = {{[&] { crypto_.encrypt(key_, "x", "short", output_); },
                "Could not SymCipher encrypt", 0xE808},
               {[&] { crypto_.decrypt(key_, "x", "short", output_); },
                "Could not SymCipher decrypt", 0xE808},
               {[&] { crypto_.encrypt("key", "x", iv_, output_); },
                "Could not set AES key to encrypt", 0xE110},
               {[&] { crypto_.decryptWithCounterIv(key_, "abc", output_); },
                "Could not decrypt data size too small", 65535},
               {[&] { crypto_.decryptWithCounterIv(key_, "1234" + garbage, output_); },
                "Could not SymCipher decrypt padded", 0xF701},
               {[&] { crypto_.decryptWithCounterIv(key_, "1234567", output_); },
                "Could not SymCipher decrypt padded", 0xE11D},
               {[&] { crypto_.encryptToBase64(key_, std::string(65536, 'x'), output_, true); },
                "Could not encrypt data size too large", 65535},
               {[&] { crypto_.decryptFromBase64(key_, "no base64!", output_, true); },
                "Could not Base64 decode encrypted data", 65535},
               {[&] { crypto_.decryptFromBase64(key_, garbage64, output_, false); },
                "Could not SymCipher decrypt padded", 0xF701},
               {[&] { crypto_.decryptFromBase64(key_, tooShort, output_, true); },
                "Could not extract length from decrypted data: yul::bits::underflow_error", 65535},
               {[&] { crypto_.decryptFromBase64(key_, wrongLength, output_, true); },
                "Extracted length=7 not equal to actual length=5", 65535},
               {[&] { crypto_.decryptPin(key_, noPin); },
                "Failed to decrypt pin: yul::pin::invalid_pin: xyz", 65535},
               {[&] { crypto_.deriveKey("", "secret", 0, output_); },
                "Could not derive key using secret", 0xE123},
               {[&] { crypto_.ecdhSharedSecret("", "", 21, output_); },
                "Could not create ECC parameters to generate ECDH shared secret curve=21", 0x302F},
               {[&] { crypto_.ecdhSecp521r1("", "y", output_); },
                "Could not set ECC key pair curve=17", 0xE117},
               {[&] { crypto_.ecdhSecp521r1("x", "y", output_); },
                "Could not set ECC key pair curve=17", 0xE114},
               {[&] { crypto_.rsaPkcs1Encrypt("no key", "x", output_); },
                "Can't decode SubjectPublicKeyInfo RSA public key", 0x5107},
               {[&] { crypto_.verifyPkcs1Signature("x", "y", "no certificate"); },
                "Can't create X.509 decoder", 0x5107}};
  // Shared by the cases and looked at once after them: a failure may add to the output but must
  // not disturb what was there.
  output_ = "untouched";
  for (const auto& [call, message, code] : cases) EXPECT_EQ(codeOf(call, message), code) << message;
  EXPECT_THAT(output_, StartsWith("untouched"));
}

// Points and scalars as libcrypto computes them.
class Curve {
 public:
  explicit Curve(int nid) : group_(EC_GROUP_new_by_curve_name(nid), EC_GROUP_free) {}

  // The multiple of a compressed point, compressed.
  std::string multiply(const std::string& point, const std::string& scalar) const {
    const std::unique_ptr<EC_POINT, decltype(&EC_POINT_free)> p(EC_POINT_new(group_.get()),
                                                                EC_POINT_free);
    // Reads the scalar with its highest byte first, as the private keys have it.
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> k(
        BN_bin2bn((const uint8_t*)scalar.data(), scalar.size(), nullptr), BN_free);
    EXPECT_EQ(EC_POINT_oct2point(group_.get(), p.get(), (const uint8_t*)point.data(), point.size(),
                                 nullptr),
              1);
    // The null leaves out the curve's own generator, so the result is just the scalar times the
    // given point, written back into p.
    EC_POINT_mul(group_.get(), p.get(), nullptr, p.get(), k.get(), nullptr);
    // Compressed points of one curve all have the same size, so the input's size fits the result.
    std::string result(point.size(), '\0');
    EC_POINT_point2oct(group_.get(), p.get(), POINT_CONVERSION_COMPRESSED, (uint8_t*)result.data(),
                       result.size(), nullptr);
    return result;
  }

 private:
  std::unique_ptr<EC_GROUP, decltype(&EC_GROUP_free)> group_;
};

TEST_F(KpCrypto, AgreesOnSecretsByPassword) {
  std::string publicA, privateA, publicB, privateB, secretA, secretB;
  // Each side combines its own private value with the other's public one. The values stay in the
  // variables outside, so the checks after a call see the last exchange; that is why the exchange
  // with equal passwords comes second each time.
  const auto exchange = [&](auto makeKeys, auto agree, auto passwordA, auto passwordB) {
    (crypto_.*makeKeys)(passwordA, publicA, privateA);
    (crypto_.*makeKeys)(passwordB, publicB, privateB);
    (crypto_.*agree)(publicB, privateA, secretA);
    (crypto_.*agree)(publicA, privateB, secretB);
    return secretA == secretB;
  };
  constexpr auto sha1Key = &crypto::KpCrypto::ecdhSha1Key;
  constexpr auto speke = &crypto::KpCrypto::generateSpekeKeyPair;
  EXPECT_FALSE(exchange(sha1Key, &crypto::KpCrypto::ecdhSecp160r1, "hello", "hallo"));
  EXPECT_TRUE(exchange(sha1Key, &crypto::KpCrypto::ecdhSecp160r1, "hello", "hello"));
  EXPECT_EQ(secretA.size(), 20);
  EXPECT_NE(publicA, publicB);
  // The order of secp160r1 lies just above 2^160, so private values take 21 bytes; a first byte of
  // 0 keeps them below 2^160.
  EXPECT_EQ(privateA[0], 0);
  // Bit 1 of the last byte must be set. A value of only 20 bytes would fail here, since the index
  // would then meet the string's closing zero.
  EXPECT_TRUE(privateA[20] & 2);
  // The base points that the passwords give must be the same for every client.
  const std::string base = text(bytesOf("022AF4C61DDCC5E8A2DABEDE0F3B482CD9AEA9434F"));
  // Compares only the x-coordinates, because the leading byte tells nothing here: it is 2
  // whichever y the point has. The secrets agree all the same, as a point and its negative share
  // their x and the secret is an x-coordinate.
  EXPECT_EQ(publicA.substr(1), Curve(NID_secp160r1).multiply(base, privateA).substr(1));
  EXPECT_EQ(publicA[0], 2);

  EXPECT_FALSE(exchange(speke, &crypto::KpCrypto::ecdhSecp521r1, "password", "Password"));
  EXPECT_TRUE(exchange(speke, &crypto::KpCrypto::ecdhSecp521r1, "password", "password"));
  EXPECT_EQ(secretA.size(), 66);
  const std::string generator = text(bytesOf(
      "0300B1670272D270A55AF098896BE3444DD311B28AECAE117AC2365C86B2EDE45889E096D55CFFF1DD389"
      "315A6021D7BE9D8D3A3A97C24884EDFF27958B09C51161037"));
  // Here the leading byte counts too, so the whole compressed point is compared.
  EXPECT_EQ(publicA, Curve(NID_secp521r1).multiply(generator, privateA));
}

TEST_F(KpCrypto, UsesRsaKeysOfOthers) {
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_RSA_gen(2048), EVP_PKEY_free);
  // Null makes i2d_PUBKEY allocate the buffer, which belongs to the caller and is freed once it is
  // copied.
  uint8_t* der = nullptr;
  int length = i2d_PUBKEY(key.get(), &der);
  const std::string info(reinterpret_cast<char*>(der), length);
  OPENSSL_free(der);

  std::string again;
  crypto_.rsaPkcs1Encrypt(info, "a secret", output_);
  crypto_.rsaPkcs1Encrypt(info, "a secret", again);
  EXPECT_EQ(output_.size(), 256);
  // PKCS#1 padding is random, so equal texts encrypt differently, and only decrypting can show
  // that the result is right.
  EXPECT_NE(output_, again);
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> opener(
      EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
  EVP_PKEY_decrypt_init(opener.get());
  std::string opened(256, '\0');
  // Goes in as the room in the buffer and comes back as the length of the text.
  size_t size = opened.size();
  EXPECT_EQ(EVP_PKEY_decrypt(opener.get(), (uint8_t*)opened.data(), &size,
                             (const uint8_t*)output_.data(), output_.size()),
            1);
  EXPECT_EQ(opened.substr(0, size), "a secret");
  // PKCS#1 padding takes at least 11 bytes of the 256, so 245 is the longest text and 246 is one
  // too many.
  EXPECT_EQ(codeOf([&] { crypto_.rsaPkcs1Encrypt(info, std::string(246, 'x'), output_); },
                   "Could not PKCS#1 encrypt"),
            0xE11D);

  // A certificate signed with its own key and without names, as it only has to carry the public
  // key.
  const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
  X509_set_pubkey(certificate.get(), key.get());
  X509_sign(certificate.get(), key.get(), EVP_sha256());
  // Has to be null again: the pointer still holds the freed address, and i2d_X509 would write
  // there instead of allocating.
  der = nullptr;
  length = i2d_X509(certificate.get(), &der);
  const std::string certificateDer(reinterpret_cast<char*>(der), length);
  OPENSSL_free(der);

  std::string signature(256, '\0');
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> signer(EVP_MD_CTX_new(),
                                                                       EVP_MD_CTX_free);
  EVP_DigestSignInit(signer.get(), nullptr, EVP_sha256(), nullptr, key.get());
  size = signature.size();
  EVP_DigestSign(signer.get(), (uint8_t*)signature.data(), &size, (const uint8_t*)"data", 4);
  EXPECT_TRUE(crypto_.verifyPkcs1Signature(signature, "data", certificateDer));
  EXPECT_FALSE(crypto_.verifyPkcs1Signature(signature, "date", certificateDer));
  // Wrong data gives false, but a signature of 255 bytes doesn't fit a 2048-bit key and throws.
  signature.pop_back();
  EXPECT_EQ(codeOf([&] { crypto_.verifyPkcs1Signature(signature, "data", certificateDer); },
                   "Could not verify PKCS#1 signature"),
            0xE303);
}

}  // namespace
