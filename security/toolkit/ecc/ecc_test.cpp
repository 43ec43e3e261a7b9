/*
 * Checks the elliptic-curve entries against stored examples, against libcrypto as a second
 * implementation, and against themselves by writing keys out and reading them back. A TestCurve
 * supplies the parameters, context and random source for a test. Where an exact result depends on
 * a random scalar, the random source is loaded just before the call, so the order of these two
 * steps matters. The last test makes allocations fail one after another and compares the number of
 * live blocks.
 */
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <functional>

#include "security/toolkit/ecc/ecc_vectors.h"
#include "testing/bignum.h"
#include "testing/ecc.h"

using namespace testing;

namespace {

// The widths of the two curves differ in a way that matters: secp160r1 has a 20-byte field but a
// 21-byte order, while both take 66 bytes on secp521r1. So fieldLength and orderLength can't stand
// in for each other.
class BothCurves : public TestWithParam<qe::Curve> {};
INSTANTIATE_TEST_SUITE_P(Ecc, BothCurves, Values(qe::secp160r1, qe::secp521r1));

TEST(Ecc, PublishedExamples) {
  TestCurve curve;
  for (const auto& example : ecc_vectors::keyPairs) {
    const Bytes d = bytesOf(example.d);
    qe::EccPublicKey* open = nullptr;
    // Only the scalar goes in, so the point compared below was computed from d.
    ASSERT_EQ(qe_ECCKeySet(curve.params, d.size(), d.data(), 0, nullptr, nullptr, &open, curve.ctx),
              0);
    curve.own(open);
    EXPECT_EQ(curve.bytes(open, 2), uncompressed(bytesOf(example.x), bytesOf(example.y)));
  }
  for (const auto& example : ecc_vectors::publicKeys) {
    const Bytes point = uncompressed(bytesOf(example.x), bytesOf(example.y));
    EXPECT_EQ(curve.ctx->ecc.publicKeyValidate(curve.params, point.size(), point.data(), curve.ctx),
              example.valid ? 0 : 0xE11E);
  }
  for (const auto& example : ecc_vectors::signatures) {
    // An ECDSA signature depends on the nonce as well as on d and the digest. Without the
    // example's k in the random source, r and s could not be compared with fixed values.
    curve.rng.state.next = randomFor(bytesOf(example.k));
    const auto signature = curve.sign(curve.ctx->ecc.dsaNoHashSign,
                                      curve.secret(bytesOf(example.d)), bytesOf(example.digest));
    EXPECT_EQ(signature.r, bytesOf(example.r));
    EXPECT_EQ(signature.s, bytesOf(example.s));
  }
  for (const auto& example : ecc_vectors::agreements) {
    const auto peer = curve.open(uncompressed(bytesOf(example.peerX), bytesOf(example.peerY)));
    EXPECT_EQ(curve.agree(curve.secret(bytesOf(example.d)), peer), bytesOf(example.secret));
  }
}

// The same key in libcrypto.
using OpensslKey = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
// Without d the key holds the public half alone, which is enough for reading the curve's
// parameters.
OpensslKey opensslKey(const TestCurve& curve, const Bytes& point, const Bytes& d = {}) {
  const std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> builder(
      OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
  Bignum secret;
  BN_bin2bn(d.data(), d.size(), secret.get());
  // A size of 0 lets the builder measure the string itself. The builder keeps pointers to the
  // point and the secret number until OSSL_PARAM_BLD_to_param copies them, so both must stay alive
  // and unchanged up to that call.
  OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME,
                                  curve.id == qe::secp521r1 ? "secp521r1" : "secp160r1", 0);
  OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                   point.size());
  if (!d.empty()) OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, secret.get());
  const std::unique_ptr<OSSL_PARAM, decltype(&OSSL_PARAM_free)> parameters(
      OSSL_PARAM_BLD_to_param(builder.get()), OSSL_PARAM_free);
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> ctx(
      EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr), EVP_PKEY_CTX_free);
  EVP_PKEY* key = nullptr;
  EVP_PKEY_fromdata_init(ctx.get());
  EXPECT_EQ(EVP_PKEY_fromdata(ctx.get(), &key, EVP_PKEY_KEYPAIR, parameters.get()), 1);
  return {key, EVP_PKEY_free};
}

