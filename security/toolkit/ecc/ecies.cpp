/*
 * Encrypts to a public key and decrypts with the private one. Each of the four entries checks its
 * arguments, settles a Suite that describes the variant, and passes it to encrypt or decrypt.
 * There a Keys object is made for the message's length; its derive must succeed before mac and
 * apply are used, since these work on the bytes it fills. The output is the encoded ephemeral
 * point, the masked data and the tag, and decrypt checks the tag before it unmasks.
 */
#include <algorithm>
#include <functional>
#include <span>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/ecc/ecc.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/register.h"

// Encryption to a public key: an ephemeral point, the message under a derived key, a tag. There is
// the fixed form of SEC 1 over SHA-1, and one whose parts are chosen, as IEEE 1363a and ISO 18033-2
// have it.
namespace qe::ecc {
namespace {

using Bytes = std::span<const u8>;

// info1 and info2 point into the caller's memory, and Keys holds a reference to the suite, so both
// must live until encrypt or decrypt returns.
struct Suite {
  u32 macKeyLength, tagLength;
  u32 macSelector;  // 0: HMAC over SHA-1, which no table offers
  u32 kdfSelector;  // 0: ANSI X9.63 over SHA-1 from this provider
  bool cofactor, macKeyFirst;
  bool bindsPoint;  // the secret begins with the point, and the tag covers the length of info2
  Bytes info1, info2;
};

u32 macOfSha1(const Suite& suite, Bytes key, Bytes data, u8* tag, Context* ctx) {
  const HmacEntries& hmac = software::hmacSha1;
  MacCtx* mac = nullptr;
  u32 code = hmac.begin(suite.macKeyLength, key.data(), 0, &mac, ctx);
  if (code) return code;
  for (const Bytes part : {data, suite.info2})
    if (!code) code = hmac.hash(mac, static_cast<u32>(part.size()), part.data(), ctx);
  // Runs even after a failed hash, so that mac is closed. The earlier error is the one returned.
  const u32 ended = hmac.end(&mac, suite.tagLength, tag, ctx);
  return code ? code : ended;
}

u32 macOf(const Suite& suite, Bytes key, Bytes data, u8* tag, Context* ctx) {
  if (!suite.macSelector) return macOfSha1(suite, key, data, tag, ctx);
  MacKey* keyObject = nullptr;
  MacCtxV2* mac = nullptr;
  u8 lengthBytes[8];
  storeBig(uint64_t{suite.info2.size()}, lengthBytes);
  // For 5 bytes of info2 the tag then covers the data, those 5 bytes and 00 00 00 00 00 00 00 05.
  // An empty info2 adds nothing.
  const bool bindsLength = suite.bindsPoint && !suite.info2.empty();
  u32 code = qe_MACKeySet(suite.macSelector, suite.macKeyLength, key.data(), &keyObject, ctx);
  if (code) return code;
  code = qe_MACBegin(keyObject, &mac, ctx);
  for (const Bytes part : {data, suite.info2, Bytes(lengthBytes, bindsLength ? 8 : 0)})
    if (!code && !part.empty())
      code = qe_MACUpdate(mac, static_cast<u32>(part.size()), part.data(), ctx);
  u32 tagLength = suite.tagLength;
  if (!code) code = qe_MACEnd(&mac, &tagLength, tag, ctx);
  // A failed update skips the call above and leaves mac open, so it is ended here without a tag.
  // The code of this call is dropped in favour of the first error.
  if (mac) qe_MACEnd(&mac, nullptr, nullptr, ctx);
  qe_MACKeyDestroy(&keyObject, ctx);
  return code;
}

// The keys that one side's scalar and the other side's point give.
class Keys {
 public:
  // bytes_ takes its size from size_, so size_ must stay declared before it. A failed allocation
  // is reported by derive, as a constructor returns no code.
  Keys(const Suite& suite, u32 messageLength, Context* ctx)
      : suite_(suite), ctx_(ctx), size_(suite.macKeyLength + messageLength), bytes_(size_, ctx) {}

