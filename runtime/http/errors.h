#pragma once

#include <stdexcept>
#include <string>

namespace yul::http {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::http::exception") {}
  explicit exception(const std::string& text)
      : std::runtime_error("yul::http::exception: " + text) {}
};

// The client or a request can't be set up.
struct init_error : virtual exception {
  explicit init_error(const std::string& text)
      : std::runtime_error("yul::http::init_error: " + text) {}
};

}  // namespace yul::http
