#pragma once

#include <optional>
#include <string>

// Countries have codes of two letters, in profiles too. Only messages between old clients name them
// as a "location", by the file name of the flag.
namespace kmx::core::country {

// Nothing for nothing, and an empty text for what has no counterpart.
std::optional<std::string> getCountryCode(const std::optional<std::string>& location);
std::optional<std::string> getLocation(const std::optional<std::string>& code);

}  // namespace kmx::core::country
