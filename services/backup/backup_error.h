#pragma once

#include "ports/device/init_error.h"

namespace kmx::core {

// A backup file that isn't one, is of no use, or can't be written.
struct backup_error : virtual exception {
  explicit backup_error(const std::string& text, int code = 0)
      : std::runtime_error("kmx::core::backup_error: " + text), code(code) {}

  int code;  // the errno behind it, if any
};

}  // namespace kmx::core