// Each round gives one fresh key to both libraries and crosses their work: libcrypto verifies a
// signature made here, the toolkit verifies one made by libcrypto, and the shared secret is
// computed from both ends and compared with libcrypto's.
TEST_P(BothCurves, UnderstandLibcrypto) {
  TestCurve curve(GetParam());
  const qe::EccEntries& ecc = curve.ctx->ecc;
  std::mt19937 random(1);
  const auto peer = curve.generate();
  const OpensslKey opensslPeer =
      opensslKey(curve, curve.bytes(peer.open), curve.bytes(peer.secret));
  for (int i = 0; i < 400; ++i) {
    TestCurve::Pair pair;
    ASSERT_EQ(qe_ECCKeyGen(curve.params, &pair.secret, &pair.open, curve.ctx), 0);
    // The format cycles through 2, 4 and 6 (uncompressed, compressed, hybrid), so libcrypto has to
    // read all three. For i = 4 it is 2 + 1 * 2 = 4.
    const OpensslKey key =
        opensslKey(curve, curve.bytes(pair.open, 2 + i % 3 * 2), curve.bytes(pair.secret));
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> ctx(
        EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    // 64 bytes are 512 bits, more than the 161-bit order of secp160r1, so both sides must cut the
    // digest alike. 20 bytes are shorter than either order.
    const Bytes digest = randomBytes(random, i % 2 ? 20 : 64);

    const auto own = curve.sign(ecc.dsaNoHashSign, pair.secret, digest);
    const std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> converted(ECDSA_SIG_new(),
                                                                          ECDSA_SIG_free);
    // ECDSA_SIG_set0 takes ownership of both numbers, so they are freed with converted.
    ECDSA_SIG_set0(converted.get(), BN_bin2bn(own.r.data(), own.r.size(), nullptr),
                   BN_bin2bn(own.s.data(), own.s.size(), nullptr));
    // The longest signature, on secp521r1, takes 3 + 2 * (2 + 66) = 139 bytes in DER, so 200 are
    // enough. i2d_ECDSA_SIG moves the pointer it is given past its output, which is why end is
    // separate from der.
    Bytes der(200);
    u8* end = der.data();
    der.resize(i2d_ECDSA_SIG(converted.get(), &end));
    EVP_PKEY_verify_init(ctx.get());
    ASSERT_EQ(EVP_PKEY_verify(ctx.get(), der.data(), der.size(), digest.data(), digest.size()), 1);

    // length goes in as the room available and comes back as the size written. der was cut to the
    // previous signature and has to grow again first.
    size_t length = 200;
    der.resize(length);
    EVP_PKEY_sign_init(ctx.get());
    ASSERT_EQ(EVP_PKEY_sign(ctx.get(), der.data(), &length, digest.data(), digest.size()), 1);
    const u8* from = der.data();
    const std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> theirs(
        d2i_ECDSA_SIG(nullptr, &from, length), ECDSA_SIG_free);
    TestCurve::Signature signature{Bytes(curve.orderLength()), Bytes(curve.orderLength())};
    // Padding on the left to the order's full width keeps leading zero bytes, which a DER integer
    // drops. The get0 calls only lend their numbers, which stay with theirs.
    BN_bn2binpad(ECDSA_SIG_get0_s(theirs.get()), signature.s.data(), signature.s.size());
    BN_bn2binpad(ECDSA_SIG_get0_r(theirs.get()), signature.r.data(), signature.r.size());
    ASSERT_EQ(curve.verify(ecc.dsaNoHashVerify, pair.open, digest, signature), 1);

    // The assignment both sizes the buffer and tells EVP_PKEY_derive its room, since length still
    // holds the signature's size.
    Bytes secret(length = curve.fieldLength());
    EVP_PKEY_derive_init(ctx.get());
    EVP_PKEY_derive_set_peer(ctx.get(), opensslPeer.get());
    ASSERT_EQ(EVP_PKEY_derive(ctx.get(), secret.data(), &length), 1);
    ASSERT_EQ(curve.agree(pair.secret, peer.open), secret);
    ASSERT_EQ(curve.agree(peer.secret, pair.open), secret);
    ASSERT_EQ(qe_ECCKeyDestroy(curve.params, &pair.secret, &pair.open, curve.ctx), 0);
  }
}

TEST_P(BothCurves, ParametersAreTheStandards) {
  TestCurve curve(GetParam());
  const OpensslKey key = opensslKey(curve, curve.bytes(curve.generate().open));
  // The rows stand in the order in which qe_ECCParamsGet returns its values, so i indexes values,
  // found and lengths alike. The generator is an uncompressed point, a leading byte and two
  // coordinates: 41 bytes on secp160r1 and 133 on secp521r1. The last row has no libcrypto name,
  // and its value is compared after the loop.
  const struct {
    const char* name;
    size_t length;
  } values[] = {{OSSL_PKEY_PARAM_EC_P, curve.fieldLength()},
                {OSSL_PKEY_PARAM_EC_SEED, 20},
                {OSSL_PKEY_PARAM_EC_A, curve.fieldLength()},
                {OSSL_PKEY_PARAM_EC_B, curve.fieldLength()},
                {OSSL_PKEY_PARAM_EC_GENERATOR, 2 * curve.fieldLength() + 1},
                {OSSL_PKEY_PARAM_EC_ORDER, curve.orderLength()},
                {OSSL_PKEY_PARAM_EC_COFACTOR, curve.orderLength()},
                {nullptr, 7}};
  u32 fieldType = 0, lengths[8] = {};
  Bytes found[8];
  // An empty buffer is passed as null, which asks for the length alone. So the first call fills
  // lengths, and once found has been resized the second one fills the bytes.
  const auto read = [&] {
    const auto at = [&](int i) { return found[i].empty() ? nullptr : found[i].data(); };
    return qe_ECCParamsGet(curve.params, &fieldType, &lengths[0], at(0), &lengths[1], at(1),
                           &lengths[2], at(2), &lengths[3], at(3), &lengths[4], at(4), &lengths[5],
                           at(5), &lengths[6], at(6), &lengths[7], at(7), curve.ctx);
  };
  qe_ECCParamsModeSet(0, 2, curve.params, curve.ctx);
  ASSERT_EQ(read(), 0);
  EXPECT_EQ(fieldType, 3);
  for (int i = 0; i < 8; ++i) found[i].resize(lengths[i]);
  ASSERT_EQ(read(), 0);
  for (int i = 0; i < 7; ++i) {
    Bytes expected(values[i].length);
    size_t length = 0;
    BIGNUM* number = nullptr;
    // The first getter fails for the seed and the generator, which libcrypto holds as octet
    // strings, and leaves number null, which BN_free accepts. Numbers are padded to full width, so
    // a cofactor of 1 becomes zeros and a final 1.
    if (EVP_PKEY_get_bn_param(key.get(), values[i].name, &number))
      BN_bn2binpad(number, expected.data(), expected.size());
    else
      EVP_PKEY_get_octet_string_param(key.get(), values[i].name, expected.data(), expected.size(),
                                      &length);
    BN_free(number);
    EXPECT_EQ(found[i], expected) << values[i].name;
    // One byte too little must be refused, and the needed length must be written back. That also
    // restores lengths[i], so the next parameter is tested with the others at full size.
    --lengths[i];
    EXPECT_EQ(read(), 0xE123);
    EXPECT_EQ(lengths[i], expected.size());
  }
  EXPECT_EQ(found[7], bytesOf(curve.id == qe::secp521r1 ? "06052b81040023" : "06052b81040008"));
  u32 id = 0;
  EXPECT_EQ(qe_ECCParamsCurveIdGet(curve.params, &id, curve.ctx), 0);
  EXPECT_EQ(id, curve.id);
}

// Examples for secp160r1 (SEC's GEC 2), and values for SPEKE that all clients share.
TEST(Ecc, ExamplesOfSecp160r1) {
  TestCurve curve(qe::secp160r1);
  const Bytes k = bytesOf("007b012db7681a3f28b9185c8b2ac5d528decd52da");
  curve.rng.state.next = randomFor(k);
  const auto signature =
      curve.sign(curve.ctx->ecc.dsaNoHashSign,
                 curve.secret(bytesOf("004e77effe1ed61abb242e8328bfe380fbf0977ab9")),
                 bytesOf("a9993e364706816aba3e25717850c26c9cd0d89d"));
  EXPECT_EQ(signature.r, bytesOf("00ce2873e5be449563391feb47ddcba2dc16379191"));
  EXPECT_EQ(signature.s, bytesOf("003480ec1371a091a464b31ce47df0cb8aa2d98b54"));

  const auto recipient = curve.secret(bytesOf("0073ab81d22f7bf3ef4aba7114e82074055c8d5234"));
  const Bytes d = curve.bytes(recipient);
  qe::EccPublicKey* open = nullptr;
  qe_ECCKeySet(curve.params, d.size(), d.data(), 0, nullptr, nullptr, &open, curve.ctx);
  curve.own(open);
  const std::string message = "abcdefghijklmnopqrst";
  const u8* const text = reinterpret_cast<const u8*>(message.data());
  // 61 bytes are the compressed point (1 + 20), the 20-byte message and a 20-byte tag.
  Bytes encrypted(61), decrypted(20);
  u32 length = encrypted.size();
  // Signing has drawn from the random source, so k is loaded again. The ephemeral scalar is then
  // the same k, which is why the x after the leading 02 equals r above.
  curve.rng.state.next = randomFor(k);
  ASSERT_EQ(qe_ECIESEncrypt(curve.params, open, 0, nullptr, 0, nullptr, message.size(), text,
                            &length, encrypted.data(), curve.ctx),
            0);
  EXPECT_EQ(encrypted, bytesOf("02ce2873e5be449563391feb47ddcba2dc16379191"
                               "7123c870a31a81ea7583290d1ba17bc8759435ed"
                               "1ccda9eb4ed27360be896729ad185493622591e5"));
  length = decrypted.size();
  ASSERT_EQ(qe_ECIESDecrypt(curve.params, recipient, 0, nullptr, 0, nullptr, encrypted.size(),
                            encrypted.data(), &length, decrypted.data(), curve.ctx),
            0);
  EXPECT_EQ(decrypted, Bytes(message.begin(), message.end()));
}

TEST(Ecc, SpekeGeneratorComesFromThePassword) {
  TestCurve curve;
  const u8 password[] = {'p', 'a', 's', 's', 'w', 'o', 'r', 'd'};
  const auto generate = [&] {
    qe::EccPublicKey* generator = nullptr;
    TestCurve::Pair pair;
    EXPECT_EQ(qe_ECSPEKEKeyGen(curve.params, 0x806, 96, sizeof password, password, &generator,
                               &pair.secret, &pair.open, curve.ctx),
              0);
    EXPECT_EQ(curve.bytes(curve.own(generator)),
              bytesOf("0300b1670272d270a55af098896be3444dd311b28aecae117ac2365c86b2ede45889e096d55c"
                      "fff1dd389315a6021d7be9d8d3a3a97c24884edff27958b09c51161037"));
    return TestCurve::Pair{curve.own(pair.secret), curve.own(pair.open)};
  };
  const auto a = generate(), b = generate();
  EXPECT_NE(curve.bytes(a.open), curve.bytes(b.open));
  // The two results can only agree if both public keys are multiples of the same generator, which
  // each call derived anew from the password.
  EXPECT_EQ(curve.agree(a.secret, b.open), curve.agree(b.secret, a.open));
}

TEST_P(BothCurves, DecodeOnlyPointsOfTheCurve) {
  TestCurve curve(GetParam());
  const auto key = curve.generate().open;
  const size_t length = curve.fieldLength();
  const Bytes plain = curve.bytes(key, 2), hybrid = curve.bytes(key, 6),
              compressed = curve.bytes(key, 4);
  const Bytes x(plain.begin() + 1, plain.begin() + 1 + length),
      y(plain.begin() + 1 + length, plain.end());
  // The lowest bit of y picks the leading byte: an even y gives 2 for compressed and 6 for hybrid,
  // an odd one 3 and 7.
  const u8 odd = y.back() & 1;
  EXPECT_EQ(compressed, Bytes{u8(2 + odd)} + x);
  EXPECT_EQ(hybrid, Bytes{u8(6 + odd)} + x + y);

  Bytes p(length), otherY = y, longer = plain;
  u32 size = length;
  qe_ECCParamsGet(curve.params, nullptr, &size, p.data(), nullptr, nullptr, nullptr, nullptr,
                  nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                  nullptr, curve.ctx);
  otherY.back() ^= 1;
  longer.push_back(0);
  // code applies in the lenient mode and strictCode in the strict one, which takes only the format
  // that is set, here compressed. Coordinates equal to p are refused, as they must lie below it.
  // The leading byte is judged before the length: longer gets 0xE118 in the lenient mode but
  // 0xE11E in the strict one, where its 4 is already refused.
  const struct {
    Bytes point;
    u32 code, strictCode;
  } cases[] = {{compressed, 0, 0},
               {plain, 0, 0xE11E},
               {hybrid, 0, 0xE11E},
               {Bytes{u8(7 - odd)} + x + y, 0, 0xE11E},  // its parity isn't compared
               {Bytes{5} + x + y, 0xE11E, 0xE11E},
               {Bytes{0}, 0xE11E, 0xE11E},
               {Bytes{4} + x + otherY, 0xE11E, 0xE11E},
               {Bytes{2} + p, 0xE11E, 0xE11E},
               {Bytes{4} + x + p, 0xE11E, 0xE11E},
               {Bytes{4} + Bytes(2 * length), 0xE11E, 0xE11E},
               {longer, 0xE118, 0xE11E},
               {Bytes{3}, 0xE118, 0xE118}};
  for (const auto& [point, code, strictCode] : cases) {
    for (const u32 strict : {0, 1}) {
      qe_ECCParamsModeSet(strict, 4, curve.params, curve.ctx);
      EXPECT_EQ(
          curve.ctx->ecc.publicKeyValidate(curve.params, point.size(), point.data(), curve.ctx),
          strict ? strictCode : code)
          << PrintToString(point);
    }
  }
  // The loop ends in the strict mode, so that is switched off again.
  qe_ECCParamsModeSet(0, 4, curve.params, curve.ctx);
  // The other parity is the point's opposite.
  const auto opposite = curve.open(Bytes{u8(3 - odd)} + x);
  EXPECT_NE(curve.bytes(opposite, 2), plain);
  EXPECT_EQ(curve.bytes(opposite), Bytes{u8(3 - odd)} + x);
}

TEST_P(BothCurves, KeysMoveAsData) {
  TestCurve curve(GetParam()), other(GetParam());
  const qe::EccEntries& ecc = curve.ctx->ecc;
  const auto key = curve.generate();
  u32 length = 0;
  ASSERT_EQ(ecc.keyPairExportData(curve.params, key.secret, key.open, &length, nullptr, curve.ctx),
            0);
  // Ten bytes are added to the scalar and the compressed point: 10 + 21 + 1 + 20 = 52 on secp160r1
  // and 10 + 66 + 1 + 66 = 143 on secp521r1.
  EXPECT_EQ(length, 10 + curve.orderLength() + 1 + curve.fieldLength());
  Bytes data(length);
  ASSERT_EQ(
      ecc.keyPairExportData(curve.params, key.secret, key.open, &length, data.data(), curve.ctx),
      0);
  // Byte 5 holds the curve's id and byte 7 the scalar's length. The brackets around the braces are
  // needed, as the macro would otherwise split its argument at the commas.
  EXPECT_EQ(Bytes(data.begin(), data.begin() + 8),
            (Bytes{1, 2, 0, 0, 0, u8(curve.id), 0, u8(curve.orderLength())}));

  // Compares the keys with the originals, then destroys them and their parameters under the
  // context they belong to. The caller's pointers are spent afterwards and are filled anew by the
  // next import or copy.
  const auto expectKeys = [&](qe::EccParams* params, TestCurve::Pair pair, qe::Context* ctx) {
    Bytes d(curve.orderLength()), point(1 + curve.fieldLength());
    u32 dLength = d.size(), pointLength = point.size();
    EXPECT_EQ(qe_ECCKeyGet(params, pair.secret, pair.open, &dLength, d.data(), &pointLength,
                           point.data(), ctx),
              0);
    EXPECT_EQ(d, curve.bytes(key.secret));
    EXPECT_EQ(point, curve.bytes(key.open));
    qe_ECCKeyDestroy(params, &pair.secret, &pair.open, ctx);
    qe_ECCParamsDestroy(&params, ctx);
  };
  qe::EccParams* params = nullptr;
  TestCurve::Pair pair;
  ASSERT_EQ(ecc.keyPairImportData(length, data.data(), nullptr, nullptr, &params, &pair.secret,
                                  &pair.open, curve.ctx),
            0);
  expectKeys(params, pair, curve.ctx);
  ASSERT_EQ(ecc.keyPairCopy(curve.ctx, curve.params, key.secret, key.open, other.ctx, nullptr,
                            nullptr, &params, &pair.secret, &pair.open),
            0);
  expectKeys(params, pair, other.ctx);

  for (u32 cut = 0; cut < length; ++cut) {  // every shorter form is refused
    const Bytes part(data.begin(), data.begin() + cut);
    // Under six bytes the curve's id, which ends at byte 5, is incomplete, and this has a code of
    // its own.
    EXPECT_EQ(ecc.keyPairImportData(cut, part.data(), nullptr, nullptr, &params, &pair.secret,
                                    &pair.open, curve.ctx),
              cut < 6 ? 0xE11B : 0xE11E);
  }
  data[1] = 3;
  EXPECT_EQ(ecc.keyPairImportData(length, data.data(), nullptr, nullptr, &params, nullptr, nullptr,
                                  curve.ctx),
            0x3011);
}

// Whichever allocation fails, the code tells it and nothing is left behind.
TEST(Ecc, SurvivesLackOfMemory) {
  TestCurve curve;
  qe::Context* const ctx = curve.ctx;
  const auto key = curve.generate();
  const qe::EccEntries& ecc = ctx->ecc;
  Bytes digest(64), output(400), data(400);
  u32 sLength = 66, rLength = 66, dataLength = data.size();
  qe::EccParams* params = nullptr;
  qe::EccPublicKey* generator = nullptr;
  TestCurve::Pair pair;
  ecc.keyPairExportData(curve.params, key.secret, key.open, &dataLength, data.data(), ctx);
  const std::function<u32()> operations[] = {
      [&] {
        const u32 code = qe_ECSPEKEKeyGen(curve.params, 0x806, 96, 64, digest.data(), &generator,
                                          &pair.secret, &pair.open, ctx);
        // The cleanup after the loop knows only pair and params, so the generator has to go here.
        // The null check covers runs that fail before it exists.
        if (generator) qe_ECCKeyDestroy(curve.params, nullptr, &generator, ctx);
        return code;
      },
      [&] {
        // s takes the first 66 bytes of output and r the next 66.
        return ecc.dsaNoHashSign(curve.params, key.secret, 64, digest.data(), &sLength,
                                 output.data(), &rLength, output.data() + 66, ctx);
      },
      [&] {
        u32 length = output.size();
        return ecc.iesKdfXorEncrypt(curve.params, key.open, 1, 1, 6, 0, nullptr, 4, 0, nullptr, 64,
                                    digest.data(), &length, output.data(), ctx);
      },
      [&] {
        const u32 code = ecc.keyPairImportData(dataLength, data.data(), nullptr, nullptr, &params,
                                               &pair.secret, &pair.open, ctx);
        return code;
      },
      [&] { return ecc.keyExpand(curve.params, 0, key.open, ctx); }};
  for (const auto& operation : operations) {
    const size_t blocks = curve.ctx.blocks();
    u32 code = 1;
    // Fails the first allocation, then the second, until a run gets through. An operation with
    // three allocations returns 0xF001 for i = 1, 2 and 3, and 0 for i = 4.
    for (u32 i = 1; code; ++i) {
      curve.ctx.failAt(i);
      code = operation();
      if (!code) break;
      EXPECT_EQ(code, 0xF001);
      EXPECT_EQ(curve.ctx.blocks(), blocks);
    }
    // The destroy calls must clear the pointers they get, or an operation that makes no keys would
    // have the previous ones destroyed again.
    curve.ctx.failAt(0);
    if (pair.secret) qe_ECCKeyDestroy(curve.params, &pair.secret, &pair.open, ctx);
    if (params) qe_ECCParamsDestroy(&params, ctx);
  }
}

}  // namespace
