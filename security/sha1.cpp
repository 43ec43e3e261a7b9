/*
 * Passes pieces on to the toolkit's hash.
 */
#include "security/sha1.h"

namespace yul::crypto {

void Sha1::update(std::string_view data) {
  hash_.update(data.size(), reinterpret_cast<const uint8_t*>(data.data()));
}

void Sha1::final(std::string& out) {
  uint8_t digest[qe::Sha1::digestLength];
  hash_.finish(digest);
  // Resetting has to follow finish, which still needs the state of the pieces.
  hash_.reset();
  out.append(reinterpret_cast<const char*>(digest), sizeof digest);
}

}  // namespace yul::crypto
