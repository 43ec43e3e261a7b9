#pragma once

#include "messaging/conversations/conversation_manager.h"
#include "messaging/conversations/texts/typing_users.h"

namespace yul::yul_im {
struct NotificationDataBlob;
}
namespace kmx::data {
class Conversation;
class User;
}  // namespace kmx::data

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

 private:
  bool prv_isLively(const data::Conversation& conversation) const;
  void prv_send(const data::Conversation& conversation);
};

}  // namespace kmx::core
