#pragma once

#include <string>

#include "runtime/pin/pin.h"

namespace kgx::utils {

class DataBuffer;

// The public keys of a member, or the labels under which the key store holds them.
struct MemberKey {
  yul::pin::Pin pin;
  bool keysAreLabels = false;
  std::string encryptionKey = {};
  std::string signingKey = {};

  // From a member's key record; throws io_error for anything that doesn't hold both keys.
  static MemberKey deserialize(const yul::pin::Pin& pin, const std::string& bytes);
  void serialize(DataBuffer& out) const;
  std::string toBytes() const;

  friend bool operator==(const MemberKey&, const MemberKey&) = default;
};

}  // namespace kgx::utils
