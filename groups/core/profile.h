#pragma once

#include <string>

namespace kgx::core {

// What the groups engine knows of the local user.
struct Profile {
  std::string pin = "00000000";
  std::string displayName = {};
};

}  // namespace kgx::core
