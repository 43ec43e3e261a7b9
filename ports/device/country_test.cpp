#include "ports/device/country.h"

#include <gtest/gtest.h>

#include "testing/captured_log.h"

namespace kmx::core::country {
namespace {

TEST(Country, TranslatesCodesAndLocations) {
  const testing_support::CapturedLog log(3);
  const std::pair<const char*, const char*> locations[] = {
      {"Flag_of_Scotland.svg.20.png", "GB"},
      {"flag_of_france.SVG.20.png", "FR"},
      {"Flag_of_the_Falkland_Islands.svg.20.png", "FK"},
      {"", ""},
  };
  for (const auto& [location, code] : locations) EXPECT_EQ(getCountryCode(location), code);
  const std::pair<const char*, const char*> codes[] = {
      {"GB", "Flag_of_the_United_Kingdom.svg.20.png"},
      {"gp", "Flag_of_France.svg.20.png"},
      {"", ""},
  };
  for (const auto& [code, location] : codes) EXPECT_EQ(getLocation(code), location);
  EXPECT_EQ(getCountryCode(std::nullopt), std::nullopt);
  EXPECT_EQ(getLocation(std::nullopt), std::nullopt);
  EXPECT_EQ(log.text(), "");

  EXPECT_EQ(getCountryCode("Atlantis"), "");
  EXPECT_EQ(getLocation("XX"), "");
  EXPECT_EQ(log.lines().size(), 2u);
}

}  // namespace
}  // namespace kmx::core::country
