/*
 * Encrypts, authenticates and derives with secret keys. The encrypting operations end in
 * symEncrypt and the decrypting ones in symDecrypt, which differ in how they treat `output`: the
 * first appends, the second replaces. Counter mode is used without padding, chained mode with it.
 * Around these two, the other operations add what their format needs: a tag, a number in front, a
 * length or Base64. Both directions must use the same settings, so change them in pairs.
 */
#include <algorithm>

#include "protocol/bits.h"
#include "runtime/pin/pin.h"
#include "runtime/text/base64.h"
#include "security/kp_crypto.h"
#include "security/objects.h"

// The facade's operations with secret keys.
namespace yul::crypto {

namespace {

constexpr uint32_t chainedMode = 2;
constexpr uint32_t aes = 10;

AesParams makeCipherParams(uint32_t mode, qe::Context* ctx, std::string_view text) {
  // The lambdas copy their values, since the destroyer runs after this function has returned.
  return {[=](auto out) { return qe_SymParamsCreate(aes, mode, nullptr, 0, out, ctx); },
          [=](auto handle) { return qe_SymParamsDestroy(handle, ctx); }, text};
}

}  // namespace

void KpCrypto::generateAes256Key(std::string& key) const {
  const AesParams params = makeAesParams(
      counterMode, rng(), context(), "Could not create AES parameters to generate symmetric key");
  const AesKey object = makeAesKey(
      params, [&](auto out) { return qe_AESKeyGen(params.get(), 256, out, context()); }, context(),
      "Could not generate symmetric key");
  uint32_t bits = 0;
  checkResult(qe_AESKeyGet(params.get(), object.get(), &bits, nullptr, context()),
              "Could not extract size of symmetric key");
  // The size is checked before the buffer is made, so that the next call writes 32 bytes into 32.
  if (bits != 256) throw crypto_error("Generated AES-256 key size invalid", qe::badKeyLength);
  key.resize(bits / 8);
  checkResult(qe_AESKeyGet(params.get(), object.get(), &bits, bytes(key), context()),
              "Could not extract the symmetric key");
}

// The key is set up with one mode and the message is processed with the other; the callers here
// pass the same number for both. `input` must not be a view of `output`, which grows before the
// input is read for the last time.
void KpCrypto::symEncrypt(std::string_view key, std::string_view input, std::string_view iv,
                          bool padded, uint32_t aesMode, uint32_t cipherMode,
                          std::string& output) const {
  // Empty input adds nothing, not even padding. symDecrypt matches this by answering empty input
  // with empty output.
  if (input.empty()) return;
  const AesParams params = makeAesParams(
      aesMode, nullptr, context(), "Could not create AES parameters to set AES key to encrypt");
  const AesKey object = makeAesKey(
      params,
      [&](auto out) {
        return qe_AESEncryptKeySet(params.get(), 8 * length(key), bytes(key), out, context());
      },
      context(), "Could not set AES key to encrypt");
  const AesParams cipher =
      makeCipherParams(cipherMode, context(), "Could not create SymCipher parameters to encrypt");

  const size_t start = output.size();
  if (padded) {
    uint32_t size = 0;
    // Without a buffer the call just tells the padded size. The second call writes behind what
    // `output` already held.
    checkResult(qe_PadEncrypt(cipher.get(), object.get(), length(iv), bytes(iv), length(input),
                              bytes(input), &size, nullptr, context()),
                "Could not get size of SymCipher encrypt padded result");
    output.resize(start + size);
    checkResult(qe_PadEncrypt(cipher.get(), object.get(), length(iv), bytes(iv), length(input),
                              bytes(input), &size, bytes(output) + start, context()),
                "Could not SymCipher encrypt padded");
  } else {
    output.resize(start + input.size());
    checkResult(qe_SymEncryptMsg(cipher.get(), object.get(), length(iv), bytes(iv), length(input),
                                 bytes(input), bytes(output) + start, context()),
                "Could not SymCipher encrypt");
  }
}

void KpCrypto::symDecrypt(std::string_view key, std::string_view input, size_t offset,
                          std::string_view iv, bool padded, uint32_t aesMode, uint32_t cipherMode,
                          std::string& output) const {
  // The offset skips a header in front of the ciphertext. A header with nothing behind it is valid
  // and gives an empty text; less than a header throws.
  if (input.size() < offset) throw crypto_error("Could not decrypt data size too small");
  input.remove_prefix(offset);
  if (input.empty()) {
    output.clear();
    return;
  }
  const AesParams params =
      makeAesParams(aesMode, nullptr, context(), "Could not create AES parameters to decrypt");
  const AesKey object = makeAesKey(
      params,
      [&](auto out) {
        return qe_AESDecryptKeySet(params.get(), 8 * length(key), bytes(key), out, context());
      },
      context(), "Could not set AES key to decrypt");
  const AesParams cipher =
      makeCipherParams(cipherMode, context(), "Could not create SymCipher parameters to decrypt");

  // The plaintext is never longer than the input, so this is room enough. With padding, `size`
  // goes in as the room and comes out as the true length, to which the string is then cut.
  std::string plaintext(input.size(), '\0');
  if (padded) {
    uint32_t size = length(input);
    checkResult(qe_PadDecrypt(cipher.get(), object.get(), length(iv), bytes(iv), length(input),
                              bytes(input), &size, bytes(plaintext), context()),
                "Could not SymCipher decrypt padded");
    plaintext.resize(size);
  } else {
    checkResult(qe_SymDecryptMsg(cipher.get(), object.get(), length(iv), bytes(iv), length(input),
                                 bytes(input), bytes(plaintext), context()),
                "Could not SymCipher decrypt");
  }
  // Replaced only after success, so a failed decryption leaves the old contents.
  output = std::move(plaintext);
}

void KpCrypto::encrypt(std::string_view key, std::string_view input, std::string_view iv,
                       std::string& output) const {
  // The IV goes on as it is; encryptAndMac and decryptAndVerifyMac fit theirs to 16 bytes first.
  symEncrypt(key, input, iv, false, counterMode, counterMode, output);
}

void KpCrypto::decrypt(std::string_view key, std::string_view input, std::string_view iv,
                       std::string& output) const {
  symDecrypt(key, input, 0, iv, false, counterMode, counterMode, output);
}

// The tag is made from the ciphertext, so the receiver can check it before decrypting. It covers
// the whole of `output`, and encrypt appends: start with an empty string, or the tag will include
// what was there before.
void KpCrypto::encryptAndMac(std::string_view key, std::string_view iv, std::string_view macKey,
                             std::string_view input, std::string& output, std::string& tag) const {
  encrypt(key, input, fitIv(iv), output);
  hmacSha256(macKey, output, tag);
}

void KpCrypto::decryptAndVerifyMac(std::string_view key, std::string_view iv,
                                   std::string_view macKey, std::string_view input,
                                   std::string_view tag, std::string& output) const {
  std::string expected;
  hmacSha256(macKey, input, expected);
  // Comparing just the common length avoids reading past a short tag, and the sizes are compared
  // as well. A tag of 12 bytes that equals the start of the expected 16 is refused, and so is an
  // empty one.
  const auto common = static_cast<uint32_t>(std::min(expected.size(), tag.size()));
  if (!qe::equalSecrets(bytes(expected), bytes(tag), common) || expected.size() != tag.size()) {
    throw crypto_error("decmac failure: HMAC mismatch");
  }
  decrypt(key, input, fitIv(iv), output);
}

// The envelope is a number of 4 bytes, then the ciphertext. The number is also the start of the
// IV, filled up to 16 bytes, so the receiver can rebuild the IV from the envelope. Empty input
// gives the 4 bytes alone, which decryptWithCounterIv turns back into an empty text.
void KpCrypto::encryptWithCounterIv(std::string_view key, std::string_view input,
                                    std::string& output) const {
  static uint32_t envelopes = 0;
  std::string number;
  bits::write(envelopes++, number, false);
  output += number;
  symEncrypt(key, input, fitIv(number), true, chainedMode, chainedMode, output);
}

void KpCrypto::decryptWithCounterIv(std::string_view key, std::string_view envelope,
                                    std::string& output) const {
  constexpr size_t numberLength = 4;
  if (envelope.size() < numberLength) throw crypto_error("Could not decrypt data size too small");
  // The number is used as bytes and not read as an integer, so its byte order doesn't matter here.
  symDecrypt(key, envelope, numberLength, fitIv(envelope.substr(0, numberLength)), true,
             chainedMode, chainedMode, output);
}

// With `withLength`, two bytes of length go before the text inside the encryption: "AB" becomes 00
// 02 41 42. Then even an empty text has something to encrypt. The receiver must pass the same
// flag, or the length would stay in the text or be sought where there is none.
void KpCrypto::encryptToBase64(std::string_view key, std::string_view text, std::string& output,
                               bool withLength) const {
  std::string plaintext;
  if (withLength) {
    // A longer text would lose the upper bits of its length in the cast.
    if (text.size() > UINT16_MAX) throw crypto_error("Could not encrypt data size too large");
    bits::write(static_cast<uint16_t>(text.size()), plaintext);
  }
  plaintext += text;
  std::string ciphertext;
  symEncrypt(key, plaintext, fitIv({}), true, chainedMode, chainedMode, ciphertext);
  if (!string::base64::encode(string::base64::standard, output, ciphertext)) {
    throw crypto_error("Could not Base64 encode encrypted result");
  }
}

void KpCrypto::decryptFromBase64(std::string_view key, std::string_view base64, std::string& output,
                                 bool withLength) const {
  std::string ciphertext, plaintext;
  if (!string::base64::decode(string::base64::standard, ciphertext, base64)) {
    throw crypto_error("Could not Base64 decode encrypted data");
  }
  symDecrypt(key, ciphertext, 0, fitIv({}), true, chainedMode, chainedMode, plaintext);
  if (withLength) {
    const uint8_t* text = bytes(std::string_view(plaintext));
    const uint8_t* const end = text + plaintext.size();
    size_t told;
    try {
      // Reading moves `text` past the two bytes, so the distance to `end` is the length of what
      // follows. For 00 02 41 42 both numbers are 2. A plaintext of fewer than two bytes ends in
      // the handler below.
      told = bits::read<uint16_t>(text, end);
    } catch (const bits::underflow_error& error) {
      throw crypto_error(std::string("Could not extract length from decrypted data: ") +
                         error.what());
    }
    const auto actual = static_cast<size_t>(end - text);
    if (told != actual) {
      throw crypto_error("Extracted length=" + std::to_string(told) +
                         " not equal to actual length=" + std::to_string(actual));
    }
    // The length is cut off last, since `text` and `end` point into this string.
    plaintext.erase(0, sizeof(uint16_t));
  }
  output = std::move(plaintext);
}

// Expects a text that was encrypted with its length. An invalid pin is reported as crypto_error
// too, so callers have one type to catch.
pin::Pin KpCrypto::decryptPin(std::string_view key, std::string_view base64) const {
  std::string text;
  decryptFromBase64(key, base64, text, true);
  try {
    return pin::Pin(text);
  } catch (const pin::invalid_pin& error) {
    throw crypto_error(std::string("Failed to decrypt pin: ") + error.what());
  }
}

void KpCrypto::hmacSha256(std::string_view key, std::string_view data, std::string& tag) const {
  // The size of this array sets the length of the tag: 16 of the 32 bytes of an HMAC-SHA-256.
  // decryptAndVerifyMac compares sizes, so another length here would make it refuse existing tags.
  uint8_t result[16];
  checkResult(qe_HMACSHA256Msg(length(key), bytes(key), 0, length(data), bytes(data), sizeof result,
                               result, context()),
              "Could not generate HMAC");
  tag.assign(reinterpret_cast<const char*>(result), sizeof result);
}

// Stretches or shortens a secret to `size` bytes. The same secret with other shared info gives
// another key, which is how a prefix keeps keys apart. The result is built apart, so `output` may
// be the string that holds the secret.
void KpCrypto::deriveKey(std::string_view sharedInfo, std::string_view secret, size_t size,
                         std::string& output) const {
  constexpr uint32_t ansiSha512 = 6;
  std::string derived(size, '\0');
  checkResult(qe_KDFDerive(ansiSha512, length(secret), bytes(secret), length(sharedInfo),
                           bytes(sharedInfo), length(derived), bytes(derived), context()),
              "Could not derive key using secret");
  output = std::move(derived);
}

}  // namespace yul::crypto
