/*
 * Exercises the context, the registration of tables, the choice of providers and the mixing of
 * seeds, largely by the exact codes that come back. Several tests call first with nothing
 * registered, to see the code for a missing provider, then register a real or fake one and call
 * again. Where successive calls mend one argument after another, they pin down which check comes
 * first. The fake entries record what they receive in static variables, since lambdas that become
 * plain function pointers can't capture.
 */
#include <gtest/gtest.h>

#include "security/toolkit/api.h"
#include "security/toolkit/random/seeding.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

TEST(Context, NeedsItsHooks) {
  qe::Context* ctx = nullptr;
  ASSERT_EQ(qe_GlobalCtxCreateDefault(&ctx), 0);
  const auto create = [&](auto time, qe::Context** out) {
    return qe_GlobalCtxCreate(ctx->alloc, ctx->release, ctx->copy, ctx->compare, ctx->fill, time,
                              nullptr, out);
  };
  // Starts out non-null so that the failed creation below is seen to clear it.
  qe::Context* other = ctx;
  // With both a hook and the handle absent, the hook is reported.
  EXPECT_EQ(create(nullptr, nullptr), 0xE119);
  EXPECT_EQ(create(ctx->time, nullptr), 0xEF02);
  EXPECT_EQ(qe_GlobalCtxCreate([](u32, void*) -> void* { return nullptr; }, ctx->release, ctx->copy,
                               ctx->compare, ctx->fill, ctx->time, nullptr, &other),
            0xF001);
  EXPECT_EQ(other, nullptr);
  EXPECT_EQ(qe_GlobalCtxDestroy(nullptr), 0xEF02);
  EXPECT_EQ(qe_GlobalCtxDestroy(&other), 0xEF01);
  // Static because `finaliser` is a plain function pointer, so its lambda can't capture a local.
  static int finals = 0;
  ctx->finaliser = [](qe::Context*) { ++finals; };
  EXPECT_EQ(qe_GlobalCtxDestroy(&ctx), 0);
  EXPECT_EQ(finals, 1);
  EXPECT_EQ(ctx, nullptr);
}

TEST(Context, TakesDescriptors) {
  WatchedContext ctx;
  const qe::HashEntries& sha1 = qe::software::sha1;
  const u32 size = sizeof sha1;
  // Each call mends one argument, so the codes show the order of the checks: context, entries, id
  // and then size.
  EXPECT_EQ(qe_SHA1TableSet(0, size + 1, nullptr, nullptr), 0xEF01);
  EXPECT_EQ(qe_SHA1TableSet(0, size + 1, nullptr, ctx), 0xE11C);
  EXPECT_EQ(qe_SHA1TableSet(2, size + 1, &sha1, ctx), 0xE130);
  EXPECT_EQ(qe_SHA1TableSet(0x1000, size + 1, &sha1, ctx), 0xE12F);
  qe::HashCtx* hash = nullptr;
  // The refused calls registered nothing, so the provider is still missing; a null context is
  // reported ahead of that.
  EXPECT_EQ(qe_SHA1Begin(20, 0, &hash, ctx), 0x3043);
  EXPECT_EQ(qe_SHA1Begin(20, 0, &hash, nullptr), 0xEF01);

  // What a descriptor doesn't cover is missing, even when it was there before.
  ASSERT_EQ(qe_SHA1TableSet(0x1000, size, &sha1, ctx), 0);
  // Begun while the whole descriptor is in place, so that the calls after the shortened one have
  // an object to work on.
  ASSERT_EQ(qe_SHA1Begin(20, 0, &hash, ctx), 0);
  // A descriptor may be shorter than the record, here three pointers long, but not longer.
  ASSERT_EQ(qe_SHA1TableSet(0x1000, 3 * sizeof(void*), &sha1, ctx), 0);
  EXPECT_EQ(qe_SHA1DigestGet(hash, nullptr, ctx), 0x3043);
  EXPECT_EQ(qe_SHA1End(&hash, nullptr, ctx), 0xE120);

  // Every registration needs a context, and curves add up.
  for (const auto registration :
       {qe_RegisterKpAES, qe_RegisterKpANSIRng, qe_RegisterKpECC, qe_RegisterKpECCSecp160r1,
        qe_RegisterKpKdfDerive, qe_RegisterKpRSA, qe_RegisterKpHMACSHA256, qe_KpvModuleInit,
        qe_KpvModuleDeinit, qe_RegisterKpvAES, qe_RegisterKpvECCSecp521r1}) {
    EXPECT_EQ(registration(nullptr), 0xEF01);
  }
  qe::CurveEntries curves;
  u32 id = 1;
  // A size that is too large is reported before the null outputs.
  EXPECT_EQ(qe_CurveTableGet(sizeof curves + 1, nullptr, nullptr, nullptr), 0xE12F);
  EXPECT_EQ(qe_CurveTableGet(sizeof curves, nullptr, nullptr, nullptr), 0xE120);
  EXPECT_EQ(qe_CurveTableGet(sizeof curves, &curves, &id, ctx), 0);
  // `id` started at 1, so 0 shows that it was written although no provider has registered.
  EXPECT_EQ(id, 0);
  qe_RegisterKpECCSecp160r1(ctx);
  qe_RegisterKpvECCSecp521r1(ctx);
  EXPECT_EQ(qe_CurveTableGet(sizeof curves, &curves, &id, ctx), 0);
  EXPECT_EQ(id, 0xB001);
  EXPECT_NE(curves.create[qe::secp160r1 - 1], nullptr);
  EXPECT_NE(curves.create[qe::secp521r1 - 1], nullptr);
}

