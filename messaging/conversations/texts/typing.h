#pragma once

#include "messaging/conversations/conversation_manager.h"
#include "messaging/conversations/texts/typing_users.h"

namespace yul::yul_im {
struct NotificationDataBlob;
}
namespace kmx::data {
class User;
}

namespace kmx::core {

// Tells peers that the user is typing, and shows which of them are.
class Typing : public yul::Concern<ConversationManager> {
 public:
  Typing(ConversationManager& owner, const ConversationManager::Neighbours& core);

  // A request of the user interface.
  void typingNotification(const data::JsonReader& body);  // conversationUri, typing

  // False when the chat isn't one of these; it may be a channel's.
  bool receiveTypingNotification(const yul::yul_im::NotificationDataBlob& message,
                                 const data::User& from);

  TypingUsers users;
};

}  // namespace kmx::core
