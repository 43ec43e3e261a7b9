#pragma once

#include <cstdint>
#include <string_view>

// Stored events name their time zone by a number, which several zones can share.
namespace kgx::calendar {

constexpr std::uint16_t kNoTimeZoneId = 65535;

const char* getTimeZoneName(std::uint32_t id);       // the first with that id, or null
std::uint16_t getTimeZoneId(std::string_view name);  // or kNoTimeZoneId

}  // namespace kgx::calendar
