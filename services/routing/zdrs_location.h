#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ports/device/init_error.h"
#include "protocol/enumeration.h"

namespace yul::json::parser {
class Object;
}

namespace kmx::core {

struct invalid_location : virtual exception {
  explicit invalid_location(const std::string& text)
      : std::runtime_error("kmx::core::invalid_location: " + text) {}
};

// Where the handset was.
struct ZdrsLocation {
  struct FixMode {
    YUL_IM_VALUES(std::int32_t, Unknown, Gps, Cell, Wlan, Best);
  };

  // Both throw invalid_location for a place that isn't on earth.
  ZdrsLocation(double latitude, double longitude, double accuracy, std::int32_t timeOfFix);
  explicit ZdrsLocation(const yul::json::parser::Object& fix);
  bool operator==(const ZdrsLocation&) const = default;

  // These log a value that can't be, and keep the old one.
  void setVelocity(std::optional<double> value);
  void setHeading(std::optional<double> value);

  double latitude;
  double longitude;
  double accuracy;         // metres
  std::int32_t timeOfFix;  // seconds since the epoch
  std::optional<FixMode::type> fixMode = {};
  std::optional<double> altitude = {};
  std::optional<double> velocity = {};
  std::optional<double> heading = {};
};

}  // namespace kmx::core
