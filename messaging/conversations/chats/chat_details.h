#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "store/messages/texts/call_event.h"

namespace yul::yul_im {
struct ConversationStatus;
}

namespace kmx::core {

// Small things about chats: muting, new PINs of participants, calls, and what peers say of a chat.
class ChatDetails : public yul::Concern<ConversationManager> {
 public:
  ChatDetails(ConversationManager& owner, const ConversationManager::Neighbours& core);

  // Requests of the user interface.
  void muteConversation(const data::JsonReader& body);  // conversationUri, [expiryTime]
  // conversationUri, contextType, cookie
  void requestNewestTextMessages(const data::JsonReader& body, const std::string& source);

  // Nobody tells when a stranger moves to another device: in an old chat with one, this asks.
  void checkPin(const data::User& stranger, const data::Conversation& conversation);

  struct Call {
    data::CallEvent::EventType::type event;
    data::CallEvent::CallType::type type;
    bool isIncoming;
    bool isSecure;
    data::Pin pin;  // of the other party
    std::string message;
    std::optional<std::int32_t> duration;  // seconds
  };
  void addCallEvent(const Call& call);

  void receiveConversationStatus(const EnvelopeIn& envelope,
                                 const yul::yul_im::ConversationStatus& message,
                                 const data::Pin& from);

 private:
  void prv_keepPinCheckInterval(std::chrono::seconds interval);
  void prv_countCall();

  std::chrono::seconds pinCheckInterval_{86400};
};

}  // namespace kmx::core
