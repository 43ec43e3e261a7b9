#include "messaging/conversations/texts/sending.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void Sending::textMessage(const data::JsonReader&, TextType::type) {
  yul::unbuilt("kmx::core::Sending::textMessage");
}

void Sending::textMessageWithContext(const data::JsonReader&) {
  yul::unbuilt("kmx::core::Sending::textMessageWithContext");
}

void Sending::sendToPin(const data::Pin&, const std::string&) {
  yul::unbuilt("kmx::core::Sending::sendToPin");
}

void Sending::sendTextMessage(data::Conversation&, const std::vector<data::Participant>&,
                              data::TextMessage&, const data::TextMessageContext*) {
  yul::unbuilt("kmx::core::Sending::sendTextMessage");
}

bool Sending::sendMessage(const yul::yul_im::MessageTle&, const std::vector<data::Participant>&,
                          data::Conversation&, const data::TextMessage&, std::uint32_t, bool) {
  yul::unbuilt("kmx::core::Sending::sendMessage");
}

bool Sending::sendToActiveParticipants(const yul::yul_im::MessageTle&, data::Conversation&,
                                       const data::TextMessage&, std::uint32_t, bool) {
  yul::unbuilt("kmx::core::Sending::sendToActiveParticipants");
}

void Sending::sendLocation(const data::Location&, const std::vector<data::Participant>&,
                           const data::Conversation&, const data::TextMessage&) {
  yul::unbuilt("kmx::core::Sending::sendLocation");
}

}  // namespace kmx::core
