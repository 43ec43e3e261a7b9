#pragma once

#include <stdexcept>
#include <string>

namespace yul {

struct unbuilt_error : std::logic_error {
  using std::logic_error::logic_error;
};

// The body of a function that isn't written yet: throws with the function's qualified name. What
// follows the name is members that only unwritten functions use.
[[noreturn]] inline void unbuilt(const char* name, const auto&...) {
  throw unbuilt_error(std::string("not built yet: ") + name);
}

}  // namespace yul
