/*
 * The tests check the RSA operations of the toolkit in three ways: against fixed vectors, against
 * libcrypto with random input, and with wrong arguments, broken ciphertexts, foreign signatures or
 * failing allocations. Each puts a key into the shared fixture by generate(), or by start() and
 * set(), and then calls either the fixture's helpers, such as encrypt(), or the entries of rsa()
 * themselves where a certain code or an untouched buffer matters. A new key replaces the old one
 * in the fixture, so ciphertexts and signatures have to be used before the next generate() unless
 * they are meant to fail.
 */
#include <functional>

#include "security/toolkit/rsa/rsa_vectors.h"
#include "testing/rsa.h"

using namespace testing;

namespace {

TEST_F(Rsa, ReproducesPublishedExamples) {
  // Both sets of entries have to give the same bytes, since blinding must not show in a result.
  for (const auto registerProvider : {qe_RegisterKpRSA, qe_RegisterKpRSABlinding}) {
    registerProvider(ctx_);
    for (const auto& vector : rsa_vectors::vectors) {
      // The vectors carry n and d only; set() works out the rest, the public exponent included, so
      // encryption is tested on a recovered key.
      Numbers key;
      key[n] = bytesOf(vector.n);
      key[d] = bytesOf(vector.d);
      const Bytes message = bytesOf(vector.message), result = bytesOf(vector.result);
      start(numberOf(key[n]).bits());
      ASSERT_EQ(set(key), 0);
      // Where a scheme draws random bytes, its result can only be reproduced with the vector's
      // own, so they are queued right before the operation.
      rng_.state.next = bytesOf(vector.random);
      switch (vector.scheme) {
        case rsa_vectors::oaep:
          EXPECT_EQ(encryptOaep(message), result);
          EXPECT_EQ(decryptOaep(result), message);
          break;
        case rsa_vectors::encrypt:
          EXPECT_EQ(encrypt(message), result);
          EXPECT_EQ(decrypt(result), message);
          break;
        case rsa_vectors::pss:
          EXPECT_EQ(signPss(hashes[0], 20, hashes[0].digest(message)), result);
          break;
        case rsa_vectors::sign:
          EXPECT_EQ(sign(hashes[0], hashes[0].digest(message)), result);
      }
    }
  }
}

TEST_F(Rsa, VerifiesPublishedSignatures) {
  for (const auto& vector : rsa_vectors::signatures) {
    start(1024);
    Numbers key;
    // This is 0x1001 = 4097, not 65537.
    key[e] = {0x10, 0x01};
    key[n] = bytesOf(vector.n);
    ASSERT_EQ(set(key, false), 0);
    const Hash& hash = hashes[vector.hash];
    const Bytes digest = hash.digest(bytesOf(vector.message));
    Bytes signature = bytesOf(vector.signature);
    EXPECT_TRUE(vector.pss ? verifyPss(hash, 0, digest, signature)
                           : verify(hash, digest, signature));
    // One bit is enough to spoil it; verifyPss() still expects code 0, because a bad signature is
    // an answer and not an error.
    signature.back() ^= 1;
    EXPECT_FALSE(vector.pss ? verifyPss(hash, 0, digest, signature)
                            : verify(hash, digest, signature));
  }
}

TEST_F(Rsa, AgreesWithLibcrypto) {
  // 1025 bits leave one bit for the top byte and 1039 leave seven, giving 129 and 130 bytes. Odd
  // sizes run with blinding, even ones without.
  for (const u32 bits : {1024, 1025, 1039, 1536, 2048}) {
    (bits % 2 ? qe_RegisterKpRSABlinding : qe_RegisterKpRSA)(ctx_);
    generate(bits);
    const OpensslKey theirs(get());
    ASSERT_TRUE(theirs.isSound());
    const u32 k = (bits + 7) / 8;
    for (int round = 0; round < (bits < 1100 ? 200 : 20); ++round) {
      SCOPED_TRACE(std::to_string(bits) + ", round " + std::to_string(round));
      Bytes input = random(k);
      // A zero top byte keeps the input below the modulus at each size: with 1025 bits it is under
      // 2^1024, which n reaches at least.
      input[0] = 0;
      Bytes output(k);
      ASSERT_EQ(rsa().publicDecrypt(params_, public_, input.data(), output.data(), ctx_), 0);
      EXPECT_EQ(output, theirs.encrypt(RSA_NO_PADDING, input));
      // Input and output are the same buffer, so the operation has to cope with overlap.
      ASSERT_EQ(rsa().privateEncrypt(params_, private_, output.data(), output.data(), ctx_), 0);
      EXPECT_EQ(output, input);

      // OAEP with SHA-1 costs 2 * 20 + 2 bytes, so k - 42 is the longest message, and the
      // remainder runs from 0 up to that: 86 for 1024 bits. It fits PKCS #1 v1.5 too, which costs
      // only 11.
      const Bytes message = random(random_() % (k - 41));
      EXPECT_EQ(theirs.decrypt(RSA_PKCS1_PADDING, encrypt(message)), message);
      EXPECT_EQ(decrypt(theirs.encrypt(RSA_PKCS1_PADDING, message)), message);
      EXPECT_EQ(theirs.decrypt(RSA_PKCS1_OAEP_PADDING, encryptOaep(message)), message);
      EXPECT_EQ(decryptOaep(theirs.encrypt(RSA_PKCS1_OAEP_PADDING, message)), message);

      const Hash& hash = hashes[random_() % std::size(hashes)];
      const Bytes digest = hash.digest(message);
      constexpr int pkcs1 = RSA_PKCS1_PADDING, pss = RSA_PKCS1_PSS_PADDING;
      // This padding has no randomness, so the signatures must agree byte for byte; PSS is salted
      // and can only be checked crosswise.
      EXPECT_EQ(sign(hash, digest), theirs.sign(pkcs1, hash, 0, digest));
      EXPECT_TRUE(verify(hash, digest, theirs.sign(pkcs1, hash, 0, digest)));
      // The largest salt is k - digest - 3. At 1025 bits the encoding has 128 bytes, not 129, so
      // SHA-1 leaves 128 - 20 - 2 = 106, which is just that.
      const u32 salt = random_() % (k - digest.size() - 2);
      EXPECT_TRUE(theirs.verify(pss, hash, salt, digest, signPss(hash, salt, digest)));
      EXPECT_TRUE(verifyPss(hash, salt, digest, theirs.sign(pss, hash, salt, digest)));
    }
  }
}

// What may be wrong with a call.
enum Fault {
  nullParams,
  wrongParams,
  nullKey,
  wrongKey,
  noRng,
  nullLabel,
  nullInput,
  nullLength,
  longInput,
  shortInput,
  shortOutput
};

TEST_F(Rsa, ChecksArgumentsInOrder) {
  generate(1024);
  struct Arguments {
    const qe::RsaParams* params;
    const qe::RsaPrivateKey* privateKey;
    const qe::RsaPublicKey* publicKey;
    const u8 *label, *input;
    u32 length;
    u32* outputLength;
  };
  Bytes output(128);
  // key is a pointer to a member of Arguments, so one wrapper serves both kinds of key. The
  // returned closure copies operation and key, which end with this call, but refers to output,
  // which all operations share.
  const auto plain = [&](auto operation, auto key) {
    return [=, this, &output](const Arguments& a) {
      return operation(a.params, a.*key, a.length, a.input, a.outputLength, output.data(), ctx_);
    };
  };
  const auto labelled = [&](auto operation, auto key) {
    return [=, this, &output](const Arguments& a) {
      return operation(a.params, a.*key, 1, a.label, a.length, a.input, a.outputLength,
                       output.data(), ctx_);
    };
  };
  const auto pss = [&](const Arguments& a) {
    return rsa().pssSha1NoHashSign(a.params, a.privateKey, a.input, 20, a.outputLength,
                                   output.data(), ctx_);
  };
  // The order of the checks is fixed by these lists and differs: the two PadExponent operations
  // look at the key last, the others before the sizes. A missing generator is 0xE108 for
  // encryption but 0xE107 for PSS.
  const struct {
    u32 length;  // of a right input
    std::function<u32(const Arguments&)> call;
    std::vector<std::pair<Fault, u32>> faults;  // as they are reported when there are several
  } operations[] = {
      {20,
       plain(rsa().pkcs1v15Enc, &Arguments::publicKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE115},
        {nullLength, 0xE121},
        {nullInput, 0xE11C},
        {wrongParams, 0xE103},
        {wrongKey, 0xE116},
        {noRng, 0xE108},
        {longInput, 0xE11D},
        {shortOutput, 0xE123}}},
      {128,
       plain(rsa().pkcs1v15Dec, &Arguments::privateKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE111},
        {nullLength, 0xE121},
        {nullInput, 0xE11C},
        {wrongParams, 0xE103},
        {wrongKey, 0xE112},
        {shortInput, 0xE11D}}},
      {20,
       plain(rsa().pkcs1v15SigPadExponent, &Arguments::privateKey),
       {{nullInput, 0xE11C},
        {nullLength, 0xE121},
        {nullParams, 0xE101},
        {wrongParams, 0xE103},
        {longInput, 0xE11D},
        {shortOutput, 0xE123},
        {nullKey, 0xE111},
        {wrongKey, 0xE112}}},
      {128,
       plain(rsa().pkcs1v15VerPadExponent, &Arguments::publicKey),
       {{nullLength, 0xE121},
        {nullInput, 0xE11C},
        {nullParams, 0xE101},
        {wrongParams, 0xE103},
        {shortInput, 0xE11D},
        {nullKey, 0xE115},
        {wrongKey, 0xE116}}},
      {20,
       labelled(rsa().pkcs1v21Sha1Encrypt, &Arguments::publicKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE115},
        {nullLabel, 0xE124},
        {nullInput, 0xE11C},
        {nullLength, 0xE121},
        {wrongParams, 0xE103},
        {wrongKey, 0xE116},
        {noRng, 0xE108},
        {longInput, 0xE11D},
        {shortOutput, 0xE123}}},
      {128,
       labelled(rsa().pkcs1v21Sha1Decrypt, &Arguments::privateKey),
       {{nullParams, 0xE101},
        {nullKey, 0xE111},
        {nullLabel, 0xE124},
        {nullInput, 0xE11C},
        {nullLength, 0xE121},
        {wrongParams, 0xE103},
        {wrongKey, 0xE112},
        {shortInput, 0xE11D}}},
      {20,
       pss,
       {{nullParams, 0xE101},
        {nullKey, 0xE111},
        {nullInput, 0xE11C},
        {nullLength, 0xE121},
        {wrongParams, 0xE103},
        {wrongKey, 0xE112},
        {noRng, 0xE107},
        {shortOutput, 0xE123}}},
  };

  qe::RsaParams* withoutRng = nullptr;
  rsa().paramsCreate(1024, nullptr, nullptr, &withoutRng, ctx_);
  // Objects that paramsCreate and keySet never made; the operations have to recognise them as
  // foreign.
  const qe::RsaParams otherParams{{1}};
  const qe::RsaPrivateKey otherPrivate{{1}};
  const qe::RsaPublicKey otherPublic{{1}};
  const Bytes input(128, 1);
  for (const auto& operation : operations) {
    for (auto first = operation.faults.begin(); first != operation.faults.end(); ++first) {
      u32 outputLength = 128;
      Arguments a{params_,      private_,         public_,      input.data(),
                  input.data(), operation.length, &outputLength};
      // With the later faults as well, so that this one has to be found first.
      for (auto fault = operation.faults.end(); fault-- != first;) {
        // Later faults are put in first, so the earliest wins where several change the same field:
        // in pkcs1v15Enc params becomes withoutRng, then &otherParams, then null.
        switch (fault->first) {
          case nullParams:
            a.params = nullptr;
            break;
          case wrongParams:
            a.params = &otherParams;
            break;
          case nullKey:
            a.privateKey = nullptr;
            a.publicKey = nullptr;
            break;
          case wrongKey:
            a.privateKey = &otherPrivate;
            a.publicKey = &otherPublic;
            break;
          case noRng:
            a.params = withoutRng;
            break;
          case nullLabel:
            a.label = nullptr;
            break;
          case nullInput:
            a.input = nullptr;
            break;
          case nullLength:
            a.outputLength = nullptr;
            break;
          case longInput:
            a.length = 118;
            break;
          case shortInput:
            a.length = 127;
            break;
          case shortOutput:
            outputLength = 127;
        }
      }
      EXPECT_EQ(operation.call(a), first->second)
          << "operation " << &operation - operations << ", fault " << first->first;
    }
  }
  // None of the failed calls has written a byte.
  EXPECT_THAT(output, Each(0));
  rsa().paramsDestroy(&withoutRng, ctx_);
}

