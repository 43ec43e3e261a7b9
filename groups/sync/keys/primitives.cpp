/*
 * Draws and derives elliptic-curve key pairs, signs and verifies messages with ECDSA over SHA-512,
 * and makes the hashes that go with them. Each function sets up its own toolkit context, so no
 * state is shared between calls. Those that produce a value run inside orNothing, which logs a
 * crypto_error and gives nothing. verifyMessageSignature lets it out instead, so that a failed
 * check is not taken for a wrong signature.
 */
#include "groups/sync/keys/primitives.h"

#include "groups/sync/keys/contexts.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"
#include "security/secret.h"

namespace kgx::crypto {

using namespace yul::crypto;

namespace {

constexpr std::uint32_t numberSize = EccContext::privateKeySize;  // of r, s and a coordinate
constexpr std::uint32_t hashSize = 64;
constexpr char evenPoint = 2;  // begins a compressed point

// Other exceptions, such as a failed allocation, pass through.
template <class Body>
auto orNothing(const char* function, Body&& body) -> std::optional<decltype(body())> {
  try {
    return body();
  } catch (const crypto_error& error) {
    YUL_LOG(2) << "KGX::crypto::" << function << ": " << error.what();
    return {};
  }
}

std::string sha512(const ToolkitContext& toolkit, std::string_view message,
                   const char* failure = "Cannot generate SHA-512 message digest") {
  std::string hash(hashSize, '\0');
  checkResult(
      qe_SHA512Msg(hashSize, 0, length(message), bytes(message), bytes(hash), toolkit.context()),
      failure);
  return hash;
}

// The digest is the x-coordinate of a point, or else the next number that is one.
std::string derivePointFromSecret(std::string_view secret) {
  constexpr std::uint32_t digestSize = 20;
  EccContext ecc(EccContext::WithoutRng);
  ecc.setCompressed();
  std::string point(EccContext::publicKeySize, '\0');
  point.front() = evenPoint;
  // The 20 bytes go to the end of the point, with zeros between them and the first byte, so they
  // read as a small big-endian number.
  checkResult(qe_SHA1Msg(digestSize, 0, length(secret), bytes(secret),
                         bytes(point) + point.size() - digestSize, ecc.context()),
              "Cannot generate SHA-1 digest");
  for (;;) {
    try {
      // Setting the point as a public key is the test whether its x lies on the curve. Just
      // invalidValue means that it does not; another error would come back for the next number
      // too, and so ends the search.
      ecc.setKey({}, point);
      return point;
    } catch (const crypto_error& error) {
      if (error.code() != qe::invalidValue) throw crypto_error("Cannot set key", error.code());
    }
    // Adds one to x, carrying from the last byte: 01 FF becomes 02 00. The loop stops before byte
    // 0, so the mark of the compressed point stays. The same secret thus leads to the same point
    // everywhere.
    for (std::size_t i = point.size(); --i && ++bytes(point)[i] == 0;) {
    }
  }
}

}  // namespace

std::optional<PublicPrivateKeyPair> generateRandomKeyPair() {
  return orNothing("generateRandomKeyPair", [] {
    EccContext ecc(EccContext::WithRng);
    ecc.setCompressed();
    ecc.generate();
    return ecc.getKeys();
  });
}

std::optional<PublicPrivateKeyPair> generateEncryptionKeysUnprotected(std::string_view secret,
                                                                      const KpCrypto& crypto) {
  return orNothing("generateEncryptionKeysUnprotected", [&] {
    // Filling with evenPoint sets the first byte; the rest is overwritten by the x-coordinate
    // below.
    PublicPrivateKeyPair keys{std::string(EccContext::publicKeySize, evenPoint), {}};
    crypto.randomBytes(numberSize, keys.privateKey);
    // The leading zero lowers the bound of the private number, and the bit set in the last byte
    // keeps it from being zero.
    keys.privateKey.front() = 0;
    keys.privateKey.back() |= 2;

    EccContext ecc(EccContext::WithoutRng);
    // The point from the secret takes the place of the curve's usual base point, so both sides
    // need the same secret to agree on a key. The result is just an x-coordinate; marking it as
    // even does no harm, as a point and its negative lead to the same shared x.
    ecc.setKey(keys.privateKey, derivePointFromSecret(secret));
    std::uint32_t size = numberSize;
    checkResult(qe_ECDHCofacRawSharedGen(ecc.params(), ecc.privateKey(), ecc.publicKey(), &size,
                                         bytes(keys.publicKey) + 1, ecc.context()),
                "Cannot generate shared secret");
    return keys;
  });
}

std::optional<std::string> calculateMessageSignature(const std::string& privateKey,
                                                     std::string_view message) {
  return orNothing("calculateMessageSignature", [&] {
    // ECDSA needs a fresh random number for each signature, so the context has a generator.
    EccContext ecc(EccContext::WithRng);
    const std::string hash = sha512(ecc, message);
    ecc.setKey(privateKey, {});
    std::uint32_t sSize = numberSize, rSize = numberSize;
    std::string signature(rSize + sSize, '\0');
    // The toolkit takes s before r, but r is written to the first half and s to the second.
    checkResult(
        qe_ECDSANoHashSign(ecc.params(), ecc.privateKey(), hashSize, bytes(hash), &sSize,
                           bytes(signature) + numberSize, &rSize, bytes(signature), ecc.context()),
        "Cannot generate ECDSA signature");
    return signature;
  });
}

bool verifyMessageSignature(const std::string& publicKey, std::string_view message,
                            std::string_view signature) {
  // The check comes first, because the call below reads both halves by fixed lengths and would run
  // past a shorter signature.
  if (signature.size() != 2 * numberSize) throw crypto_error("Bad signature length", -1);
  EccContext ecc(EccContext::WithRng);
  const std::string hash = sha512(ecc, message);
  ecc.setKey({}, publicKey);
  std::uint32_t valid = 0;
  checkResult(qe_ECDSANoHashVerify(ecc.params(), ecc.publicKey(), hashSize, bytes(hash), numberSize,
                                   bytes(signature) + numberSize, numberSize, bytes(signature),
                                   &valid, ecc.context()),
              "Cannot verify ECDSA signature");
  return valid;
}

// The digest is an HMAC with SHA-512, so it depends on the key as well, and all 64 bytes are kept.
std::optional<std::string> calculateMessageDigest(std::string_view key, std::string_view message) {
  return orNothing("calculateMessageDigest", [&] {
    const ToolkitContext toolkit(ToolkitContext::WithoutRng);
    std::string tag(hashSize, '\0');
    checkResult(qe_HMACSHA512Msg(length(key), bytes(key), 0, length(message), bytes(message),
                                 hashSize, bytes(tag), toolkit.context()),
                "Cannot generate MAC tag");
    return tag;
  });
}

std::optional<std::string> findHash(std::string_view password, std::string_view uniqueName,
                                    std::string_view salt) {
  return orNothing("findHash", [&] {
    Secret input;
    // With salt x, name g and password p the input is x-g-p-x: twice the salt, the name, the
    // password and three dashes, 7 bytes. Another order or separator would give another hash for
    // the same password.
    input.reserve(2 * salt.size() + uniqueName.size() + password.size() + 3);
    input.append(salt).append("-").append(uniqueName).append("-");
    input.append(password).append("-").append(salt);
    return sha512(ToolkitContext(ToolkitContext::WithoutRng), input,
                  "Cannot generate SHA-512 digest");
  });
}

}  // namespace kgx::crypto
