/*
 * Turns a position report into a checked value, from plain numbers or from a JSON object. The JSON
 * constructor delegates to the numeric one, so impossible coordinates throw before an optional
 * member is read. Velocity and heading go through their setters, where a bad number costs that
 * number and not the whole fix.
 */
#include "services/routing/zdrs_location.h"

#include "runtime/json/reader.h"
#include "runtime/log/log.h"

namespace kmx::core {
namespace {

constexpr auto name = "kmx::core::ZdrsLocation";

// All tests are written so that "not a number" fails them.
bool isWithin(double value, double least, double most) { return value >= least && value <= most; }

// Numbers travel as JSON strings: "90" is read, a bare 1 throws wrong_type.
template <class T>
T numberIn(const yul::json::parser::Object& fix, const char* key) {
  return fix.get(key).asValue().asFromString<T>();
}

}  // namespace

ZdrsLocation::ZdrsLocation(double latitude, double longitude, double accuracy,
                           std::int32_t timeOfFix)
    : latitude(latitude), longitude(longitude), accuracy(accuracy), timeOfFix(timeOfFix) {
  if (!isWithin(latitude, -90, 90)) {
    throw invalid_location("latitude must be in range: [-90.0, 90.0]");
  }
  if (!isWithin(longitude, -180, 180)) {
    throw invalid_location("longitude must be in range: [-180.0, 180.0]");
  }
  if (!(accuracy >= 0)) throw invalid_location("accuracy must be greater than 0.0");
}

ZdrsLocation::ZdrsLocation(const yul::json::parser::Object& fix)
    : ZdrsLocation{numberIn<double>(fix, "latitude"), numberIn<double>(fix, "longitude"),
                   numberIn<double>(fix, "accuracy"), numberIn<std::int32_t>(fix, "timeOfFix")} {
  // Optional members may be absent, but a mode that is no known name, such as "gps" for Gps, still
  // throws.
  fixMode = fix.getOptional<FixMode::type>("fixMode");
  altitude = fix.getOptionalFromString<double>("altitude");
  setVelocity(fix.getOptionalFromString<double>("velocity"));
  setHeading(fix.getOptionalFromString<double>("heading"));
}

// An empty value clears the velocity, while a negative one leaves it as it was.
void ZdrsLocation::setVelocity(std::optional<double> value) {
  if (!value || *value >= 0) {
    velocity = value;
  } else {
    YUL_LOG(4) << name << ": Ignoring invalid velocity=" << *value;
  }
}

void ZdrsLocation::setHeading(std::optional<double> value) {
  // Both ends count, and 360 is kept as 360, not turned into 0.
  if (!value || isWithin(*value, 0, 360)) {
    heading = value;
  } else {
    YUL_LOG(4) << name << ": Ignoring invalid heading=" << *value;
  }
}

}  // namespace kmx::core