  u32 derive(const Params& params, const u32* d, const EcPoint& point, Bytes encodedPoint) {
    if (!bytes_) return noMemory;
    const EcCurve& curve = *params.curve;
    SecretScalar scalar(ctx_);
    // Works on a copy, because multiplying by the cofactor must not change the key's own d.
    qe_MpCopy(curve.order->words, d, scalar);
    if (suite_.cofactor) curve.order->mul(curve.cofactor, scalar, scalar);
    EcPoint shared;
    // Room for an uncompressed point and the shared x. With a 66-byte field these take 1 + 3 * 66
    // = 199 bytes.
    u8 secret[3 * 4 * EcField::maxWords + 1];
    const Wiper wipeShared(shared, ctx_);
    const Wiper wipeSecret(secret, ctx_);
    if (qe_ECScalarMul(&curve, scalar, &point, &shared, ctx_)) return sharedPointAtInfinity;
    // The point goes in exactly as encoded in the output, so decrypt passes the bytes it received.
    // x is written at full field length with its leading zeros, since both sides must derive from
    // the same bytes.
    u8* x = suite_.bindsPoint ? std::ranges::copy(encodedPoint, secret).out : secret;
    qe_MpToBytes(true, curve.prime->words, shared.x, params.fieldLength(), x);
    const u32 length = static_cast<u32>(x - secret) + params.fieldLength();
    const u32 infoLength = static_cast<u32>(suite_.info1.size());
    return suite_.kdfSelector
               ? qe_KDFDerive(suite_.kdfSelector, length, secret, infoLength, suite_.info1.data(),
                              size_, bytes_.get(), ctx_)
               : software::kdf.ansiSha1(length, secret, infoLength, suite_.info1.data(), size_,
                                        bytes_.get(), ctx_);
  }

  // In the fixed form a 20-byte message gives size_ = 40: bytes 0 to 19 mask the message and 20 to
  // 39 are the MAC key. With macKeyFirst the two parts change places.
  Bytes mac() const {
    const u32 messageLength = size_ - suite_.macKeyLength;
    return {bytes_.get() + (suite_.macKeyFirst ? 0 : messageLength), suite_.macKeyLength};
  }
  // Encrypts or decrypts.
  void apply(Bytes from, u8* to) const {
    // XOR undoes itself, so one method serves both directions. from must not be longer than the
    // messageLength given to the constructor.
    const u8* key = bytes_.get() + (suite_.macKeyFirst ? suite_.macKeyLength : 0);
    std::ranges::transform(from, std::span(key, from.size()), to, std::bit_xor());
  }

