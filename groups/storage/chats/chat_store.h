#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "groups/common/constants.h"
#include "groups/storage/chats/chat_record.h"

namespace kgx::database {

class Connection;

// The messages of the groups' conversations, in the order of their numbers. A failure of the
// database is logged, and the answer is false, 0 or empty. Lists are added to, not cleared.
class ChatStore {
 public:
  using Chats = std::vector<ChatRecord>;
  using OldChats = std::vector<std::pair<Record, std::uint64_t>>;  // with their numbers, or 0
  struct Filter {
    bool hiddenToo = false;
    bool contextOnly = false;                 // no plain texts
    std::optional<std::uint64_t> until = {};  // by time
  };
  // The tables that held the messages of a conversation before there was one for all.
  struct OldTables {
    std::uint32_t groupId, messages, contexts, order;
  };

  explicit ChatStore(Connection& db) : db_(db) {}

  // Adds a message, or writes over one that exists, except for its number.
  bool writeChatRecord(const ChatRecord& record, bool exists);

  std::optional<ChatRecord> getChatRecord(std::uint32_t convId, const std::string& key);
  // The newest up to a time that isn't hidden.
  std::optional<ChatRecord> getLatestChatRecord(std::uint32_t convId,
                                                std::uint64_t until = forever);
  std::optional<ChatRecord> getLowestChatOrderRecord(std::uint32_t convId);  // throws db_error
  bool getChatRecordsAfter(Chats& chats, std::uint32_t convId, std::uint64_t time);
  bool getChatRecords(Chats& chats, std::uint32_t convId, const Filter& filter);
  bool getChatRecordsByKey(Chats& chats, std::uint32_t convId,
                           const std::vector<std::string>& keys);
  bool getChatRecordsByOrderId(Chats& chats, std::uint32_t convId,
                               const std::vector<std::uint64_t>& orderIds);
  bool getChatRecordsByType(Chats& chats, std::uint32_t convId,
                            const std::vector<std::uint32_t>& types,
                            std::optional<std::uint64_t> until = {});
  // Those with a key, or the hundred newest.
  bool getOldChatRecords(OldChats& chats, const OldTables& tables,
                         const std::optional<std::string>& key = {});

  // Numbers
  std::uint64_t getChatOrderId(std::uint32_t convId, const std::string& key);
  // With includeUnsorted, what it will be once all messages have a number.
  std::uint64_t getLatestChatRecordId(std::uint32_t convId, bool includeUnsorted, bool hiddenOnly);
  std::uint64_t getLowestChatOrderId(std::uint32_t convId);  // of those that aren't hidden
  // Numbers new messages behind all others, in the order of their times; answers the last number,
  // or 0 when there were none.
  std::optional<std::uint64_t> sortUnsortedChatMessages(std::uint32_t convId);
  // Numbers all that aren't hidden anew. Tells the lowest number that now has another message, and
  // how many had none.
  bool resortConversation(std::uint32_t convId, std::uint64_t& firstChanged, std::uint64_t& placed);
  // Hides what was here at that time, and what stands before it.
  bool hideChatRecords(std::uint32_t convId, std::uint64_t time);

  std::uint64_t getAvailableChatRecordCount(std::uint32_t convId);  // that aren't hidden
  std::uint32_t getChatRecordCount(std::uint32_t convId);

  // Times
  // Of the others' messages, since the user may have written before theirs were in, and none of the
  // future, where a clock is ahead. Less five minutes, within which a new message counts as in
  // order.
  std::uint64_t getLatestChatTime(std::uint32_t convId, const yul::pin::Pin& user);
  std::optional<std::uint64_t> getEarliestChatTimestamp(std::uint32_t convId);
  std::optional<std::uint64_t> getNextChatRecordExpiry(std::uint32_t convId);
  // The time of the newest of those that expire before that.
  std::optional<std::uint64_t> getChatRecordExpiryBefore(std::uint32_t convId, std::uint64_t time);
  // Deletes all up to a time, or all; answers how many.
  std::uint32_t deleteExpiredChatRecords(std::uint32_t convId,
                                         std::optional<std::uint64_t> until = {});
  std::uint32_t deleteChatRecordsExpiringBefore(std::uint32_t convId, std::uint64_t time);

 protected:
  ~ChatStore() = default;

 private:
  Connection& db_;
};

}  // namespace kgx::database
