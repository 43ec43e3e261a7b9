#pragma once

#include <string_view>

namespace kmx::core {

// What white-label editions of the application can't do, by name. What isn't in these sets, they
// can.
bool isRestrictedMessage(std::string_view name);
bool isRestrictedList(std::string_view type);
bool isRestrictedGlobal(std::string_view name);

}  // namespace kmx::core
