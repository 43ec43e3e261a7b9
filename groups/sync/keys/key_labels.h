#pragma once

#include <string>

#include "groups/common/constants.h"
#include "groups/forward.h"

// The names under which the key store holds the keys of protected groups.
namespace kgx::labels {

inline std::string signingKey(const Pin& member) { return keyLabelPrefix + ("s_" + member.text()); }
inline std::string encryptionKey(const Pin& member) {
  return keyLabelPrefix + ("e_" + member.text());
}
inline std::string symmetricKey(const std::string& uniqueName) {
  return keyLabelPrefix + ("symmetric_" + uniqueName);
}

}  // namespace kgx::labels
