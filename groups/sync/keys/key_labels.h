#pragma once

#include <string>

#include "groups/common/constants.h"
#include "groups/sync/keys/key_manager.h"

// The names under which the key store holds the keys of protected groups.
namespace kgx::core {

// Earlier versions kept one pair for all groups that one shares with a member.
inline std::string makeSharedKeyLabel(KeyManager::Use use, const Pin& member) {
  return keyLabelPrefix + ((use == KeyManager::Use::Signing ? "s_" : "e_") + member.text());
}
inline std::string makeKeyLabel(KeyManager::Use use, const Pin& member, std::uint32_t groupId) {
  return makeSharedKeyLabel(use, member) + '_' + std::to_string(groupId);
}
inline std::string makeSymmetricKeyLabel(const std::string& uniqueName) {
  return keyLabelPrefix + ("symmetric_" + uniqueName);
}

}  // namespace kgx::core
