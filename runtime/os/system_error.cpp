#include "runtime/os/system_error.h"

#include <system_error>

namespace yul::os {

std::string errorText(int code) { return std::generic_category().message(code); }

system_error::system_error(int code)
    : std::runtime_error("yul::os::system_error: " + errorText(code)), code_(code) {}

}  // namespace yul::os
