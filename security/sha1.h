#pragma once

#include <string>
#include <string_view>

#include "security/toolkit/hashes/sha.h"

namespace yul::crypto {

// SHA-1 of bytes that come in pieces.
class Sha1 {
 public:
  Sha1() { hash_.reset(); }

  void update(std::string_view data);
  void final(std::string& out);  // appends the 20 bytes; afterwards the object starts anew

 private:
  qe::Sha1 hash_;
};

}  // namespace yul::crypto
