#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kgx::utils {

// Keys of records in the order in which they came, each once.
class KeySet {
 public:
  KeySet() = default;
  explicit KeySet(std::string key) { add(std::move(key)); }

  void add(std::string key);  // but no empty one
  const std::vector<std::string>& keys() const { return keys_; }
  std::string joinKeys() const;  // "a, b"

 private:
  std::vector<std::string> keys_;
};

struct NamedKeySet : KeySet {
  NamedKeySet(std::string name, std::string key) : KeySet(std::move(key)), name(std::move(name)) {}
  std::string toString() const { return name + '[' + joinKeys() + ']'; }

  std::string name;
};

// Messages of a conversation.
struct Chat : KeySet {
  Chat(std::uint32_t groupId, std::string conversationUri, std::string key = {})
      : KeySet(std::move(key)), groupId(groupId), conversationUri(std::move(conversationUri)) {}
  std::string toString() const { return conversationUri + '[' + joinKeys() + ']'; }

  std::uint32_t groupId;
  std::string conversationUri;
};

}  // namespace kgx::utils