TEST(Curves, AreKnownByTheirIds) {
  WatchedContext ctx;
  qe::EccParams* params = nullptr;
  // Ids in the range give 0x3015 plus the id, so 13 gives 0x3022, while 0 and 21 lie just outside
  // it and share one code. 19 and 20 are the two ids that don't use the slot `id - 1`.
  const std::pair<u32, u32> codes[] = {{0, 0x302F},  {1, 0x3016},  {13, 0x3022},
                                       {19, 0x3028}, {20, 0x3029}, {21, 0x302F}};
  for (const auto& [id, code] : codes) {
    EXPECT_EQ(qe_ECCParamsCreate(id, nullptr, nullptr, &params, ctx), code) << id;
  }

  // A provider of one object, whose curve is told by `oid` and has an order of 4 bytes.
  static Bytes oid, seenS, seenR;
  qe::EccEntries entries{};
  entries.paramsGet = [](const qe::EccParams*, u32*, u32*, uint8_t*, u32*, uint8_t*, u32*, uint8_t*,
                         u32*, uint8_t*, u32*, uint8_t*, u32* nLength, uint8_t*, u32*, uint8_t*,
                         u32* oidLength, uint8_t* output, qe::Context*) {
    // Serves both questions that the dispatching code asks: the length of the order when verifying
    // and the identifier when looking up a curve. Outputs that a caller doesn't want come as null,
    // so each is tested.
    if (nLength) *nLength = 4;
    if (output) std::copy(oid.begin(), oid.end(), output);
    if (output) *oidLength = oid.size();
    return u32{0};
  };
  entries.dsaNoHashVerify = [](const qe::EccParams*, const qe::EccPublicKey*, u32, const uint8_t*,
                               u32 sLength, const uint8_t* s, u32 rLength, const uint8_t* r, u32*,
                               qe::Context*) {
    seenS.assign(s, s + sLength);
    seenR.assign(r, r + rLength);
    // An arbitrary code that must come back unchanged from the verification.
    return u32{7};
  };
  // No ECC provider is registered yet, hence the bare code without an id added.
  EXPECT_EQ(qe_ECCParamsCurveIdGet(params, nullptr, ctx), 0x3015);
  ASSERT_EQ(qe_ECCTableSet(entries, ctx), 0);
  // The last identifier is cut short by one byte and must match no entry; its 0 stands for a curve
  // that isn't found.
  const std::pair<const char*, u32> oids[] = {
      {"06052B81040001", 1},          {"06052B81040008", 12}, {"06082A8648CE3D030107", 15},
      {"06092A811CD76301010201", 19}, {"06052B81040002", 20}, {"06052B810400", 0}};
  for (const auto& [hex, expected] : oids) {
    oid = bytesOf(hex);
    u32 id = 0;
    EXPECT_EQ(qe_ECCParamsCurveIdGet(params, &id, ctx), expected ? 0 : 0x3007);
    EXPECT_EQ(id, expected);
  }

  // Each round passes the first `length` bytes as s and the first two as r. With an order of 4
  // bytes, an s of 0, 4 or 5 bytes comes through as it is, and one of 3 bytes gets a zero in
  // front. r gets two zeros each time.
  const Bytes value{1, 2, 3, 4, 5};
  const std::pair<u32, Bytes> values[] = {
      {0, {}}, {1, {0, 0, 0, 1}}, {3, {0, 1, 2, 3}}, {4, {1, 2, 3, 4}}, {5, value}};
  for (const auto& [length, seen] : values) {
    EXPECT_EQ(qe_ECDSANoHashVerify(params, nullptr, 0, nullptr, length, value.data(), 2,
                                   value.data(), nullptr, ctx),
              7);
    EXPECT_EQ(seenS, seen);
    EXPECT_EQ(seenR, (Bytes{0, 0, 1, 2}));
  }
}

