#pragma once

#include <optional>
#include <string>

// Handsets know a country by the file name of its flag, servers by its code of two letters.
namespace kmx::core::country {

// Nothing for nothing, and an empty text for what has no counterpart.
std::optional<std::string> getCountryCode(const std::optional<std::string>& location);
std::optional<std::string> getLocation(const std::optional<std::string>& code);

}  // namespace kmx::core::country