TEST_F(Rsa, GivesNothingAwayOfBrokenCiphertexts) {
  generate(1024);
  const Bytes message = random(40), label = random(5);
  const Bytes oaep = encryptOaep(message, label), pkcs1 = encrypt(message);
  // Expects a failure: the buffer must keep its 0xEE whatever the code. length goes back to the
  // caller, who may want to see what was reported.
  const auto open = [&](bool isOaep, Bytes input, const Bytes& usedLabel, u32 room, u32& length) {
    Bytes output(message.size(), 0xEE);
    length = room;
    const u32 code =
        isOaep ? rsa().pkcs1v21Sha1Decrypt(params_, private_, usedLabel.size(), usedLabel.data(),
                                           input.size(), input.data(), &length, output.data(), ctx_)
               : rsa().pkcs1v15Dec(params_, private_, input.size(), input.data(), &length,
                                   output.data(), ctx_);
    EXPECT_THAT(output, Each(0xEE));
    return code;
  };
  u32 length;
  // 37 is odd, so the 28 steps reach each of the eight bit positions of a byte, at places spread
  // over the whole block.
  for (u32 bit = 0; bit < 8 * 128; bit += 37) {
    Bytes changed = oaep;
    changed[bit / 8] ^= 1 << bit % 8;
    EXPECT_EQ(open(true, changed, label, 40, length), 0xF702);
    changed = pkcs1;
    changed[bit / 8] ^= 1 << bit % 8;
    EXPECT_EQ(open(false, changed, {}, 40, length), 0xF701);
  }
  EXPECT_EQ(open(true, oaep, random(5), 40, length), 0xF702);
  for (const bool isOaep : {false, true}) {
    EXPECT_EQ(open(isOaep, isOaep ? oaep : pkcs1, label, 39, length), 0xE123);
    EXPECT_EQ(length, 40);
    // Zero stays zero under the private key, so this opens to a block without any padding.
    EXPECT_EQ(open(isOaep, Bytes(128, 0), label, 40, length), isOaep ? 0xF702 : 0xF701);
  }
  generate(1024);  // another key
  EXPECT_EQ(open(true, oaep, label, 40, length), 0xF702);
  EXPECT_EQ(open(false, pkcs1, {}, 40, length), 0xF701);
}

