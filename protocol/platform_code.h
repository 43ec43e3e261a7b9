#pragma once

#include <cstdint>

namespace kmx::core {

// How servers know the platform of a client.
inline constexpr std::int32_t currentPlatform = 1;

const char* platformName(std::int32_t platform);         // "Android"
const char* platformServiceName(std::int32_t platform);  // "android", in requests to web services

}  // namespace kmx::core