TEST(Macs, AreChosenByTheirType) {
  WatchedContext ctx;
  const Bytes key(32, 5);
  qe::MacKey* object = nullptr;
  // Nothing is registered yet, so known selectors give 0x3051 plus their position: 6 is position 4
  // and gives 0x3055. Selectors 2, 9 and 0x205 are unknown. 0x209 wants 24 bytes, so 16 are
  // refused before the provider is missed, while the length for 0x104 isn't checked at this stage.
  const struct {
    u32 selector, keyLength, code;
  } cases[] = {{2, 16, 0x300A},     {3, 16, 0x3052},     {6, 16, 0x3055},
               {9, 16, 0x300A},     {0x104, 1, 0x3058},  {0x204, 16, 0x3059},
               {0x209, 16, 0xE110}, {0x20A, 32, 0x3059}, {0x205, 16, 0x300A}};
  for (const auto& [selector, keyLength, code] : cases) {
    EXPECT_EQ(qe_MACKeySet(selector, keyLength, key.data(), &object, ctx), code) << selector;
  }
  EXPECT_EQ(qe_MACKeySet(2, 0, nullptr, nullptr, nullptr), 0xEF01);

  qe_RegisterKpHMACSHA256(ctx);
  qe_RegisterKpHMACSHA512(ctx);
  // Selectors of the two families registered above, with their tag lengths in bytes.
  for (const auto& [selector, tagLength] : {std::pair<u32, u32>{6, 32}, {8, 64}}) {
    qe::MacCtxV2* mac = nullptr;
    // Both buffers hold 64 zeros, so for the 32-byte tag the comparison also shows that nothing
    // was written past its end.
    Bytes tag(64), expected(64);
    u32 length = 64;
    ASSERT_EQ(qe_MACKeySet(selector, 32, key.data(), &object, ctx), 0);
    ASSERT_EQ(qe_MACBegin(object, &mac, ctx), 0);
    EXPECT_EQ(qe_MACUpdate(mac, 3, key.data(), ctx), 0);
    EXPECT_EQ(qe_MACEnd(&mac, &length, tag.data(), ctx), 0);
    EXPECT_EQ(length, tagLength);
    if (selector == 6) {
      qe_HMACSHA256Msg(32, key.data(), 0, 3, key.data(), 32, expected.data(), ctx);
    } else {
      qe_HMACSHA512Msg(32, key.data(), 0, 3, key.data(), 64, expected.data(), ctx);
    }
    EXPECT_EQ(tag, expected);
    EXPECT_EQ(qe_MACKeyDestroy(&object, ctx), 0);
  }
  // 0x4B06 is a type of MAC context, one below the first key type.
  qe::MacKey unknown{{0x4B06}};
  EXPECT_EQ(qe_MACBegin(nullptr, nullptr, ctx), 0xE10C);
  EXPECT_EQ(qe_MACBegin(&unknown, nullptr, ctx), 0xE10E);
  EXPECT_EQ(qe_MACUpdate(nullptr, 0, nullptr, ctx), 0xE104);
  // The destruction at the end of the loop left the handle null.
  EXPECT_EQ(qe_MACKeyDestroy(&object, ctx), 0xE10C);
}

