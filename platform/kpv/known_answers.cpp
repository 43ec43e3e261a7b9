#include "platform/kpv/known_answers.h"

#include <string_view>

#include "platform/kpv.h"
#include "security/toolkit/context.h"

using namespace qe;
using namespace std::string_view_literals;

namespace {

constexpr uint32_t wrongAnswer = 0xF0FF;

const u8* bytes(std::string_view text) { return reinterpret_cast<const u8*>(text.data()); }

// The first bytes of an answer are enough to know it.
uint32_t compare(uint32_t code, const u8* answer, std::string_view expected) {
  return code ? code : equalSecrets(answer, bytes(expected), expected.size()) ? 0 : wrongAnswer;
}

uint32_t testHashes(Context* ctx) {
  u8 digest[64];
  uint32_t code = kpv_SHA1Msg(20, 0, 3, bytes("abc"), digest, ctx);
  if ((code = compare(code, digest, "\xA9\x99\x3E\x36"sv))) return code;
  code = kpv_SHA256Msg(32, 0, 3, bytes("abc"), digest, ctx);
  if ((code = compare(code, digest, "\xBA\x78\x16\xBF"sv))) return code;
  code = kpv_SHA512Msg(64, 0, 3, bytes("abc"), digest, ctx);
  if ((code = compare(code, digest, "\xDD\xAF\x35\xA1"sv))) return code;
  constexpr auto question = "what do ya want for nothing?"sv;
  code = kpv_HMACSHA256Msg(4, bytes("Jefe"), 0, question.size(), bytes(question), 32, digest, ctx);
  return compare(code, digest, "\x5B\xDC\xC1\x46"sv);
}

uint32_t testAes(Context* ctx) {
  u8 key[32], block[16];
  for (u8 i = 0; i < sizeof key; ++i) key[i] = i;
  for (u8 i = 0; i < sizeof block; ++i) block[i] = i * 0x11;
  SymParams* params = nullptr;
  SymKey* keyObject = nullptr;
  uint32_t code = kpv_AESParamsCreate(1, 128, nullptr, 0, &params, ctx);
  if (!code) code = kpv_AESKeySet(params, 256, key, &keyObject, ctx);
  if (!code) code = kpv_AESEncryptMsg(params, keyObject, 0, nullptr, 16, block, block, ctx);
  code = compare(code, block, "\x8E\xA2\xB7\xCA"sv);
  if (!code) code = kpv_AESDecryptMsg(params, keyObject, 0, nullptr, 16, block, block, ctx);
  code = compare(code, block, "\x00\x11\x22\x33"sv);
  if (keyObject) kpv_AESKeyDestroy(params, &keyObject, ctx);
  if (params) kpv_AESParamsDestroy(&params, ctx);
  return code;
}

}  // namespace

uint32_t kpvSelfTest(Context* ctx) {
  const uint32_t code = testHashes(ctx);
  return code ? code : testAes(ctx);
}
