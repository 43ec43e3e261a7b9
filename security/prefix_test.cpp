/*
 * Compares whole prefixes with literal hex, so that a change in the order, width or byte order of
 * a field fails here.
 */
#include "security/prefix.h"

#include <gtest/gtest.h>

#include "runtime/pin/pin.h"
#include "runtime/text/hex.h"

using namespace yul;
using namespace yul::crypto;

TEST(Prefix, KeepsItsLayout) {
  // Pins are read as hexadecimal: "a2" is written as 000000a2.
  const pin::Pin a("1"), b("a2");
  const std::string zeros16(16, '0');
  // The first two cases differ in the version byte alone. The others mix given and absent ids,
  // object ids and counters; `zeros16` is an absent object id.
  const std::pair<Prefix, std::string> cases[] = {
      {makeKeyExchangePrefix(a, b, 1), "0101010000000001000000a200" + zeros16 + "0000000003"},
      {makeKeyExchangePrefix(a, b, 0), "0100010000000001000000a200" + zeros16 + "0000000003"},
      {makeUserPrefix(a, b, 3, {}, 7, PrefixFlags::Both),
       "0101000300000001000000a200" + zeros16 + "0000000703"},
      {makeUserIdPrefix(b, "id", "12345678", {}, PrefixFlags::First),
       "01010001000000a20000000002696431323334353637380000000001"},
      {makeGroupPrefix(a, b, "id", "xy", 0x01020304, PrefixFlags::None),
       "0201010000000001000000a202696478790102030400"},
      {makeGroupMemberPrefix(b, "", 2, {}, {}, PrefixFlags::Second),
       "02010002000000a20000000000" + zeros16 + "0000000002"}};
  for (const auto& [prefix, expected] : cases) {
    std::string hex;
    string::hex::encode(hex, prefix);
    EXPECT_EQ(hex, expected);
  }
}
