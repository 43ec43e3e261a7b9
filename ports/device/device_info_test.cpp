/*
 * Checks how DeviceInfo turns raw platform texts into version texts, version numbers and printable
 * fields. A version number holds four parts of 16 bits each, the first one highest.
 */
#include "ports/device/device_info.h"

#include <gmock/gmock.h>

#include <sstream>

using kmx::marlow::DeviceInfo;

TEST(DeviceInfoTest, BringsTextsIntoShape) {
  // 2.10.0.43.7 loses its fifth part, and 10 and 43 become 000a and 002b in the number. One unfit
  // part, such as 43-beta, or 70000, which exceeds 16 bits, makes the whole version zero.
  const struct {
    const char *os, *text;
    std::uint64_t version;
  } cases[] = {
      {"4.4.2", "4.4.2.0", 0x0004000400020000},
      {"01.002.3", "1.2.3.0", 0x0001000200030000},
      {"2.10.0.43.7", "2.10.0.43", 0x2000a0000002b},
      {"2.10.0.43-beta", "0.0.0.0", 0},
      {"7.1.1_r12", "0.0.0.0", 0},
      {"70000", "0.0.0.0", 0},
      {" 4. 4 ", "4.4.0.0", 0x0004000400000000},
      {"4.", "0.0.0.0", 0},
      {"4.4 (beta)", "0.0.0.0", 0},
      {"", "0.0.0.0", 0},
  };
  for (const auto& [os, text, version] : cases) {
    const DeviceInfo info({.os = os, .app = os});
    EXPECT_EQ(info.os, text) << os;
    EXPECT_EQ(info.osVersion, version) << os;
    EXPECT_EQ(info.app, text) << os;
  }
  std::ostringstream printed;
  // A slash or space within a value comes out as an underscore, so spaces only separate fields.
  printed << DeviceInfo({.manufacturer = "ACME/x",
                         .model = "Phone 5",
                         .uiccCountryCode = "DE",
                         .databaseKey = "secret"});
  EXPECT_EQ(printed.str(),
            "kmx::marlow::DeviceInfo[manufacturer=ACME_x model=Phone_5 os=0.0.0.0 app=0.0.0.0 "
            "uiccCarrier= uiccCountryCode=DE oobeCountryCode=]");
}
