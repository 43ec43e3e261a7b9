#pragma once

#include <cstdint>
#include <functional>
#include <string>

// Conversations of groups have a name within the group, and a label that is unique on this device.
// The user interface knows them by a tag: the group's id, "-" and the label, percent-encoded.
namespace kgx::utils {

struct ConversationName {
  std::uint32_t groupId = 0;  // 0: there is none
  std::string name = {};

  friend bool operator==(const ConversationName&, const ConversationName&) = default;
};

// The label of a conversation, or an empty text; and the reverse.
using LabelLookup = std::function<std::string(std::uint32_t groupId, const std::string& name)>;
using NameLookup = std::function<ConversationName(const std::string& label)>;

std::string makeConversationTag(std::uint32_t groupId, const std::string& label);
std::string makeConversationUri(const std::string& tag);
std::string makeConversationUri(std::uint32_t groupId, const std::string& label);
std::string getConversationTag(const std::string& uri);  // empty when it names no conversation

// The group's id, or 0 for what is no tag; then the label stays as it was.
std::uint32_t splitConversationTag(const std::string& tag, std::string& label);

// Empty, with a log line, for a conversation that isn't known.
std::string constructConversationTag(std::uint32_t groupId, const std::string& name,
                                     const LabelLookup& labelOf);
std::string constructConversationUri(std::uint32_t groupId, const std::string& name,
                                     const LabelLookup& labelOf);
ConversationName parseConversationTag(const std::string& tag, const NameLookup& nameOf);
ConversationName parseConversationUri(const std::string& uri, const NameLookup& nameOf);

}  // namespace kgx::utils
