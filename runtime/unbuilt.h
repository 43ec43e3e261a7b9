#pragma once

#include <stdexcept>
#include <string>
#include <utility>

#include "runtime/log/log.h"

namespace yul {

struct unbuilt_error : std::logic_error {
  using std::logic_error::logic_error;
};

// The body of a function that isn't written yet: throws with the function's qualified name. What
// follows the name is members that only unwritten functions use.
[[noreturn]] inline void unbuilt(const char* name, const auto&...) {
  throw unbuilt_error(std::string("not built yet: ") + name);
}

// Makes a call for which functions may be missing; then it is left out, with a line in the log.
template <typename Call>
void whenBuilt(Call&& call) {
  try {
    std::forward<Call>(call)();
  } catch (const unbuilt_error& error) {
    YUL_LOG(3) << "[STARTUP] Left out: " << error.what();
  }
}

}  // namespace yul
