/*
 * Agrees on secrets over elliptic curves, makes key pairs from passwords, and encrypts or verifies
 * with RSA keys read from DER. An operation first makes the toolkit's parameters, then the keys
 * that need them, then calls the toolkit and checks its result, so a failure surfaces as
 * crypto_error. The Resource objects release in reverse order of declaration; since the destroyer
 * of a key uses the parameters' handle, the parameters must be declared first.
 */
#include "security/kp_crypto.h"
#include "security/objects.h"
#include "security/toolkit/rsa/der.h"

// The facade's operations with key pairs.
namespace yul::crypto {

// Gives the raw shared secret, as long as a field element of the curve: 20 bytes for secp160r1, 66
// for secp521r1. It is not yet a key; deriveKey can make one of it.
void KpCrypto::ecdhSharedSecret(std::string_view publicKey, std::string_view privateKey,
                                uint32_t curveId, std::string& output) const {
  const std::string curve = " curve=" + std::to_string(curveId);
  const EccParams params =
      makeEccParams(curveId, nullptr, context(),
                    "Could not create ECC parameters to generate ECDH shared secret" + curve);
  // The toolkit would take the private key's own public one in its place.
  if (publicKey.empty()) checkResult(qe::nullPublicKeyData, "Could not set ECC key pair" + curve);
  const EccKeyPair keys = makeEccKeyPair(
      params,
      [&](auto privateOut, auto publicOut) {
        return qe_ECCKeySet(params.get(), length(privateKey), bytes(privateKey), length(publicKey),
                            bytes(publicKey), privateOut, publicOut, context());
      },
      context(), "Could not set ECC key pair" + curve);
  uint32_t size =
      lengthsOf(params, context(), "Could not get size of ECHD shared secret" + curve).field;
  // The secret is built apart and moved at the end, so `output` keeps its value on failure and may
  // be the string behind one of the inputs.
  std::string secret(size, '\0');
  checkResult(qe_ECDHCofacRawSharedGen(params.get(), keys.get<0>(), keys.get<1>(), &size,
                                       bytes(secret), context()),
              "Could not generate ECDH shared secret" + curve);
  output = std::move(secret);
}

void KpCrypto::ecdhSecp521r1(std::string_view publicKey, std::string_view privateKey,
                             std::string& output) const {
  ecdhSharedSecret(publicKey, privateKey, qe::secp521r1, output);
}

void KpCrypto::ecdhSecp160r1(std::string_view publicKey, std::string_view privateKey,
                             std::string& output) const {
  ecdhSharedSecret(publicKey, privateKey, qe::secp160r1, output);
}

// Turns the password into a point of secp160r1 and multiplies it by a random number. That number
// is the private value and the product the public one. Two sides with the same password start from
// the same point, so the way from digest to point must not change.
void KpCrypto::ecdhSha1Key(std::string_view password, std::string& publicValue,
                           std::string& privateValue) const {
  constexpr char compressed = 2;
  // A compressed point is a format byte, here 2 for an even y, and the 20 bytes of x. The digest
  // fills the x behind the format byte.
  std::string point(21, compressed);
  checkResult(qe_SHA1Msg(20, 0, length(password), bytes(password), bytes(point) + 1, context()),
              "Could not SHA1 hash the secret");
  const EccParams params =
      makeEccParams(qe::secp160r1, nullptr, context(), "Could not create resource");

  // The digest is the x-coordinate of a point or, for about every second password, of none: then
  // the next number that is one serves.
  for (;;) {
    // Without its top bit, x is below 2^159 and so below the curve's prime. This is repeated in
    // the loop because counting up can set the bit again: 7F FF...FF becomes 80 00...00, then 00
    // 00...00.
    point[1] &= 0x7F;
    qe::EccPublicKey* key = nullptr;
    // Setting a public key without a private one tests whether x belongs to a point. The key
    // object is dropped at once, as the bytes in `point` are what is needed later.
    const uint32_t code = qe_ECCKeySet(params.get(), 0, nullptr, length(point), bytes(point),
                                       nullptr, &key, context());
    if (!code) {
      qe_ECCKeyDestroy(params.get(), nullptr, &key, context());
      break;
    }
    // Just invalidValue means that x has no point; another error would come back for the next x
    // too, so it ends the search.
    if (code != qe::invalidValue) checkResult(code, "Could not create resource");
    // Adds one to x as a big-endian number, with carry: 01 FF becomes 02 00. The loop stops before
    // index 0, so the format byte stays.
    for (size_t i = point.size(); --i && ++point[i] == 0;) {
    }
  }

  std::string secret, shared;
  randomBytes(point.size(), secret);
  // The curve's order is slightly above 2^160 and takes 21 bytes. A first byte of 0 keeps the
  // number below it, and the bit set in the last byte keeps it from being zero.
  secret.front() = 0;
  secret.back() |= 2;
  ecdhSecp160r1(point, secret, shared);
  // The shared secret is just the x of the product, so the format byte makes a compressed point of
  // it again. The even y may be the wrong one of the two, but a point and its negative give the
  // same x in a later exchange.
  publicValue.assign(1, compressed).append(shared);
  privateValue = std::move(secret);
}

void KpCrypto::generateSpekeKeyPair(std::string_view password, std::string& publicKey,
                                    std::string& privateKey) const {
  constexpr uint32_t variant = 0x806, seedLength = 96;
  const EccParams params =
      makeEccParams(qe::secp521r1, rng(), context(),
                    "Could not create ECC parameters to generate SPEKE key pair");
  const EccKeyPair keys = makeEccKeyPair(
      params,
      [&](auto privateOut, auto publicOut) {
        qe::EccPublicKey* basePoint = nullptr;
        const uint32_t code =
            qe_ECSPEKEKeyGen(params.get(), variant, seedLength, length(password), bytes(password),
                             &basePoint, privateOut, publicOut, context());
        // The toolkit hands out the base point as an object of its own, outside the pair that
        // `keys` owns. It has to be released here, also when the generation failed.
        if (basePoint) qe_ECCKeyDestroy(params.get(), nullptr, &basePoint, context());
        return code;
      },
      context(), "Could not generate SPEKE key pair");
  uint32_t privateLength = 0, publicLength = 0;
  // The first call has no buffers and just tells the lengths; the second fills strings of that
  // size. Both outputs are resized in between, so they lose their old contents if the second call
  // throws.
  checkResult(qe_ECCKeyGet(params.get(), keys.get<0>(), keys.get<1>(), &privateLength, nullptr,
                           &publicLength, nullptr, context()),
              "Could not extract size of SPEKE key pair");
  publicKey.resize(publicLength);
  privateKey.resize(privateLength);
  checkResult(qe_ECCKeyGet(params.get(), keys.get<0>(), keys.get<1>(), &privateLength,
                           bytes(privateKey), &publicLength, bytes(publicKey), context()),
              "Could not extract SPEKE key pair");
}

namespace {

using RsaParams = Resource<qe::RsaParams>;
using RsaPublicKey = Resource<qe::RsaPublicKey>;

// A key within the bytes of its DER.
struct RsaNumbers {
  // Both pointers lead into the DER that was decoded, so that has to outlive them.
  const uint8_t* exponent;
  uint32_t exponentLength;
  const uint8_t* modulus;
  uint32_t modulusLength;
};

RsaNumbers decodeKey(const uint8_t* info, uint32_t size, qe::Context* ctx, const char* text) {
  RsaNumbers key{};
  checkResult(qe_X509RSAPublicKeyDecode(info, size, &key.exponent, &key.exponentLength,
                                        &key.modulus, &key.modulusLength, ctx),
              text);
  return key;
}

RsaParams makeRsaParams(const RsaNumbers& key, qe::Rng* rng, qe::Context* ctx, const char* text) {
  // `create` runs within the constructor and may refer to the arguments, but the destroyer runs
  // later and needs its own copy of the context. The size is wanted in bits: a modulus of 256
  // bytes gives 2048.
  return {
      [&](auto out) { return qe_RSAParamsCreate(8 * key.modulusLength, rng, nullptr, out, ctx); },
      [ctx](auto handle) { return qe_RSAParamsDestroy(handle, ctx); }, text};
}

RsaPublicKey makeRsaKey(const RsaParams& params, const RsaNumbers& key, qe::Context* ctx,
                        const char* text) {
  return {[&](auto out) {
            // The zeros and nulls stand where the private parts would go, as this key has none.
            return qe_RSAKeySet(params.get(), key.exponentLength, key.exponent, key.modulusLength,
                                key.modulus, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0,
                                nullptr, 0, nullptr, nullptr, out, ctx);
          },
          [params = params.get(), ctx](auto handle) {
            return qe_RSAKeyDestroy(params, nullptr, handle, ctx);
          },
          text};
}

}  // namespace

// The random generator goes into the parameters because PKCS#1 v1.5 fills the block with random
// bytes. The padding takes at least 11 bytes, so a modulus of 256 bytes leaves room for 245 of
// plaintext.
void KpCrypto::rsaPkcs1Encrypt(std::string_view publicKeyInfo, std::string_view plaintext,
                               std::string& output) const {
  const RsaNumbers numbers = decodeKey(bytes(publicKeyInfo), length(publicKeyInfo), context(),
                                       "Can't decode SubjectPublicKeyInfo RSA public key");
  const RsaParams params =
      makeRsaParams(numbers, rng(), context(), "Could not create RSA parameters to PKCS#1 encrypt");
  const RsaPublicKey key =
      makeRsaKey(params, numbers, context(), "Could not set RSA public key for PKCS#1 encrypt");
  uint32_t size = numbers.modulusLength;
  std::string ciphertext(size, '\0');
  checkResult(qe_RSAPKCS1v15Enc(params.get(), key.get(), length(plaintext), bytes(plaintext), &size,
                                bytes(ciphertext), context()),
              "Could not PKCS#1 encrypt");
  output = std::move(ciphertext);
}

bool KpCrypto::verifyPkcs1Signature(std::string_view signature, std::string_view data,
                                    std::string_view certificate) const {
  // Declared first and so destroyed last: the key's numbers are bare pointers obtained through it.
  const Resource<qe::Certificate> decoder(
      [&](auto out) {
        return qe_X509CertDecode(bytes(certificate), length(certificate),
                                 qe::CertificateBytes::refer, out, context());
      },
      [ctx = context()](auto handle) { return qe_X509CertDestroy(handle, ctx); },
      "Can't create X.509 decoder");
  const uint8_t* info = nullptr;
  uint32_t infoLength = 0;
  checkResult(qe_X509CertPublicKeyInfoGet(decoder.get(), &info, &infoLength),
              "Can't get X.509 public key info");
  const RsaNumbers numbers =
      decodeKey(info, infoLength, context(), "Can't decode X.509 RSA public key");
  const RsaParams params = makeRsaParams(numbers, nullptr, context(), "Could not create resource");
  const RsaPublicKey key = makeRsaKey(params, numbers, context(), "Could not create resource");

  constexpr uint32_t sha256 = 4;
  uint8_t digest[32];
  checkResult(qe_SHA256Msg(sizeof digest, 0, length(data), bytes(data), digest, context()),
              "Could not generate SHA256 message digest for PKCS#1 signature verify");
  // The outcome comes in `valid`, apart from the result code: callers must expect both false and a
  // crypto_error. The hash has to be named although the digest is ready, since a PKCS#1 v1.5
  // signature contains its identifier.
  uint32_t valid = 0;
  checkResult(qe_RSAPKCS1v15NoHashVerify(params.get(), key.get(), sha256, sizeof digest, digest,
                                         length(signature), bytes(signature), &valid, context()),
              "Could not verify PKCS#1 signature");
  return valid;
}

}  // namespace yul::crypto
