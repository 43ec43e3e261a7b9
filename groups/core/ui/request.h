#pragma once

#include <string>

namespace kgx::protocol {

// Who asked, as an answer must know it. Empty for what nobody asked for.
struct Request {
  std::string cookie = {};
  std::string from = {};
};

}  // namespace kgx::protocol
