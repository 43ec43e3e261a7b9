#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace yul::string {

// input.substr(pos, n), with a text for a pos beyond the input.
inline std::string_view part(std::string_view input, std::size_t pos, std::size_t n,
                             const char* error) {
  if (pos > input.size()) throw std::out_of_range(error);
  return input.substr(pos, n);
}

}  // namespace yul::string
