#pragma once

#include <span>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/ui/message_sender.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"

namespace kmx::core {

// Shows conversations, messages and participants to the user interface. Call it when the database
// transaction is committed.
class Publisher : public yul::Concern<ConversationManager> {
 public:
  using Kind = kmxds::ListMessage::type;

  using Concern::Concern;

  // A stored message, new or changed, and what it changed of its conversation. A new one from a
  // peer also ends his typing, and says that he has read what he got before.
  void publishMessage(data::Conversation& conversation, data::TextMessage& message,
                      bool withConversation = true);
  void setHasNewMessage();
  void clearHasNewMessage();  // unless unread messages remain

  void publishMessages(Kind kind, std::span<const data::TextMessage> messages,
                       const kmxds::SendArgs& args = {});
  void publishConversation(Kind kind, const data::Conversation& conversation,
                           const kmxds::SendArgs& args = {});
  void publishParticipants(Kind kind, const std::vector<data::Participant>& participants,
                           const kmxds::SendArgs& args = {});
  void publishMembers(const data::Conversation& conversation);  // all, of one with a new URI
  // What this handling has made of a conversation and its participants, if anything.
  void publishChanges(const data::Conversation& conversation);
  void publishRemoval(const data::ConversationUri& conversation);

  // These send nothing of a hidden conversation.
  void republish(const data::TextMessage& message);  // whole, once more
  void publishStateUpdates(std::span<const data::TextMessage::StateUpdate> ofOneConversation);

 private:
  void prv_publishParticipantChanges(const data::Conversation& conversation);
  void prv_onInbound(const data::Conversation& conversation, const data::TextMessage& message);
};

}  // namespace kmx::core
