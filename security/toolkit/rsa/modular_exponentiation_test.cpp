/*
 * Calls the exponentiation through the context's table, after registering it, with byte strings
 * whose results follow from simple arithmetic or which must be refused.
 */
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;

namespace {

TEST(ModularExponentiation, WorksOnBytes) {
  const WatchedContext ctx;
  qe_RegisterKpZModCalcExpo(ctx);
  const Bytes odd(16, 0xFF), even = [] {
    Bytes bytes(16, 0xFF);
    bytes.back() = 0xFE;
    return bytes;
  }();
  // The bytes of 2^bit: for 10, byte 14 becomes 1 << 2.
  const auto power = [](int bit) {
    Bytes bytes(16);
    bytes[15 - bit / 8] = 1 << bit % 8;
    return bytes;
  };
  // The nine-byte exponent is 2^32 + 7; as 128 divides 2^32, 2^7 remains. Cubing 2^100 gives
  // 2^300, and taking away 2 * 128 leaves 2^44.
  const struct {
    Bytes base, exponent, modulus;
    uint32_t code;
    Bytes result = {};
  } cases[] = {
      {{0, 0, 2}, {10}, odd, 0, power(10)},
      // 2^128 is 1 modulo 2^128 - 1.
      {{0, 2}, {0, 0, 0, 0, 1, 0, 0, 0, 7}, odd, 0, power(7)},
      {power(100), {3}, odd, 0, power(300 - 256)},
      {{0}, {5}, odd, 0, Bytes(16)},
      {{7}, {0, 0}, odd, 0, power(0)},
      {{0, 1}, {9}, odd, 0, power(0)},
      {{0}, {0}, odd, 0xE11E},
      {{2}, {2}, even, 0xE11E},
      {{2}, {2}, {1}, 0xE11E},
      {{2}, {2}, {0, 5}, 0xE11E},
      {{2}, {2}, Bytes(15, 0xFF), 0xE129},
      {{}, {2}, odd, 0xE11B},
      {{2}, {}, odd, 0xE11B},
      {{2}, {2}, {}, 0xE11B},
  };
  for (const auto& c : cases) {
    // The extra byte reveals writing past the end; after an error the whole output must be
    // untouched.
    Bytes result(c.modulus.size() + 1, 0xEE);
    EXPECT_EQ(ctx->zmod.calcExpo(c.base.size(), c.base.data(), c.exponent.size(), c.exponent.data(),
                                 c.modulus.size(), c.modulus.data(), result.data(), nullptr, ctx),
              c.code)
        << PrintToString(c.base) << PrintToString(c.exponent);
    EXPECT_EQ(result.back(), 0xEE);
    result.pop_back();
    if (c.code)
      EXPECT_THAT(result, Each(0xEE));
    else
      EXPECT_EQ(result, c.result);
  }
  uint8_t byte = 3;
  // The missing base is reported before the empty exponent, so inputs are checked in order.
  EXPECT_EQ(ctx->zmod.calcExpo(1, nullptr, 0, nullptr, 1, &byte, &byte, nullptr, ctx), 0xE119);
  EXPECT_EQ(ctx->zmod.calcExpo(1, &byte, 1, &byte, 1, &byte, nullptr, nullptr, ctx), 0xE120);
}

}  // namespace
