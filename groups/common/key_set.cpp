/*
 * Keeps keys unique by searching the whole list before each insertion.
 */
#include "groups/common/key_set.h"

#include <algorithm>

namespace kgx::utils {

void KeySet::add(std::string key) {
  if (!key.empty() && std::ranges::find(keys_, key) == keys_.end()) {
    keys_.push_back(std::move(key));
  }
}

std::string KeySet::joinKeys() const {
  std::string text;
  // No key is empty, so empty text means the first key.
  for (const auto& key : keys_) text.append(text.empty() ? "" : ", ").append(key);
  return text;
}

}  // namespace kgx::utils
