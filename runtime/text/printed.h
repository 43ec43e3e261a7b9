#pragma once

#include <sstream>
#include <string>

namespace yul::string {

// The values one after another, as a log line would show them.
template <class... Values>
std::string printed(const Values&... values) {
  std::ostringstream text;
  (text << ... << values);
  return std::move(text).str();
}

}  // namespace yul::string
