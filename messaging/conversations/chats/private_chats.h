#pragma once

#include <memory>
#include <optional>
#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "store/messages/conversations/conversation.h"

namespace yul::io {
class TimerTask;
}
namespace yul::yul_im {
struct PrivateChatControl;
}

namespace kmx::core {

// Starts chats with one user. Private ones are chats that both sides must agree to, and that vanish
// when nobody writes: one at a time.
class PrivateChats : public yul::Concern<ConversationManager> {
 public:
  // As the records keep it. PrivateChatControl carries the other side's view, with values of its
  // own.
  using StopReason = data::Conversation::PrivateStopReason::type;

  using Concern::Concern;
  ~PrivateChats();

  void resume();  // what the last run left, or removes it

  // Requests of the user interface.
  void startChat(
      const data::JsonReader& body);  // conversationUri, invitee, [requestPrivate], [subject]
  void conversationAccept(const data::ConversationUri& uri);

  void restartInactivityTimer(std::int64_t conversationId);  // something happened in a chat
  void sendStopped(const yul::yul_im::RecipientAddress& to, const std::string& externalId,
                   StopReason reason);

  void receivePrivateChatControl(const EnvelopeIn& envelope,
                                 const yul::yul_im::PrivateChatControl& message,
                                 const data::ContactWithPin& from);

 private:
  std::int64_t conversationId_ = 0;  // of the timer
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
