#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "groups/core/chat/chat_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Gives messages their places in a conversation, and lists them.
class ChatOrdering : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  using Conversation = ChatManager::Conversation;
  using Messages = std::vector<ChatManager::Message>;

  // New messages get their places behind all others, unless the conversation is marked: then all
  // are sorted anew, by their times.
  bool markForResort(const Conversation& conversation, std::uint64_t time);
  bool resortConversationIfNecessary(const std::string& conversationUri);  // whether it did

  // Those that aren't hidden. Only those asked for by their places are told with them.
  bool listConversationMessages(const Conversation& conversation, Messages& out);
  bool listMessagesByKey(const Conversation& conversation, const std::vector<std::string>& keys,
                         Messages& out);
  bool listMessagesByOrderId(const Conversation& conversation,
                             const std::vector<std::uint64_t>& orderIds,
                             std::vector<data::GroupChat>& out);
  void sendGroupMessageListAll(const Conversation& conversation);

  // After a start; true when finished.
  bool forceChatResort();
  bool startupResortConversations();

 private:
  void prv_sortUnsortedChatMessages(const Conversation& conversation);
  void prv_sendMoved(const Conversation& conversation, std::uint64_t firstChanged,
                     std::uint64_t placed);
  void prv_parse(const Conversation& conversation, const std::vector<database::ChatRecord>& rows,
                 Messages& out);
};

}  // namespace kgx::core
