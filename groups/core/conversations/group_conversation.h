#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/forward.h"
#include "groups/storage/chats/conversation_store.h"

namespace kgx::data {

// A chat of a group, with a summary of its latest message. Whether it is unread and who is typing
// is read when it is written.
class GroupConversation {
 public:
  static constexpr char listType[] = "groupConversation";

  // What has changed of one.
  struct Update {
    static constexpr auto& listType = GroupConversation::listType;
    void toJson(JsonWriter& element) const;

    std::optional<bool> canDelete = {};
    std::optional<bool> isUpdated = {};
    std::optional<std::uint64_t> ttl = {};
    std::optional<std::vector<std::string>> typing = {};  // URIs
    std::string uri = {};
    std::string groupUri = {};
  };

  GroupConversation(database::DatabaseManager& db, core::TypingManager& typing,
                    const core::Profile& profile, database::ConversationData row, bool isProtected,
                    bool canDelete);

  std::uint32_t id() const { return row_.conversationId; }
  std::uint32_t groupId() const { return row_.groupId; }
  const std::string& name() const { return row_.name; }  // the same on every member's device
  std::string tag() const { return utils::makeConversationTag(row_.groupId, row_.label); }
  std::string uri() const { return utils::makeConversationUri(tag()); }
  const database::ConversationData& row() const { return row_; }

  void toJson(JsonWriter& element) const;

  // Adds the conversation's row; nothing when it has one, or that failed.
  static std::optional<std::string> createUniqueLabel(database::DatabaseManager& db,
                                                      std::uint32_t groupId,
                                                      const std::string& name);

 private:
  database::ConversationData row_;
};

}  // namespace kgx::data
