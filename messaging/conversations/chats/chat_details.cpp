#include "messaging/conversations/chats/chat_details.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ChatDetails::muteConversation(const data::JsonReader&) {
  yul::unbuilt("kmx::core::ChatDetails::muteConversation");
}

void ChatDetails::requestNewestTextMessages(const data::JsonReader&, const std::string&) {
  yul::unbuilt("kmx::core::ChatDetails::requestNewestTextMessages");
}

void ChatDetails::updatePins(const yul::json::parser::Array*) {
  yul::unbuilt("kmx::core::ChatDetails::updatePins");
}

void ChatDetails::addCallEvent(const Call&) {
  yul::unbuilt("kmx::core::ChatDetails::addCallEvent");
}

void ChatDetails::receiveConversationStatus(const EnvelopeIn&,
                                            const yul::yul_im::ConversationStatus&,
                                            const data::Pin&) {
  yul::unbuilt("kmx::core::ChatDetails::receiveConversationStatus");
}

}  // namespace kmx::core
