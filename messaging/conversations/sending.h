#pragma once

#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "store/record.h"

namespace yul::yul_im {
class MessageTle;
}
namespace kmx::data {
class Conversation;
class TextMessage;
struct Participant;
struct TextMessageContext;
}  // namespace kmx::data

namespace kmx::core {

// The road of a text from the screen to the relay: it is stored, published, wrapped for protected
// chats, and handed to the protocol sender, whose reports Receipts and MessageResending follow.
class Sending : public yul::Concern<ConversationManager> {
 public:
  struct TextType {
    enum type : std::uint32_t { Text, Ping };
  };

  using Concern::Concern;

  // Requests of the user interface.
  void textMessage(const data::JsonReader& body, TextType::type type);
  void textMessageWithContext(const data::JsonReader& body);  // stickers and the like

  void sendToPin(const data::Pin& pin, const std::string& text);

  // A stored message. One that can't be sent is marked, and doesn't throw.
  void sendTextMessage(data::Conversation& conversation,
                       const std::vector<data::Participant>& participants,
                       data::TextMessage& message,
                       const data::TextMessageContext* context = nullptr);

  // Any protocol message that the stored one stands for; tells whether it was sent. The detail
  // classes it for the transport.
  bool sendMessage(const yul::yul_im::MessageTle& message,
                   const std::vector<data::Participant>& participants,
                   data::Conversation& conversation, const data::TextMessage& tracked,
                   std::uint32_t detail = 0, bool withPacketHeader = false);
  bool sendToActiveParticipants(const yul::yul_im::MessageTle& message,
                                data::Conversation& conversation, const data::TextMessage& tracked,
                                std::uint32_t detail = 0, bool withPacketHeader = false);
};

}  // namespace kmx::core
