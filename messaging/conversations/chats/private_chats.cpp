#include "messaging/conversations/chats/private_chats.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

PrivateChats::~PrivateChats() = default;

void PrivateChats::resume() { yul::unbuilt("kmx::core::PrivateChats::resume", conversationId_); }

void PrivateChats::startChat(const data::JsonReader&) {
  yul::unbuilt("kmx::core::PrivateChats::startChat");
}

void PrivateChats::conversationAccept(const data::ConversationUri&) {
  yul::unbuilt("kmx::core::PrivateChats::conversationAccept");
}

void PrivateChats::restartInactivityTimer(std::int64_t) {
  yul::unbuilt("kmx::core::PrivateChats::restartInactivityTimer");
}

void PrivateChats::sendStopped(const yul::yul_im::RecipientAddress&, const std::string&,
                               StopReason) {
  yul::unbuilt("kmx::core::PrivateChats::sendStopped");
}

void PrivateChats::receivePrivateChatControl(const EnvelopeIn&,
                                             const yul::yul_im::PrivateChatControl&,
                                             const data::ContactWithPin&) {
  yul::unbuilt("kmx::core::PrivateChats::receivePrivateChatControl");
}

}  // namespace kmx::core
