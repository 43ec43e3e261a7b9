/*
 * Keeps one AES counter stream open for the life of the object, so that data can be passed through
 * in pieces. The constructor makes parameters, key and stream in that order, and each call moves
 * the stream on. Pieces must therefore come in their original order, though they may be cut
 * differently for decryption.
 */
#include "security/sym_cipher.h"

#include "security/objects.h"

namespace yul::crypto {

namespace {

std::string randomIv(const KpCrypto& crypto) {
  std::string iv;
  crypto.randomBytes(16, iv);
  return iv;
}

}  // namespace

SymCipher::SymCipher(const KpCrypto& crypto, std::string_view key)
    : SymCipher(crypto, key, randomIv(crypto)) {}

// The members are initialized in the order of the class, which puts `iv_` before the stream that
// reads it. The facade is kept by reference and must outlive the object.
SymCipher::SymCipher(const KpCrypto& crypto, std::string_view key, std::string iv)
    : params_(makeAesParams(counterMode, nullptr, crypto.context(),
                            "Could not create AES parameters to set AES key")),
      key_(makeAesKey(
          params_,
          [&](auto out) {
            // The toolkit wants bits: 32 bytes make 256.
            return qe_AESKeySet(params_.get(), 8 * length(key), bytes(key), out, crypto.context());
          },
          crypto.context(), "Could not set AES key")),
      iv_(std::move(iv)),
      crypto_(crypto),
      cipher_(
          [&](auto out) {
            return qe_AESBegin(params_.get(), key_.get(), length(iv_), bytes(std::string_view(iv_)),
                               out, crypto.context());
          },
          [ctx = crypto.context()](auto handle) { return qe_SymEnd(handle, ctx); },
          "Could not create SymContext parameters") {}

void SymCipher::encrypt(std::string_view input, std::string& output) {
  const size_t start = output.size();
  // Growing the string can move its bytes, so `input` must not be a view of `output`.
  output.resize(start + input.size());
  checkResult(qe_SymEncrypt(cipher_.get(), length(input), bytes(input), bytes(output) + start,
                            crypto_.context()),
              "Could not encrypt");
}

void SymCipher::decrypt(std::string_view input, std::string& output) {
  const size_t start = output.size();
  output.resize(start + input.size());
  checkResult(qe_SymDecrypt(cipher_.get(), length(input), bytes(input), bytes(output) + start,
                            crypto_.context()),
              "Could not decrypt");
}

}  // namespace yul::crypto
