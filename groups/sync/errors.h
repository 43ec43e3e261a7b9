#pragma once

#include <stdexcept>
#include <string>

namespace kgx::sync {

// A change couldn't be stored, or not be sent.
struct exception : virtual std::runtime_error {
  explicit exception(const std::string& text)
      : std::runtime_error("kgx::sync::exception: " + text) {}
};

}  // namespace kgx::sync
