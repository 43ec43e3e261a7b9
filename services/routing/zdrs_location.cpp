#include "services/routing/zdrs_location.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

ZdrsLocation::ZdrsLocation(double latitude, double longitude, double accuracy,
                           std::int32_t timeOfFix)
    : latitude(latitude), longitude(longitude), accuracy(accuracy), timeOfFix(timeOfFix) {
  yul::unbuilt("kmx::core::ZdrsLocation::ZdrsLocation");
}

ZdrsLocation::ZdrsLocation(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::core::ZdrsLocation::ZdrsLocation");
}

}  // namespace kmx::core
