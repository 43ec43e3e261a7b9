#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "groups/common/constants.h"
#include "groups/common/conversation_tag.h"

namespace kgx::database {

class Connection;

// Times are milliseconds since 1970. An absent member is NULL in the row.
struct ConversationData {
  static constexpr std::uint64_t standardTtl = 2592000000;  // 30 days

  std::uint32_t groupId = 0;
  std::string name = {};
  std::uint32_t conversationId = 0;
  std::string label = {};
  std::optional<std::string> latestMessage = {};
  std::optional<std::uint64_t> latestMessageTime = {};
  std::optional<std::string> latestMessageId = {};
  std::optional<std::uint64_t> latestOrderId = {};
  std::optional<std::uint64_t> availableMessageCount = {};
  std::optional<std::uint64_t> nextExpiry = {};  // `forever`: nothing in it expires
  std::optional<std::uint64_t> ttl = {};         // milliseconds
};

// The conversations of all groups: each has a name in its group, and a label that is its own on the
// device. A failure of the database is logged, and the answer is false, 0 or empty.
class ConversationStore {
 public:
  explicit ConversationStore(Connection& db) : db_(db) {}

  bool addConversation(std::uint32_t groupId, const std::string& name, const std::string& label);
  bool hasConversationUniqueLabel(const std::string& label);
  bool hasConversation(std::uint32_t groupId, const std::string& name);
  std::string getConversationUniqueLabel(std::uint32_t groupId, const std::string& name);
  utils::ConversationName getConversationFromUniqueLabel(const std::string& label);
  utils::LabelLookup makeGetter();
  utils::NameLookup makeIdGetter();

  std::uint32_t countConversationsInGroup(std::uint32_t groupId);
  std::optional<ConversationData> getConversationData(std::uint32_t groupId,
                                                      const std::string& name);
  // Of one group or all, of these labels or all.
  bool readConversations(std::vector<ConversationData>& conversations,
                         std::optional<std::uint32_t> groupId = {},
                         const std::vector<std::string>& labels = {});
  // Those whose messages came before they were given a label.
  void getConversationsWithoutUniqueLabel(std::vector<utils::ConversationName>& conversations);

  // Writes the latest message and the count; expiry and lifetime only when given.
  bool updateConversation(const ConversationData& conversation);
  bool updateConversationNextExpiry(std::uint32_t groupId, const std::string& name,
                                    std::uint64_t time);
  bool updateConversationTtl(std::uint32_t conversationId, std::uint64_t ttl);
  std::uint64_t getConversationNextExpiry(std::uint32_t groupId, const std::string& name);
  std::optional<ConversationData> getCombinedNextExpiry();  // where something expires first

  // With their messages; one, or all of the group.
  bool deleteConversations(std::uint32_t groupId, const std::optional<std::string>& name = {});

 protected:
  ~ConversationStore() = default;
  void prv_deleteConversations(std::uint32_t groupId);  // throws yul::db::db_error

 private:
  Connection& db_;
};

}  // namespace kgx::database
