#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "groups/core/chat/chat_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Stores and shows what the other members write.
class ChatReceiving : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  bool handleIncomingChatMessage(const sync::ReceivedRecord& in);  // false: couldn't be stored

 private:
  using Conversation = ChatManager::Conversation;

  bool prv_replaces(const sync::ReceivedRecord& in, const database::ChatRecord& stored);
  void prv_takePicture(const Conversation& conversation, const data::GroupMessage& message);
  bool prv_handleIncomingPhotoMessage(const Conversation& conversation, std::uint64_t time);
  // How a message that was just stored is shown.
  struct Arrival {
    bool isUpdate;
    bool inOrder = false;   // else the list is sent anew, unless the message is hidden
    bool isUnread = false;  // raised a mark
  };
  void prv_handleIncomingMessage(const sync::ReceivedRecord& in, const data::Group& group,
                                 const Conversation& conversation, const database::ChatRecord& row,
                                 ChatManager::Message message, const Arrival& arrival);
  bool prv_isInOrder(const Conversation& conversation, const data::GroupMessage& message);
  void prv_showMessage(const Conversation& conversation, ChatManager::Message message,
                       bool isUpdate);
  bool prv_noteMessage(const data::Group& group, Conversation& conversation,
                       const database::ChatRecord& row, bool isUpdate);
  void prv_showLater(const Conversation& conversation, std::uint64_t time);
  void prv_refreshStaleConversations();

  std::vector<std::string> staleConversations_;  // URIs; while there are any, a timer runs
};

}  // namespace kgx::core