 private:
  const Suite& suite_;
  Context* ctx_;
  u32 size_;
  Scratch<u8> bytes_;
};

u32 encrypt(const Suite& suite, const EccParams* object, const EccPublicKey* key, Bytes message,
            u32* outputLength, u8* output, Context* ctx) {
  const Params& params = get(object);
  u32 pointLength;
  const EcFormat format = qe_ECFormatOfMode(params, &pointLength);
  // Added in 64 bits so that the sum can't wrap. The MAC key counts towards the limit too, because
  // Keys holds it together with the message key under a 32-bit size.
  const uint64_t total = uint64_t{pointLength} + message.size() + suite.tagLength;
  if (total + suite.macKeyLength > UINT32_MAX) return badInputLength;
  // Must be read before the next line overwrites the caller's capacity. A null output is a query
  // for the length, and a buffer that is too small gets the needed length along with the error.
  const bool fits = *outputLength >= total;
  *outputLength = static_cast<u32>(total);
  if (!output) return success;
  if (!fits) return outputTooSmall;

  EccPrivateKey* ephemeral = nullptr;
  EccPublicKey* point = nullptr;
  if (const u32 code = qe_ECKeyPairGen(object, 0, nullptr, 0, nullptr, &ephemeral, &point, ctx))
    return code;
  const Owner<PrivateKey> ownedEphemeral(static_cast<PrivateKey*>(ephemeral), {ctx});
  const Owner<PublicKey> ownedPoint(static_cast<PublicKey*>(point), {ctx});
  if (const u32 code =
          qe_ECPointEncode(*params.curve, ownedPoint->point, format, pointLength, output))
    return code;
  Keys keys(suite, static_cast<u32>(message.size()), ctx);
  if (const u32 code =
          keys.derive(params, ownedEphemeral->d, get(key).point, Bytes(output, pointLength)))
    return code;
  u8* const data = output + pointLength;
  // Masking comes first because the tag is computed over the masked data.
  keys.apply(message, data);
  return macOf(suite, keys.mac(), Bytes(data, message.size()), data + message.size(), ctx);
}

u32 decrypt(const Suite& suite, const EccParams* object, const EccPrivateKey* key, Bytes input,
            u32* outputLength, u8* output, Context* ctx) {
  const Params& params = get(object);
  EcFormat format;
  u32 pointLength;
  // input[0] exists because checkData refuses a length of 0. The length check that follows keeps
  // the subtraction below from wrapping. In the fixed form on secp160r1, 61 bytes with a
  // compressed point split into 21, 20 and 20.
  if (const u32 code = qe_ECFormatCheck(params, input[0], &format, &pointLength)) return code;
  if (input.size() < pointLength + suite.tagLength) return badInputLength;
  const Bytes point = input.first(pointLength), tag = input.last(suite.tagLength);
  const Bytes data = input.subspan(pointLength, input.size() - pointLength - tag.size());
  const bool fits = *outputLength >= data.size();
  *outputLength = static_cast<u32>(data.size());
  // A length query returns before the point is decoded or the tag checked, so this success says
  // nothing about either.
  if (!output) return success;
  if (!fits) return outputTooSmall;

  EcPoint peer;
  if (const u32 code = qe_ECPointDecode(*params.curve, pointLength, point.data(), peer))
    return code;
  Keys keys(suite, static_cast<u32>(data.size()), ctx);
  if (const u32 code = keys.derive(params, get(key).d, peer, point)) return code;
  // 64 bytes hold the longest tag that chooseMac offers.
  u8 expected[64];
  if (const u32 code = macOf(suite, keys.mac(), data, expected, ctx)) return code;
  if (!equalSecrets(expected, tag.data(), suite.tagLength)) return eciesTagMismatch;
  keys.apply(data, output);
  return success;
}

// The checks that all four entries begin with.
u32 checkData(const u32* outputLength, u32 length, const u8* data) {
  if (!outputLength) return nullOutputLength;
  if (!length) return badInputLength;
  return data ? u32{success} : u32{nullInput};
}

Suite fixedSuite(u32 info1Length, const u8* info1, u32 info2Length, const u8* info2) {
  return {.macKeyLength = 20,
          .tagLength = 20,
          .macSelector = 0,
          .kdfSelector = 0,
          .cofactor = false,
          .macKeyFirst = false,
          .bindsPoint = false,
          .info1 = {info1, info1Length},
          .info2 = {info2, info2Length}};
}

// The suite, when its choices exist. The MAC is checked last, so its part waits for `chooseMac`.
u32 chooseSuite(u32 derivation, u32 cofactor, u32 info2Length, const u8* info2, u32 kdfSelector,
                u32 info1Length, const u8* info1, Suite& suite) {
  // The order of the checks decides which code is returned when several arguments are wrong. suite
  // is filled only once all have passed.
  if (info1Length && !info1) return nullOptionalData;
  // Selector 0 is refused, so the built-in derivation stays reserved for the fixed form.
  if (!((kdfSelector >= 2 && kdfSelector <= 6) || (kdfSelector >= 0x102 && kdfSelector <= 0x106)))
    return kdfUnsupported;
  if (info2Length && !info2) return nullOptionalData;
  if (cofactor > 1) return cofactorUnsupported;
  if (derivation > 2) return badMode;
  suite.kdfSelector = kdfSelector;
  suite.cofactor = cofactor;
  // 0 puts the MAC key first, 1 does so too and binds the point, and 2 puts the message key first.
  suite.macKeyFirst = derivation < 2;
  suite.bindsPoint = derivation == 1;
  suite.info1 = {info1, info1Length};
  suite.info2 = {info2, info2Length};
  return success;
}

u32 chooseMac(u32 id, Suite& suite) {
  // Ids 20 to 24 use the selectors and key lengths of 4 to 8 but halve the tag: id 4 gives 20
  // bytes and id 20 gives 10.
  static constexpr struct {
    u32 id, keyLength, tagLength, selector;
  } macs[] = {{4, 20, 20, 4},    {5, 28, 28, 5},  {6, 32, 32, 6},     {7, 48, 48, 7},
              {8, 64, 64, 8},    {20, 20, 10, 4}, {21, 28, 14, 5},    {22, 32, 16, 6},
              {23, 48, 24, 7},   {24, 64, 32, 8}, {516, 16, 16, 516}, {521, 24, 16, 521},
              {522, 32, 16, 522}};
  for (const auto& mac : macs) {
    if (mac.id != id) continue;
    suite.macKeyLength = mac.keyLength;
    suite.tagLength = mac.tagLength;
    suite.macSelector = mac.selector;
    return success;
  }
  return macSelectorUnsupported;
}

}  // namespace

u32 iesEncrypt(const EccParams* params, const EccPublicKey* key, u32 info1Length, const u8* info1,
               u32 info2Length, const u8* info2, u32 length, const u8* message, u32* outputLength,
               u8* output, Context* ctx) {
  if (const u32 code = checkData(outputLength, length, message)) return code;
  if (const u32 code = check(params, key)) return code;
  // The temporary suite lives until encrypt returns, as long as Keys refers to it.
  return encrypt(fixedSuite(info1Length, info1, info2Length, info2), params, key, {message, length},
                 outputLength, output, ctx);
}

u32 iesDecrypt(const EccParams* params, const EccPrivateKey* key, u32 info1Length, const u8* info1,
               u32 info2Length, const u8* info2, u32 length, const u8* input, u32* outputLength,
               u8* output, Context* ctx) {
  if (const u32 code = checkData(outputLength, length, input)) return code;
  if (const u32 code = check(params, key)) return code;
  return decrypt(fixedSuite(info1Length, info1, info2Length, info2), params, key, {input, length},
                 outputLength, output, ctx);
}

u32 iesKdfXorEncrypt(const EccParams* params, const EccPublicKey* key, u32 derivation, u32 cofactor,
                     u32 macId, u32 info2Length, const u8* info2, u32 kdfSelector, u32 info1Length,
                     const u8* info1, u32 length, const u8* message, u32* outputLength, u8* output,
                     Context* ctx) {
  Suite suite{};
  if (const u32 code = checkData(outputLength, length, message)) return code;
  if (const u32 code = chooseSuite(derivation, cofactor, info2Length, info2, kdfSelector,
                                   info1Length, info1, suite))
    return code;
  if (const u32 code = check(params, key)) return code;
  // An unknown MAC is reported only after the parameters and key have been accepted.
  if (const u32 code = chooseMac(macId, suite)) return code;
  return encrypt(suite, params, key, {message, length}, outputLength, output, ctx);
}

u32 iesKdfXorDecrypt(const EccParams* params, const EccPrivateKey* key, u32 derivation,
                     u32 cofactor, u32 macId, u32 info2Length, const u8* info2, u32 kdfSelector,
                     u32 info1Length, const u8* info1, u32 length, const u8* input,
                     u32* outputLength, u8* output, Context* ctx) {
  // The choices must be those used for encryption, as the input doesn't record them. Another KDF
  // or info1, for example, gives other keys and ends in eciesTagMismatch.
  Suite suite{};
  if (const u32 code = checkData(outputLength, length, input)) return code;
  if (const u32 code = chooseSuite(derivation, cofactor, info2Length, info2, kdfSelector,
                                   info1Length, info1, suite))
    return code;
  if (const u32 code = check(params, key)) return code;
  if (const u32 code = chooseMac(macId, suite)) return code;
  return decrypt(suite, params, key, {input, length}, outputLength, output, ctx);
}

}  // namespace qe::ecc
