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
struct Location;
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
  // to, text, [priority], [ephemeral: {viewTime}], [broadcast]
  void textMessage(const data::JsonReader& body, TextType::type type);
  // The same for one recipient, with a sticker, a quote or the like: to, text, type and what
  // belongs to it, [priority], [ephemeral]
  void textMessageWithContext(const data::JsonReader& body);

  void sendToPin(const data::Pin& pin, const std::string& text);  // to a contact

  // Sends a message that is stored already. When that fails, its state says so.
  void sendTextMessage(data::Conversation& conversation,
                       const std::vector<data::Participant>& participants,
                       data::TextMessage& message,
                       const data::TextMessageContext* context = nullptr);

  // Send something else than a text, such as an ad or a position. The user sees it as the stored
  // message `tracked`, which takes the state of what is sent. Answer whether it was. The detail
  // classes it for the transport.
  bool sendMessage(const yul::yul_im::MessageTle& message,
                   const std::vector<data::Participant>& participants,
                   data::Conversation& conversation, const data::TextMessage& tracked,
                   std::uint32_t detail = 0, bool withPacketHeader = false);
  bool sendToActiveParticipants(const yul::yul_im::MessageTle& message,
                                data::Conversation& conversation, const data::TextMessage& tracked,
                                std::uint32_t detail = 0, bool withPacketHeader = false);

  void sendLocation(const data::Location& location,
                    const std::vector<data::Participant>& participants,
                    const data::Conversation& conversation, const data::TextMessage& message);
};

}  // namespace kmx::core
