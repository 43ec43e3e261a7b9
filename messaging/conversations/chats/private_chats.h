#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/chats/chat_messages.h"
#include "store/messages/conversations/conversation.h"

namespace yul::io {
class TimerTask;
}

namespace kmx::core {

// Starts chats with one user. Private ones are chats that both sides must agree to, and that vanish
// when nobody writes: one at a time. MessageRemoval ends them.
class PrivateChats : public yul::Concern<ConversationManager> {
 public:
  using Control = yul::yul_im::PrivateChatControl;
  using WireReason = Control::StopReason;  // the records have reasons of their own
  using Outcome = hvx::YulImSender::Outcome;

  using Concern::Concern;
  ~PrivateChats();

  void resumePrivateChat();  // what the last run left, or removes it

  // Requests of the user interface.
  // conversationUri, invitee, [requestPrivate], [subject]
  void startChat(const data::JsonReader& body);
  void conversationAccept(const data::ConversationUri& uri);

  void restartPrivateInactivityTimer(
      std::int64_t conversationId);  // something happened in any chat
  Outcome sendPrivateStopped(const yul::yul_im::RecipientAddress& to, const std::string& externalId,
                             WireReason::type reason);
  void publish(const data::Conversation::PrivateUpdate& update);

  void receivePrivateChatControl(const EnvelopeIn& envelope, const Control& message,
                                 const data::ContactWithPin& from);

 private:
  using Duration = std::chrono::milliseconds;

  // private_chats.cpp
  Outcome prv_send(const std::vector<yul::yul_im::RecipientAddress>& to, const Control& control);
  bool prv_applyPrivateUpdate(data::Conversation& chat, data::Conversation::PrivateUpdate update);
  void prv_startPrivateRequestTimer(data::Conversation& chat, Duration elapsed = {});
  void prv_startPrivateInactivityTimer(data::Conversation& chat, Duration elapsed = {});
  void prv_startTimer(const char* name, std::int64_t conversationId, Duration delay);
  void prv_privateChatTimedOut(std::int64_t conversationId);

  // private_chat_controls.cpp; the chat is the one private chat.
  void prv_onFirstRequest(const Control& control, data::User& from);
  void prv_onRequestInChat(const Control& control, const data::User& from,
                           data::Conversation& chat);
  void prv_onAccepted(const Control& control, const data::User& from, data::Conversation& chat);
  void prv_onStopped(const Control& control, data::Conversation& chat);
  void prv_replyPrivateStopped(const Control& control, const data::User& to,
                               WireReason::type reason);

  std::int64_t conversationId_ = 0;  // of the timer
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
