#pragma once

#include <ostream>

#include "runtime/log/log.h"

namespace kgx::utils {

// What all log lines of one operation begin with:
//
//   constexpr LogPrefix at{logName, "::accept: "};
//   YUL_LOG(5) << at << "rowId=" << rowId;
//   if (!found) return at.fail("no invitation found rowId=", rowId);
struct LogPrefix {
  bool fail(const auto&... parts) const {  // an error; answers false
    if (yul::log::passes(2)) ((yul::log::Line(2) << *this) << ... << parts);
    return false;
  }
  friend std::ostream& operator<<(std::ostream& out, const LogPrefix& prefix) {
    return out << prefix.className << prefix.operation;
  }

  const char* className;
  const char* operation;
};

}  // namespace kgx::utils
