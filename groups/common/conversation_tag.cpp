/*
 * Converts between a group's id with a conversation's label and the tags and URIs built from them.
 * The construct functions look up the label for a name and then build; the parse functions split
 * first, then look up the name. Both lookups come from the caller, and an empty result stands for
 * failure.
 */
#include "groups/common/conversation_tag.h"

#include "groups/common/constants.h"
#include "groups/common/text.h"
#include "runtime/log/log.h"
#include "runtime/text/uri.h"

namespace kgx::utils {

namespace {

constexpr const char* logName = "KGX::utils::uri_utils";
const std::string uriStart = std::string(groupScheme) + "conversation";

}  // namespace

std::string makeConversationTag(std::uint32_t groupId, const std::string& label) {
  return std::to_string(groupId) + '-' + yul::string::uri::encode(label);
}

std::string makeConversationUri(const std::string& tag) { return uriStart + '/' + tag; }

std::string makeConversationUri(std::uint32_t groupId, const std::string& label) {
  return makeConversationUri(makeConversationTag(groupId, label));
}

std::string getConversationTag(const std::string& uri) {
  return uri.starts_with(uriStart) && uri.size() > uriStart.size() ? uri.substr(uriStart.size() + 1)
                                                                   : std::string();
}

std::uint32_t splitConversationTag(const std::string& tag, std::string& label) {
  // The id is written in decimal and has no dash, so the first one ends it, even if the label has
  // more.
  const auto dash = tag.find('-');
  if (dash == tag.npos || dash + 1 == tag.size()) return 0;
  // Cleared only after the form is checked, so that the return above leaves the caller's label
  // alone.
  label.clear();
  yul::string::uri::decode(label, tag, dash + 1);
  return toNumberOr<std::uint32_t>(std::string_view(tag).substr(0, dash), 0);
}

std::string constructConversationTag(std::uint32_t groupId, const std::string& name,
                                     const LabelLookup& labelOf) {
  const std::string label = labelOf(groupId, name);
  if (!label.empty()) return makeConversationTag(groupId, label);
  YUL_LOG(3) << logName
             << "::constructConversationTag: Unable to load correct conversationName in groupId="
             << groupId;
  YUL_LOG(6) << logName << "::constructConversationTag: convName=" << name;
  return {};
}

std::string constructConversationUri(std::uint32_t groupId, const std::string& name,
                                     const LabelLookup& labelOf) {
  const std::string tag = constructConversationTag(groupId, name, labelOf);
  // An empty tag is passed on as it is; otherwise a failed lookup would yield a URI that names no
  // conversation.
  return tag.empty() ? tag : makeConversationUri(tag);
}

ConversationName parseConversationTag(const std::string& tag, const NameLookup& nameOf) {
  std::string label;
  const std::uint32_t groupId = splitConversationTag(tag, label);
  // This runs for a malformed tag too, so the lookup has to cope with an empty label.
  ConversationName conversation = nameOf(label);
  // The label alone isn't enough: if the tag is "7-ab" but "ab" belongs to group 9, the result is
  // empty.
  if (groupId && conversation.groupId == groupId && !conversation.name.empty()) return conversation;
  YUL_LOG(2) << logName << "::parseConversationTag: Unable to load correct conversationName";
  return {};
}

ConversationName parseConversationUri(const std::string& uri, const NameLookup& nameOf) {
  return uri.starts_with(uriStart) ? parseConversationTag(getConversationTag(uri), nameOf)
                                   : ConversationName();
}

}  // namespace kgx::utils
