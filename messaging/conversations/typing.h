#pragma once

#include "messaging/conversations/conversation_manager.h"
#include "messaging/conversations/typing_users.h"

namespace yul::yul_im {
struct NotificationDataBlob;
}
namespace kmx::data {
class User;
}

namespace kmx::core {

class Typing : public yul::Concern<ConversationManager> {
 public:
  Typing(ConversationManager& owner, const ConversationManager::Neighbours& core);

  void typingNotification(const data::JsonReader& body);  // a request of the user interface

  // False when the chat isn't one of these; it may be a channel's.
  bool receiveTypingNotification(const yul::yul_im::NotificationDataBlob& message,
                                 const data::User& from);

  TypingUsers users;
};

}  // namespace kmx::core
