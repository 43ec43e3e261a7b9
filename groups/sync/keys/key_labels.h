#pragma once

#include <string>

#include "groups/common/constants.h"
#include "groups/sync/keys/key_manager.h"

// The names under which the key store holds the keys of protected groups.
namespace kgx::core {

inline std::string makeKeyLabel(KeyManager::Use use, const Pin& member) {
  return keyLabelPrefix + ((use == KeyManager::Use::Signing ? "s_" : "e_") + member.text());
}
inline std::string makeSymmetricKeyLabel(const std::string& uniqueName) {
  return keyLabelPrefix + ("symmetric_" + uniqueName);
}

}  // namespace kgx::core
