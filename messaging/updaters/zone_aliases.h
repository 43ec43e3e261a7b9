#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kmx::core {

// Old clients know few time zones. This is the one that stands for a zone there, in whatever case
// it is written; none for a zone that goes as it is.
std::optional<std::string> legacyZoneName(std::string_view zone);

}  // namespace kmx::core
