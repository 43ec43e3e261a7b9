/*
 * Tests the ECC calls through the entry tables of a context, as a user of the toolkit reaches
 * them. One large table pins which error code wins when several arguments are wrong; the other
 * tests run whole exchanges, then change one input at a time and expect the result to change with
 * it. TestCurve supplies the context, the parameters and the keys. Tests built on BothCurves run
 * once per curve, while the others use the default curve of TestCurve and rely on its 66-byte
 * scalars. Codes are written as plain numbers, so a renumbered constant shows up as a failure.
 */
#include "testing/ecc.h"

using namespace testing;

namespace {

// On secp160r1 a coordinate takes 20 bytes but the order, with 161 bits, takes 21; on secp521r1
// both take 66. Code that mixes up the two lengths can pass on the second curve and still fail on
// the first.
class BothCurves : public TestWithParam<qe::Curve> {};
INSTANTIATE_TEST_SUITE_P(Ecc, BothCurves, Values(qe::secp160r1, qe::secp521r1));

// One row of a table: the source text of a call, what it returned, and what it should have
// returned. The text is the only thing that tells a failing row from its neighbours.
struct Expected {
  const char* call;
  u32 code, expected;
};
// The argument appears twice but runs once, since #code only turns it into text. A row may
// therefore hold an assignment or a call with side effects.
#define CALL(code, expected) \
  { #code, code, expected }
// By the time this runs, every call in the table has been made: a braced list is evaluated from
// left to right before the function is entered. Rows can thus depend on what earlier rows left in
// a variable, and moving a row can change the result of those after it.
void expectCodes(std::initializer_list<Expected> table) {
  for (const auto& [call, code, expected] : table) EXPECT_EQ(code, expected) << call;
}

// Each call has everything wrong that is checked later than what its code tells.
TEST(Ecc, ChecksArgumentsInOrder) {
  TestCurve curve;
  const qe::EccEntries& ecc = curve.ctx->ecc;
  const qe::EccExtEntries& ext = curve.ctx->eccExt;
  qe::Context* const ctx = curve.ctx;
  const auto [secret, open] = curve.generate();
  const qe::EccParams* const params = curve.params;
  // Objects filled with zeros carry no valid type. They get past the checks for null and fail at
  // the check of the type, which shows that null is looked for first: wrong parameters give
  // 0xE103, a wrong private key 0xE112 and a wrong public key 0xE116.
  qe::EccParams wrongParams{};
  qe::EccPrivateKey wrongSecret{};
  qe::EccPublicKey wrongOpen{};
  // Null keys with an address of their own. Passing the address of one satisfies a check for a
  // missing output, while keyDestroy follows it, finds no key and answers 0xE111 or 0xE115.
  qe::EccPrivateKey* noSecret = nullptr;
  qe::EccPublicKey* noOpen = nullptr;
  // As a private key, in is a number other than zero. The buffer out is still all zeros when
  // keySet gets it as a private key and has to answer 0xF006, so no row above that one may write
  // to it.
  u8 in[66] = {1}, out[200] = {};
  // n is exactly the length of a scalar and small is one byte less. Calls write lengths back,
  // which is why some rows assign 65 or 66 again right in the argument. valid starts as neither 0
  // nor 1, so the row that expects 0 proves that the failed verification cleared it.
  u32 n = 66, small = 65, valid = 7;

  // Neighbouring rows mostly repair one argument and expect the next complaint. In the iesEncrypt
  // rows, a message of 5 bytes needs 67 for the point, 5 for the text and 20 for the tag: 92 in
  // all, so 91 is refused and 92 is reported back. An input of 86 bytes to iesDecrypt is one less
  // than an empty message takes. A message of UINT32_MAX - 50 bytes plus these 87 would wrap
  // around to 36 in 32 bits, and must be refused as a bad length instead.
  expectCodes({
      CALL(ecc.paramsModeSet(0, 3, nullptr, ctx), 0xE11E),
      CALL(ecc.paramsModeSet(2, 4, nullptr, ctx), 0xE11E),
      CALL(ecc.paramsModeSet(0, 4, nullptr, ctx), 0xE101),
      CALL(ecc.paramsModeSet(0, 4, &wrongParams, ctx), 0xE103),
      CALL(ecc.paramsModeGet(nullptr, nullptr, nullptr, ctx), 0xE101),
      CALL(ecc.paramsModeGet(&wrongParams, nullptr, nullptr, ctx), 0xE103),
      CALL(ecc.paramsDestroy(nullptr, ctx), 0xE102),
      CALL(ctx->curves.create[16](nullptr, nullptr, nullptr, ctx), 0xE102),

      CALL(ecc.keySet(nullptr, 0, nullptr, 0, nullptr, &noSecret, &noOpen, ctx), 0xE113),
      CALL(ecc.keySet(nullptr, 0, nullptr, 0, nullptr, nullptr, &noOpen, ctx), 0xE117),
      CALL(ecc.keySet(nullptr, 66, in, 5, nullptr, &noSecret, &noOpen, ctx), 0xE101),
      CALL(ecc.keySet(params, 66, in, 5, nullptr, &noSecret, &noOpen, ctx), 0xE117),
      CALL(ecc.keySet(&wrongParams, 65, in, 0, nullptr, &noSecret, nullptr, ctx), 0xE103),
      CALL(ecc.keySet(params, 65, in, 0, nullptr, &noSecret, nullptr, ctx), 0xE114),
      CALL(ecc.keySet(params, 66, out, 0, nullptr, nullptr, &noOpen, ctx), 0xF006),
      CALL(ecc.keyGet(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, ctx), 0xE101),
      CALL(ecc.keyGet(&wrongParams, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, ctx),
           0xE119),
      CALL(ecc.keyGet(&wrongParams, &wrongSecret, nullptr, nullptr, nullptr, nullptr, nullptr, ctx),
           0xE103),
      CALL(ecc.keyGet(params, &wrongSecret, &wrongOpen, nullptr, nullptr, nullptr, nullptr, ctx),
           0xE112),
      CALL(ecc.keyGet(params, secret, &wrongOpen, nullptr, nullptr, nullptr, nullptr, ctx), 0xE116),
      CALL(ecc.keyGet(params, secret, open, nullptr, nullptr, nullptr, nullptr, ctx), 0xE10F),
      CALL(ecc.keyGet(params, secret, open, &small, out, nullptr, nullptr, ctx), 0xE114),
      CALL(ecc.keyGet(params, secret, open, &n, out, &n, out, ctx), 0xE118),
      CALL(ecc.keyExpand(nullptr, 0, nullptr, ctx), 0xE101),
      CALL(ecc.keyExpand(&wrongParams, 0, nullptr, ctx), 0xE115),
      CALL(ecc.keyExpand(&wrongParams, 0, &wrongOpen, ctx), 0xE103),
      CALL(ecc.keyExpand(params, 0, &wrongOpen, ctx), 0xE116),
      CALL(ecc.keyDestroy(params, &noSecret, &noOpen, ctx), 0xE111),
      CALL(ecc.keyDestroy(params, nullptr, &noOpen, ctx), 0xE115),

      CALL(ecc.dsaNoHashSign(nullptr, nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, ctx),
           0xE11C),
      CALL(ecc.dsaNoHashSign(nullptr, nullptr, 0, in, nullptr, nullptr, nullptr, nullptr, ctx),
           0xE11D),
      CALL(ecc.dsaNoHashSign(nullptr, nullptr, 20, in, nullptr, nullptr, nullptr, nullptr, ctx),
           0xE309),
      CALL(ecc.dsaNoHashSign(nullptr, nullptr, 20, in, nullptr, nullptr, &n, nullptr, ctx), 0xE306),
      CALL(ecc.dsaNoHashSign(nullptr, nullptr, 20, in, &n, nullptr, &n, nullptr, ctx), 0xE111),
      CALL(ecc.dsaNoHashSign(nullptr, &wrongSecret, 20, in, &n, nullptr, &n, nullptr, ctx), 0xE101),
      CALL(ecc.dsaNoHashSign(&wrongParams, &wrongSecret, 20, in, &n, nullptr, &n, nullptr, ctx),
           0xE103),
      CALL(ecc.dsaNoHashSign(params, &wrongSecret, 20, in, &n, nullptr, &n, nullptr, ctx), 0xE112),
      CALL(ecc.dsaNoHashSign(params, secret, 20, in, &(small = 65), out, &small, out, ctx), 0xE307),
      CALL(ecc.dsaNoHashSign(params, secret, 20, in, &(n = 66), out, &(small = 65), out, ctx),
           0xE30A),

      CALL(ecc.dsaNoHashVerify(nullptr, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, nullptr, ctx),
           0xE11C),
      CALL(ecc.dsaNoHashVerify(nullptr, nullptr, 0, in, 0, nullptr, 0, nullptr, nullptr, ctx),
           0xE11D),
      CALL(ecc.dsaNoHashVerify(nullptr, nullptr, 20, in, 0, nullptr, 0, nullptr, nullptr, ctx),
           0xE11F),
      CALL(ecc.dsaNoHashVerify(nullptr, nullptr, 20, in, 0, nullptr, 0, nullptr, &valid, ctx),
           0xE308),
      CALL(valid, 0),
      CALL(ecc.dsaNoHashVerify(nullptr, nullptr, 20, in, 0, nullptr, 0, in, &valid, ctx), 0xE305),
      CALL(ecc.dsaNoHashVerify(nullptr, nullptr, 20, in, 0, in, 0, in, &valid, ctx), 0xE115),
      CALL(ecc.dsaNoHashVerify(nullptr, &wrongOpen, 20, in, 0, in, 0, in, &valid, ctx), 0xE101),
      CALL(ecc.dsaNoHashVerify(&wrongParams, &wrongOpen, 20, in, 0, in, 0, in, &valid, ctx),
           0xE103),
      CALL(ecc.dsaNoHashVerify(params, &wrongOpen, 20, in, 0, in, 0, in, &valid, ctx), 0xE116),
      CALL(ecc.dsaNoHashVerify(params, open, 20, in, 65, in, 65, in, &valid, ctx), 0xE307),
      CALL(ecc.dsaNoHashVerify(params, open, 20, in, 66, in, 65, in, &valid, ctx), 0xE30A),

      CALL(ecc.dhRawSharedGen(nullptr, nullptr, nullptr, nullptr, nullptr, ctx), 0xE101),
      CALL(ecc.dhRawSharedGen(&wrongParams, nullptr, nullptr, nullptr, nullptr, ctx), 0xE111),
      CALL(ecc.dhRawSharedGen(&wrongParams, &wrongSecret, nullptr, nullptr, nullptr, ctx), 0xE115),
      CALL(ecc.dhRawSharedGen(&wrongParams, &wrongSecret, &wrongOpen, nullptr, nullptr, ctx),
           0xE122),
      CALL(ecc.dhRawSharedGen(&wrongParams, &wrongSecret, &wrongOpen, &n, nullptr, ctx), 0xE103),
      CALL(ecc.dhRawSharedGen(params, &wrongSecret, &wrongOpen, &n, nullptr, ctx), 0xE112),
      CALL(ecc.dhRawSharedGen(params, secret, &wrongOpen, &n, nullptr, ctx), 0xE116),
      CALL(ecc.dhRawSharedGen(params, secret, open, &(small = 65), out, ctx), 0xE123),
      CALL(small, 66),

      CALL(ecc.iesEncrypt(nullptr, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, nullptr, nullptr,
                          ctx),
           0xE121),
      CALL(ecc.iesEncrypt(nullptr, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, &n, nullptr, ctx),
           0xE11D),
      CALL(ecc.iesEncrypt(nullptr, nullptr, 0, nullptr, 0, nullptr, 5, nullptr, &n, nullptr, ctx),
           0xE11C),
      CALL(ecc.iesEncrypt(nullptr, nullptr, 0, nullptr, 0, nullptr, 5, in, &n, nullptr, ctx),
           0xE115),
      CALL(ecc.iesEncrypt(params, open, 0, nullptr, 0, nullptr, UINT32_MAX - 50, in, &n, nullptr,
                          ctx),
           0xE11D),
      CALL(ecc.iesEncrypt(params, open, 0, nullptr, 0, nullptr, 5, in, &(small = 91), out, ctx),
           0xE123),
      CALL(small, 92),
      CALL(ecc.iesDecrypt(params, secret, 0, nullptr, 0, nullptr, 86, curve.bytes(open).data(), &n,
                          out, ctx),
           0xE11D),
      CALL(ecc.iesKdfXorEncrypt(nullptr, nullptr, 3, 2, 9, 1, nullptr, 7, 1, nullptr, 5, in, &n,
                                nullptr, ctx),
           0xE124),
      CALL(ecc.iesKdfXorEncrypt(nullptr, nullptr, 3, 2, 9, 1, nullptr, 7, 1, in, 5, in, &n, nullptr,
                                ctx),
           0x306F),
      CALL(ecc.iesKdfXorEncrypt(nullptr, nullptr, 3, 2, 9, 1, nullptr, 6, 1, in, 5, in, &n, nullptr,
                                ctx),
           0xE124),
      CALL(
          ecc.iesKdfXorEncrypt(nullptr, nullptr, 3, 2, 9, 1, in, 6, 1, in, 5, in, &n, nullptr, ctx),
          0x300B),
      CALL(
          ecc.iesKdfXorEncrypt(nullptr, nullptr, 3, 1, 9, 1, in, 6, 1, in, 5, in, &n, nullptr, ctx),
          0xE801),
      CALL(
          ecc.iesKdfXorEncrypt(nullptr, nullptr, 2, 1, 9, 1, in, 6, 1, in, 5, in, &n, nullptr, ctx),
          0xE115),
      CALL(ecc.iesKdfXorEncrypt(params, open, 2, 1, 9, 1, in, 6, 1, in, 5, in, &n, nullptr, ctx),
           0x300A),

      CALL(ext.mqvRawSharedGen(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                               nullptr, ctx),
           0xE122),
      CALL(ext.mqvRawSharedGen(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &n, nullptr,
                               ctx),
           0xE205),
      CALL(ext.mqvRawSharedGen(nullptr, nullptr, nullptr, nullptr, nullptr, open, &n, nullptr, ctx),
           0xE207),
      CALL(ext.mqvRawSharedGen(nullptr, nullptr, nullptr, nullptr, open, open, &n, nullptr, ctx),
           0xE203),
      CALL(ext.mqvRawSharedGen(nullptr, nullptr, nullptr, open, open, open, &n, nullptr, ctx),
           0xE201),
      CALL(ext.mqvRawSharedGen(nullptr, nullptr, secret, open, open, open, &n, nullptr, ctx),
           0xE111),
      CALL(ext.mqvRawSharedGen(nullptr, secret, secret, open, open, open, &n, nullptr, ctx),
           0xE101),
      CALL(ext.qvPubKeyReconstGen(nullptr, nullptr, nullptr, nullptr, ctx), 0xE11F),
      CALL(ext.qvPubKeyReconstGen(nullptr, nullptr, nullptr, &noOpen, ctx), 0xE115),
      CALL(ext.qvPubKeyReconstGen(nullptr, nullptr, open, &noOpen, ctx), 0xE203),
      CALL(ext.qvPriKeyReconstGen(nullptr, nullptr, nullptr, 0, nullptr, &noSecret, ctx), 0xE11B),
      CALL(ext.qvPriKeyReconstGen(nullptr, nullptr, nullptr, 5, in, &noSecret, ctx), 0xE201),
      CALL(ext.qvPriKeyReconstGen(params, &wrongSecret, &wrongSecret, 5, in, &noSecret, ctx),
           0xE112),
      CALL(ext.qvPriKeyDerive(nullptr, nullptr, nullptr, 5, in, &noSecret, ctx), 0xE111),
      CALL(ext.qvPriKeyDerive(params, &wrongSecret, &wrongSecret, 5, in, &noSecret, ctx), 0xE202),

      CALL(ext.spekeKeyGen(nullptr, 0, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr), 0xEF01),
      CALL(ext.spekeKeyGen(nullptr, 0, 0, 0, nullptr, nullptr, nullptr, nullptr, ctx), 0x3007),
      CALL(ext.spekeKeyGen(nullptr, 0x806, 64, 0, nullptr, nullptr, nullptr, nullptr, ctx), 0xE129),
      CALL(ext.spekeKeyGen(nullptr, 0x806, 96, 0, nullptr, nullptr, nullptr, nullptr, ctx), 0xE11B),
      CALL(ext.spekeKeyGen(nullptr, 0x806, 96, 5, nullptr, nullptr, nullptr, nullptr, ctx), 0xE119),
      CALL(ext.spekeKeyGen(nullptr, 0x806, 96, 5, in, nullptr, nullptr, nullptr, ctx), 0xE11F),
      CALL(ext.spekeKeyGen(nullptr, 0x806, 96, 5, in, &noOpen, nullptr, nullptr, ctx), 0xE111),
      CALL(ext.spekeKeyGen(nullptr, 0x806, 96, 5, in, &noOpen, &noSecret, nullptr, ctx), 0xE115),
  });
}

// Signatures hold a fresh random number, so there is no fixed value to compare with. The test
// signs, then verifies with one thing changed at a time. A well-formed signature that doesn't
// match gives 0, while a number out of range gives the error 0xF503.
TEST_P(BothCurves, SignaturesAreChecked) {
  TestCurve curve(GetParam());
  const auto [secret, open] = curve.generate();
  const Bytes digest = bytesOf("a9993e364706816aba3e25717850c26c9cd0d89d");
  Bytes order(curve.orderLength());
  u32 size = order.size();
  // Only the slots for the order are filled, and the nulls leave out the other parameters. The
  // order itself is wanted as the smallest value that is too large for r.
  qe_ECCParamsGet(curve.params, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                  nullptr, nullptr, nullptr, nullptr, &size, order.data(), nullptr, nullptr,
                  nullptr, nullptr, curve.ctx);
  // The entries of both schemes have the same types, so one loop body can test them both.
  const std::pair<TestCurve::Sign*, TestCurve::Verify*> schemes[] = {
      {curve.ctx->ecc.dsaNoHashSign, curve.ctx->ecc.dsaNoHashVerify},
      {curve.ctx->eccExt.nrNoHashSign, curve.ctx->eccExt.nrNoHashVerify}};
  for (const auto& [sign, verify] : schemes) {
    const auto signature = curve.sign(sign, secret, digest);
    EXPECT_EQ(curve.verify(verify, open, digest, signature), 1);
    EXPECT_EQ(curve.verify(verify, open, Bytes(20), signature), 0);
    // The fields are s and then r, so this swaps them. Both numbers remain in range, which makes
    // it a mismatch and not an error.
    EXPECT_EQ(curve.verify(verify, open, digest, {signature.r, signature.s}), 0);
    EXPECT_EQ(curve.verify(verify, curve.generate().open, digest, signature), 0);
    // Zero for s, then the order for r: the values just outside the permitted range of 1 to order
    // - 1, one at each end.
    EXPECT_EQ(curve.verify(verify, open, digest, {Bytes(size), signature.r}), 0xF503);
    EXPECT_EQ(curve.verify(verify, open, digest, {signature.s, order}), 0xF503);

    // Expanding changes the public key object in place, and the verdicts must stay as they were.
    // The key is shared by both rounds of the loop, so the second scheme meets an expanded key
    // from its start and expands it once more.
    ASSERT_EQ(curve.ctx->ecc.keyExpand(curve.params, 0, open, curve.ctx), 0);
    EXPECT_EQ(curve.verify(verify, open, digest, signature), 1);
    EXPECT_EQ(curve.verify(verify, open, Bytes(20), signature), 0);
  }
}

TEST(Ecc, EncryptionIsUndoneByTheKeyAlone) {
  TestCurve curve;
  qe_RegisterKpHMACSHA512(curve.ctx);
  const auto [secret, open] = curve.generate();
  const Bytes message = bytesOf("00112233445566778899"), info = bytesOf("abcdef");
  // The rows vary all settings together and don't cover each combination. tagLength is no argument
  // of the calls; it is the number of bytes that the chosen mac must add to the output.
  const struct {
    u32 derivation, cofactor, mac, tagLength, kdf;
  } suites[] = {{0, 0, 6, 32, 2}, {1, 1, 22, 16, 6}, {2, 0, 8, 64, 0x104}, {1, 0, 24, 32, 4}};
  for (const auto& suite : suites) {
    // Generic in entry and key, so that encryption with a public key and decryption with a private
    // one share one list of arguments. The parameter info2 is what a caller can vary, while the
    // outer info is the same in each call.
    const auto call = [&](auto entry, const auto* key, const Bytes& info2, const Bytes& input,
                          Bytes& output) {
      // Goes in as the room in output and comes back as the length used, to which output is then
      // cut. This happens after a failure as well.
      u32 length = output.size();
      const u32 code = entry(curve.params, key, suite.derivation, suite.cofactor, suite.mac,
                             info2.size(), info2.data(), suite.kdf, info.size(), info.data(),
                             input.size(), input.data(), &length, output.data(), curve.ctx);
      output.resize(length);
      return code;
    };
    const qe::EccEntries& ecc = curve.ctx->ecc;
    Bytes encrypted(300), decrypted(300);
    ASSERT_EQ(call(ecc.iesKdfXorEncrypt, open, info, message, encrypted), 0);
    // The output is a compressed point of 67 bytes, the message at its own length and the tag. The
    // first suite gives 67 + 10 + 32 = 109.
    EXPECT_EQ(encrypted.size(), 67 + message.size() + suite.tagLength);
    ASSERT_EQ(call(ecc.iesKdfXorDecrypt, secret, info, encrypted, decrypted), 0);
    EXPECT_EQ(decrypted, message);
    // Filled with a pattern and just as long as the message, so a call that fails for lack of room
    // can't be mistaken for one that refuses the tag. A refused input must leave neither plaintext
    // nor another length behind.
    const Bytes untouched(message.size(), 0xEE);
    // Byte 67 is the first one after the point, and the other position is the very last byte of
    // the output.
    for (const size_t changed : {size_t{67}, encrypted.size() - 1}) {
      decrypted = untouched;
      encrypted[changed] ^= 1;
      EXPECT_EQ(call(ecc.iesKdfXorDecrypt, secret, info, encrypted, decrypted), 0xF501);
      EXPECT_EQ(decrypted, untouched);
      // Flipping the same bit again restores the input. The checks after the loop need it intact,
      // so that only the other info or the other key can be the cause of their failure.
      encrypted[changed] ^= 1;
    }
    // The message stands in for info2 here. Different shared data ends in the same code as a
    // changed byte does.
    EXPECT_EQ(call(ecc.iesKdfXorDecrypt, secret, message, encrypted, decrypted), 0xF501);
    EXPECT_EQ(call(ecc.iesKdfXorDecrypt, curve.generate().secret, info, encrypted, decrypted),
              0xF501);
  }
}

TEST_P(BothCurves, MqvGivesBothSidesOneSecret) {
  TestCurve curve(GetParam());
  // From their places in derive, a and b are the lasting pairs of the two sides, and x and y their
  // ephemeral ones.
  const auto a = curve.generate(), b = curve.generate(), x = curve.generate(), y = curve.generate();
  // Computes what one side can: it uses both of its own secrets but only the public halves of the
  // peer's pairs.
  const auto derive = [&](auto own, auto ephemeral, auto peer, auto peerEphemeral) {
    Bytes secret(50);
    // EXPECT and not ASSERT, because ASSERT leaves by a plain return, which a lambda that returns
    // a value doesn't allow.
    EXPECT_EQ(curve.ctx->eccExt.mqvSharedGen(curve.params, own.secret, ephemeral.secret,
                                             ephemeral.open, peer.open, peerEphemeral.open, 0,
                                             nullptr, secret.size(), secret.data(), curve.ctx),
              0);
    return secret;
  };
  // The second call swaps the roles. The inequality below then replaces only the peer's ephemeral
  // key, which shows that this key really enters the result.
  EXPECT_EQ(derive(a, x, b, y), derive(b, y, a, x));
  EXPECT_NE(derive(a, x, b, y), derive(a, x, b, x));
}

// Plays both parts of an implicit certificate. The issuer combines the public key of the request
// with its own ephemeral one and computes a contribution from its two secrets. The owner turns the
// contribution into a private key, and the matching public key follows from public values alone.
TEST_P(BothCurves, CertificateGivesTheOwnersKey) {
  TestCurve curve(GetParam());
  const qe::EccExtEntries& ext = curve.ctx->eccExt;
  const auto issuer = curve.generate(), issuerEphemeral = curve.generate(),
             request = curve.generate();
  // These 64 bytes are longer than the 21-byte order of secp160r1 and shorter than the 66 bytes of
  // secp521r1, so the signature below meets both a cut digest and a whole one.
  const Bytes digest(64, 0xA5);
  qe::EccPublicKey *certified, *open;
  qe::EccPrivateKey *contribution, *secret;
  ASSERT_EQ(ext.qvPubKeyReconstGen(curve.params, request.open, issuerEphemeral.open, &certified,
                                   curve.ctx),
            0);
  // Handed over right after the check, as are the later keys, since a failing ASSERT further down
  // leaves the test at once.
  curve.own(certified);
  ASSERT_EQ(ext.qvPriKeyReconstGen(curve.params, issuer.secret, issuerEphemeral.secret,
                                   digest.size(), digest.data(), &contribution, curve.ctx),
            0);
  curve.own(contribution);
  // Needs request.secret, which the issuer never gets in these calls, so the contribution alone
  // doesn't yield the key.
  ASSERT_EQ(ext.qvPriKeyDerive(curve.params, request.secret, contribution, digest.size(),
                               digest.data(), &secret, curve.ctx),
            0);
  curve.own(secret);
  // No private key goes in. Anyone who holds the certificate, its digest and the issuer's public
  // key can do this step.
  ASSERT_EQ(ext.qvPubKeyConv(curve.params, certified, issuer.open, digest.size(), digest.data(),
                             &open, curve.ctx),
            0);
  curve.own(open);
  // The private and the public key were computed on separate paths, so a signature that verifies
  // is the proof that they form a pair.
  const auto signature = curve.sign(curve.ctx->ecc.dsaNoHashSign, secret, digest);
  EXPECT_EQ(curve.verify(curve.ctx->ecc.dsaNoHashVerify, open, digest, signature), 1);

  // The owner can check what the issuer sent, before there is a key.
  u32 valid = 0;
  // Only the issuer's public key is varied. A wrong one is not an error: the call still returns 0
  // and the answer lies in valid, which has to go from 1 back to 0.
  const auto validate = [&](qe::EccPublicKey* expected) {
    return ext.qvPriKeyValidate(curve.params, contribution, certified, request.open, expected,
                                digest.size(), digest.data(), &valid, curve.ctx);
  };
  EXPECT_EQ(validate(issuer.open), 0);
  EXPECT_EQ(valid, 1);
  EXPECT_EQ(validate(issuerEphemeral.open), 0);
  EXPECT_EQ(valid, 0);
}

}  // namespace
