#pragma once

#include <cstdint>

namespace kmx::core {

// How servers know the platform of a client.
inline constexpr std::int32_t currentPlatform = 1;

const char* platformName(std::int32_t platform);  // "Android"

}  // namespace kmx::core
