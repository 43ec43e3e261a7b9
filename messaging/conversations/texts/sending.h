#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "protocol/message_type.h"
#include "store/messages/texts/text_message.h"

namespace yul::yul_im {
class MessageTle;
}
namespace kmx::data {
struct Location;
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

  // Sends a message that is stored already, and publishes a new one. When that fails, its state
  // says so.
  void sendTextMessage(data::Conversation& conversation,
                       const std::vector<data::Participant>& participants,
                       data::TextMessage& message,
                       const data::TextMessageContext* context = nullptr);
  // What goes out beside the text of a stored message: its sticker, its quote. Throws db_error.
  std::optional<data::TextMessageContext> contextOf(const data::TextMessage& message) const;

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

  // To each participant who is a contact: the coordinates travel under the key that the two share.
  void sendLocation(const data::Location& location,
                    const std::vector<data::Participant>& participants,
                    data::Conversation& conversation, const data::TextMessage& message);

  // Sends what no stored message stands for, protected if the conversation is.
  bool sendUntracked(const yul::yul_im::MessageTle& message,
                     const std::vector<yul::yul_im::RecipientAddress>& to,
                     data::Conversation& conversation);

  // Stores a new message of the user's, with a new id for the wire.
  data::TextMessage store(data::Conversation& conversation, data::TextMessage::Type::type type,
                          data::TextMessage::NewFields fields);
  // How long a new message lives in a conversation.
  std::optional<std::int32_t> lifetimeIn(const data::Conversation& conversation) const;

 private:
  // What the user has written.
  struct Draft {
    Draft(const data::JsonReader& body, data::TextMessage::Type::type type);

    data::TextMessage::Type::type type;
    std::string text;
    std::optional<yul::yul_im::MessagePriority::type> priority;
    std::optional<std::int32_t> viewTime;
    std::optional<std::int64_t> foreignId;  // of its sticker or context
  };

  // sending.cpp. A text with a context comes with the function that stores that.
  using AddContext = std::function<data::TextMessageContext(Draft&)>;
  void prv_sendToConversation(const protocol::ChatUri& to, Draft draft,
                              const AddContext& addContext = {});
  bool prv_mayWriteToStranger(const data::User& user, const data::Conversation& conversation);
  void prv_emitMetrics(const data::Conversation& conversation,
                       const std::vector<data::Participant>& participants,
                       const data::TextMessage& message);

  // guarded_send.cpp
  bool prv_lacksProtection(yul::yul_im::Message::type type,
                           const std::vector<data::Participant>& participants,
                           const data::Conversation& conversation,
                           const data::TextMessage& tracked) const;

  // contexts.cpp
  void prv_sendWithContext(const protocol::ChatUri& to, const data::JsonReader& body);
  std::vector<data::TextMessage> prv_requestsEndedBy(const data::TextMessageContext& context,
                                                     const data::Conversation& conversation);

  // broadcasts.cpp
  void prv_sendBroadcast(const data::JsonReader& body);
  void prv_sendIndividually(data::User& contact, const Draft& draft);
  void prv_addHistoryEntry(const data::User& contact, const Draft& draft, bool isSent);
  void prv_sendInBatches(const std::vector<yul::yul_im::RecipientAddress>& to, const Draft& draft);
};

}  // namespace kmx::core
