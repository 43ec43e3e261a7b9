#pragma once

#include <string>
#include <string_view>

#include "runtime/db/function.h"

namespace yul::db {

// Finds a text anywhere in X, in capitals or not: "folded(X) like @pattern escape '\'". Without the
// function, which every Database has, that knows only the capitals of ASCII.
std::string searchPattern(std::string_view text);
extern const Function folded;

}  // namespace yul::db