TEST_F(Rsa, TellsBadPaddingByOneCode) {
  generate(1024);
  // Builds 0, type, padding, 0 and a message of sevens. With padding 8 the message has 128 - 11 =
  // 117 bytes; with 0 the end marker follows the type at once.
  const auto block = [](u8 type, u32 padding, u8 fill) {
    Bytes block(128, 7);
    block[0] = 0;
    block[1] = type;
    std::fill_n(block.begin() + 2, padding, fill);
    block[2 + padding] = 0;
    return block;
  };
  Bytes withoutEnd(128, 0xFF);
  withoutEnd[0] = 0;
  withoutEnd[1] = 1;
  // At least eight padding bytes are needed, nonzero ones for type 2 and 0xFF for type 1. Too few,
  // a wrong filler, the wrong type or no end all give 0xF701, so a caller can't tell them apart.
  const struct {
    Bytes block;
    u32 encryption, signature;  // the codes of both kinds of opening
  } cases[] = {
      {block(2, 8, 9), 0, 0xF701},         {block(2, 7, 9), 0xF701, 0xF701},
      {block(2, 0, 9), 0xF701, 0xF701},    {block(1, 8, 0xFF), 0xF701, 0},
      {block(1, 7, 0xFF), 0xF701, 0xF701}, {block(1, 8, 0xFE), 0xF701, 0xF701},
      {withoutEnd, 0xF701, 0xF701},
  };
  for (const auto& c : cases) {
    Bytes input(128), output(128);
    u32 length = 128;
    // The raw operations skip padding, which lets the test seal malformed blocks: the public key
    // makes a ciphertext, the private one a signature.
    rsa().publicDecrypt(params_, public_, c.block.data(), input.data(), ctx_);
    EXPECT_EQ(rsa().pkcs1v15Dec(params_, private_, 128, input.data(), &length, output.data(), ctx_),
              c.encryption);
    length = 128;
    rsa().privateEncrypt(params_, private_, c.block.data(), input.data(), ctx_);
    EXPECT_EQ(rsa().pkcs1v15VerPadExponent(params_, public_, 128, input.data(), &length,
                                           output.data(), ctx_),
              c.signature);
  }
}

