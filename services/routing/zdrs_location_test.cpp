/*
 * Checks which JSON fixes are accepted, which lose a member and which throw. Each case is spliced
 * into an otherwise valid fix that lies on the very edge of what is allowed: latitude 90,
 * longitude -180, accuracy 0.
 */
#include "services/routing/zdrs_location.h"

#include <gmock/gmock.h>

#include "runtime/json/reader.h"

namespace kmx::core {
namespace {

ZdrsLocation fixWith(const std::string& members) {
  // The case's members stand before the defaults, because the first of two equal keys is the one
  // that counts.
  return ZdrsLocation(yul::json::parser::Object(
      '{' + members + R"(,"timeOfFix":"-5","latitude":"90","longitude":"-180","accuracy":"0"})"));
}

TEST(ZdrsLocation, DropsWhatCantBeOfItsMotion) {
  ZdrsLocation expected(90, -180, 0, -5);
  EXPECT_EQ(fixWith(R"("velocity":"-1","heading":"360.5")"), expected);
  expected.fixMode = ZdrsLocation::FixMode::Gps;
  expected.altitude = -3.5;
  expected.heading = 360;
  EXPECT_EQ(fixWith(R"("fixMode":"Gps","altitude":"-3.5","heading":"360")"), expected);
}

TEST(ZdrsLocation, MustLieOnEarth) {
  for (const auto& [members, error] : {
           // Both coordinates are wrong here; latitude is checked first and so gets the blame.
           std::pair{R"("latitude":"90.000001","longitude":"181")", "latitude must be"},
           {R"("longitude":"180.1","fixMode":"gps")", "longitude must be"},
           {R"("accuracy":"-0.5")", "accuracy must be"},
           {R"("latitude":"nan")", "latitude"},
           {R"("latitude":1)", "wrong_type"},
           {R"("fixMode":"gps")", "wrong_type"},
       }) {
    EXPECT_THAT([members = members] { fixWith(members); },
                testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr(error)));
  }
}

}  // namespace
}  // namespace kmx::core
