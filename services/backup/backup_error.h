#pragma once

#include "ports/device/init_error.h"

namespace kmx::core {

// A backup file that isn't one, or is of no use.
struct backup_error : virtual exception {
  explicit backup_error(const std::string& text)
      : std::runtime_error("kmx::core::backup_error: " + text) {}
};

}  // namespace kmx::core