TEST_F(Rsa, RefusesSignaturesOfOtherKinds) {
  generate(1025);
  const Hash &sha1 = hashes[0], &sha256 = hashes[2];
  const Bytes digest = random(32), signature = sign(sha256, digest),
              pss = signPss(sha256, 9, digest);
  EXPECT_FALSE(verifyPss(sha1, 9, digest, pss));
  EXPECT_FALSE(verifyPss(sha256, 8, digest, pss));
  // Neither true nor false, so that the 0 below shows that it was written.
  u32 valid = 9;
  const auto verifyWith = [&](u32 id, u32 digestLength, u32 length) {
    return rsa().pkcs1v15NoHashVerify(params_, public_, id, digestLength, digest.data(), length,
                                      signature.data(), &valid, ctx_);
  };
  EXPECT_EQ(verifyWith(sha1.id, 20, 129), 0xE30B);
  EXPECT_EQ(verifyWith(sha256.id, 20, 129), 0xE11D);
  EXPECT_EQ(verifyWith(7, 32, 129), 0xE30B);
  EXPECT_EQ(verifyWith(sha256.id, 32, 128), 0xE303);
  EXPECT_EQ(valid, 0);

  // The same signature modulo n, which would fit into its bytes.
  Bignum sum;
  // Signature plus n is below 2^1026 and so fits 1032 bits. It would verify if it were reduced
  // first, and each signature would have a second form.
  BN_add(sum.get(), numberOf(signature).get(), numberOf(get()[n]).get());
  Bytes above(129);
  ASSERT_EQ(BN_bn2binpad(sum.get(), above.data(), 129), 129);
  EXPECT_EQ(rsa().pkcs1v15NoHashVerify(params_, public_, sha256.id, 32, digest.data(), 129,
                                       above.data(), &valid, ctx_),
            0xE11E);
  EXPECT_EQ(rsa().privateEncrypt(params_, private_, above.data(), above.data(), ctx_), 0xE11E);

  // The encoding has a bit less than the modulus: this salt would begin before it.
  constexpr u32 salt = (1025 - 9) / 8 - 20;
  Bytes output(129);
  u32 length = 129;
  EXPECT_EQ(
      rsa().pssSha1NoHashSign(params_, private_, digest.data(), salt, &length, output.data(), ctx_),
      0xE11D);
  EXPECT_EQ(rsa().pssSha1NoHashVerify(params_, public_, digest.data(), salt, 129, pss.data(),
                                      &valid, ctx_),
            0xE11D);
}

