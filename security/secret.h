#pragma once

#include <cstring>
#include <string>

namespace yul::crypto {

// A string that is wiped at its end. Reserve its length first: one that grows leaves its bytes
// where they were.
class Secret : public std::string {
 public:
  using std::string::string;
  using std::string::operator=;
  Secret(const Secret&) = default;
  Secret& operator=(const Secret&) = default;
  ~Secret() {
    resize(capacity());
    std::memset(data(), 0, size());
    asm volatile("" : : "r"(data()) : "memory");  // someone might still read them
  }
};

}  // namespace yul::crypto