TEST(Ciphers, AreChosenByTheirType) {
  WatchedContext ctx;
  qe_RegisterKpAES(ctx);
  qe::SymParams* params = nullptr;
  // `aesMode` counts only where `code` is 0. Those rows check the translation of 5 to 4, 6 to 3
  // and 8 to 6, and that the high bit of 0x8007 survives. The others cover algorithms outside 1 to
  // 10, refused modes and absent providers; algorithm 5 has no limit on the mode, so 9 gets as far
  // as the absent provider.
  const struct {
    u32 algorithm, mode, code, aesMode;
  } cases[] = {{0, 0, 0x3008, 0},  {11, 0, 0x3008, 0},     {1, 5, 0xE801, 0},  {1, 4, 0x3033, 0},
               {5, 9, 0x3035, 0},  {6, 1, 0x3034, 0},      {10, 3, 0xE801, 0}, {10, 4, 0xE801, 0},
               {10, 9, 0xE801, 0}, {4, 2, 0, 2},           {9, 5, 0, 4},       {10, 6, 0, 3},
               {10, 8, 0, 6},      {10, 0x8007, 0, 0x8007}};
  for (const auto& [algorithm, mode, code, aesMode] : cases) {
    EXPECT_EQ(qe_SymParamsCreate(algorithm, mode, nullptr, 0, &params, ctx), code) << mode;
    if (code) continue;
    u32 got = 0;
    // Reads the mode back through the AES function, which shows the number after translation.
    qe_AESParamsGet(params, &got, nullptr, ctx);
    EXPECT_EQ(got, aesMode);
    EXPECT_EQ(qe_SymParamsDestroy(&params, ctx), 0);
  }

  // Kind 0x300 is known but has no provider, while 0x900 is no known kind.
  qe::SymParams otherKind{{0x3300}}, noKind{{0x3900}};
  qe::SymCtx noCtx{{0x3904}};
  qe::SymCtx* object = nullptr;
  qe::SymParams* noParams = &noKind;
  EXPECT_EQ(qe_SymBegin(nullptr, nullptr, 0, nullptr, &object, nullptr), 0xE101);
  // A wrong kind is reported even without a context, whereas a known one needs a context before it
  // is called missing.
  EXPECT_EQ(qe_SymBegin(&noKind, nullptr, 0, nullptr, &object, nullptr), 0xE103);
  EXPECT_EQ(qe_SymBegin(&otherKind, nullptr, 0, nullptr, &object, nullptr), 0xEF01);
  EXPECT_EQ(qe_SymBegin(&otherKind, nullptr, 0, nullptr, &object, ctx), 0x3034);
  EXPECT_EQ(qe_SymEncrypt(&noCtx, 0, nullptr, nullptr, ctx), 0xE106);
  EXPECT_EQ(qe_SymEnd(&object, ctx), 0xE104);
  EXPECT_EQ(qe_SymParamsDestroy(&noParams, ctx), 0xE103);

  qe::ModeKey* mode = nullptr;
  qe::SymKey key{{qe::typeAesKey}};
  // The low digit 3 is none of the kinds that a mode key can have.
  qe::ModeKey strange{{0x6003}}, *strangeHandle = &strange;
  // The arguments are mended in the order of the checks: handle, parameters, key, mode and
  // context. Mode 4 is in range, so only its provider is missing at the end.
  EXPECT_EQ(qe_ModeKeyCreate(nullptr, nullptr, 5, nullptr, nullptr), 0xE10D);
  EXPECT_EQ(qe_ModeKeyCreate(nullptr, nullptr, 5, &mode, nullptr), 0xE101);
  EXPECT_EQ(qe_ModeKeyCreate(&noKind, nullptr, 5, &mode, nullptr), 0xE10C);
  EXPECT_EQ(qe_ModeKeyCreate(&noKind, &key, 5, &mode, nullptr), 0xE801);
  EXPECT_EQ(qe_ModeKeyCreate(&noKind, &key, 4, &mode, nullptr), 0xEF01);
  EXPECT_EQ(qe_ModeKeyCreate(&noKind, &key, 4, &mode, ctx), 0x3037);
  EXPECT_EQ(qe_ModeKeyDestroy(&mode, ctx), 0xE10C);
  EXPECT_EQ(qe_ModeKeyDestroy(&strangeHandle, ctx), 0xE801);
}

