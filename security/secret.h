#pragma once

#include <cstring>
#include <string>

namespace yul::crypto {

// For what mustn't stay in memory: the compiler can't leave it out.
inline void wipe(void* bytes, std::size_t size) {
  std::memset(bytes, 0, size);
  asm volatile("" : : "r"(bytes) : "memory");  // someone might still read them
}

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
    wipe(data(), size());
  }
};

}  // namespace yul::crypto
