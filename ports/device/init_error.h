#pragma once

#include <stdexcept>
#include <string>

namespace kmx::core {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::core::exception") {}
};

// A component can't be built, and so the core can't start.
struct init_error : virtual exception {
  explicit init_error(const std::string& text)
      : std::runtime_error("kmx::core::init_error: " + text) {}
};

}  // namespace kmx::core