TEST(Seeding, FoldsWhatItGathers) {
  // A run of three zeros is expected as its length, 3, while a single zero leaves nothing behind.
  // Other bytes pass through.
  const std::pair<const char*, const char*> runs[] = {
      {"0100000002", "010302"}, {"010002", "0102"}, {"000000", "03"}, {"00", ""}, {"", ""}};
  for (const auto& [input, expected] : runs) {
    Bytes buffer(8), wanted = bytesOf(expected);
    qe::SeedMixer mixer(buffer.data(), buffer.size());
    const Bytes bytes = bytesOf(input);
    mixer.mixRuns(bytes.data(), bytes.size());
    EXPECT_EQ(mixer.mixed(), wanted.size());
    // Filled up with zeros to the buffer's size, so the bytes past `mixed()` must still be
    // untouched.
    wanted.resize(8);
    EXPECT_EQ(buffer, wanted) << input;
  }
  Bytes folded(2);
  qe::SeedMixer mixer(folded.data(), 2);
  // Three bytes go into a buffer of two: the third falls on the first again, and 1 and 4 combine
  // to 5.
  mixer.mix("\1\2\4", 3);
  EXPECT_EQ(folded, (Bytes{5, 2}));

  WatchedContext ctx;
  u32 length = 0;
  // A null output is reported first, then a null length, then a length of 0, each although the
  // context is null too.
  EXPECT_EQ(qe_SeedFromSystem(nullptr, nullptr, nullptr), 0xE11F);
  EXPECT_EQ(qe_SeedFromSystem(nullptr, folded.data(), nullptr), 0xE121);
  EXPECT_EQ(qe_SeedFromSystem(&length, folded.data(), nullptr), 0xE122);
  length = 32;
  std::vector<Bytes> seeds;
  // A path that doesn't exist forces the fallback, which must still deliver 32 bytes. Each source
  // runs twice, so that a repeated seed would show.
  for (const char* device : {"/dev/urandom", "/dev/urandom", "/nowhere", "/nowhere"}) {
    seeds.emplace_back(32);
    EXPECT_EQ(qe::seedFrom(device, &length, seeds.back().data(), ctx), 0);
    EXPECT_EQ(length, 32);
  }
  std::sort(seeds.begin(), seeds.end());
  // Sorting makes equal seeds neighbours, so `unique` returns the end only if no two are the same.
  EXPECT_EQ(std::unique(seeds.begin(), seeds.end()), seeds.end());
  // Without the device, 16 MiB are more than can be gathered, so the call must fail and leave
  // `length` as it was.
  Bytes ample(1 << 24);
  length = ample.size();
  EXPECT_EQ(qe::seedFrom("/nowhere", &length, ample.data(), ctx), 0xFA02);
  EXPECT_EQ(length, ample.size());
}

}  // namespace