TEST_F(Rsa, SharesSecrets) {
  generate(1024);
  u32 secretLength = 0, length = 0;
  Bytes secret(128), sealed(128), opened(128);
  EXPECT_EQ(
      rsa().kemRawSecretEncrypt(params_, public_, &secretLength, nullptr, &length, nullptr, ctx_),
      0);
  EXPECT_EQ(secretLength, 128);
  EXPECT_EQ(length, 128);
  rng_.state.next.assign(128, 0xFF);  // above the modulus
  ASSERT_EQ(rsa().kemRawSecretEncrypt(params_, public_, &secretLength, secret.data(), &length,
                                      sealed.data(), ctx_),
            0);
  // Both have 128 bytes, so comparing bytes from the front compares the numbers.
  EXPECT_LT(secret, get()[n]);
  ASSERT_EQ(rsa().kemRawSecretDecrypt(params_, private_, 128, sealed.data(), &length, opened.data(),
                                      ctx_),
            0);
  EXPECT_EQ(opened, secret);
  EXPECT_EQ(rsa().kemRawSecretDecrypt(params_, private_, 127, sealed.data(), &length, opened.data(),
                                      ctx_),
            0xE11D);
}

// Whichever allocation fails, the operation says so and leaves nothing behind.
TEST_F(Rsa, SurvivesWithoutMemory) {
  qe_RegisterKpRSABlinding(ctx_);
  generate(512);
  const Numbers key = get();
  const Bytes message = random(5), sealed = encryptOaep(message);
  const std::function<u32()> operations[] = {
      [&] {
        clear();
        const u32 code = rsa().paramsCreate(512, &rng_, nullptr, &params_, ctx_);
        // The first three of Numbers are e, n and d in this order; the primes are recovered.
        return code ? code : set({key[e], key[n], key[d]});
      },
      [&] {
        Bytes output(64);
        u32 length = 64;
        return rsa().pkcs1v21Sha1Decrypt(params_, private_, 0, nullptr, 64, sealed.data(), &length,
                                         output.data(), ctx_);
      },
      [&] {
        Bytes output(64);
        u32 length = 64;
        return rsa().pssSha1NoHashSign(params_, private_, key[n].data(), 10, &length, output.data(),
                                       ctx_);
      },
  };
  for (const auto& operation : operations) {
    // 0xF001 is the code of a failed allocation, and at grows until a run needs fewer and
    // succeeds. The first operation leaves the same key behind, which the others then use.
    u32 code = 0xF001;
    for (u32 at = 1; code == 0xF001; ++at) {
      ctx_.failAt(at);
      code = operation();
    }
    EXPECT_EQ(code, 0);
    ctx_.failAt(0);
  }
}

}  // namespace
