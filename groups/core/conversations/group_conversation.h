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

  // How long messages stay, as a step on the scale that the user chooses from.
  using KeepMessagesFor = std::size_t;
  static std::optional<KeepMessagesFor> convertProtocolStringToKeepMessagesFor(
      const std::string& name);  // nothing for what is no step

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
  bool canDelete() const { return canDelete_; }
  bool isGeneralDiscussion() const { return row_.name.starts_with(zeroWidthSpace); }

  void toJson(JsonWriter& element) const;

  void recalculateNextExpiry();  // and stores it

  // What follows changes this object, not the row in the database. Times are milliseconds.
  std::uint64_t ttl() const { return *row_.ttl; }
  void setTtl(std::uint64_t ttl) { row_.ttl = ttl; }
  KeepMessagesFor ttlIndex() const;
  void setTtlIndex(KeepMessagesFor step);
  std::uint64_t effectiveTtl() const;  // in a protected group the user's profile may set another
  std::uint64_t getNextExpiry() const { return row_.nextExpiry.value_or(forever); }

  std::uint64_t refreshMessageCount();  // of those that aren't hidden
  void setLatestMessage(std::string text, std::uint64_t time, std::string key);

  // The name of the conversation to which a table belongs; any other table's name as it is.
  static std::string stripContextPrefix(const std::string& table);

  // Adds the conversation's row; nothing when it has one, or that failed.
  static std::optional<std::string> createUniqueLabel(database::DatabaseManager& db,
                                                      std::uint32_t groupId,
                                                      const std::string& name);
  // Adds the row if it has none; empty when that failed.
  static std::string constructConversationTag(database::DatabaseManager& db, std::uint32_t groupId,
                                              const std::string& name);

 private:
  std::uint64_t prv_calculateNextExpiry() const;

  database::DatabaseManager* db_;
  core::TypingManager* typing_;
  const core::Profile* profile_;
  database::ConversationData row_;
  bool isProtected_, canDelete_;
};

}  // namespace kgx::data
