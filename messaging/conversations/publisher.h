#pragma once

#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/ui/message_sender.h"
#include "store/messages/conversations/conversation.h"

namespace kmx::data {
class TextMessage;
}  // namespace kmx::data

namespace kmx::core {

// Shows conversations, messages and participants to the user interface. Call it when the database
// transaction is committed.
class Publisher : public yul::Concern<ConversationManager> {
 public:
  using Kind = kmxds::ListMessage::type;

  using Concern::Concern;

  // A stored message, new or changed, and what it changed of its conversation.
  void publishMessage(data::Conversation& conversation, data::TextMessage& message,
                      bool withConversation = true);
  void clearHasNewMessage();  // unless unread messages remain

  void publishMessages(Kind kind, const std::vector<data::TextMessage>& messages,
                       const kmxds::SendArgs& args = {});
  void publishConversation(Kind kind, const data::Conversation& conversation,
                           const kmxds::SendArgs& args = {});
  void publishParticipants(Kind kind, const std::vector<data::Participant>& participants,
                           const kmxds::SendArgs& args = {});
};

}  // namespace kmx::core
