/*
 * Keeps the name and the delivery function that a sender is built with; the sending methods pass
 * their own qualified names to yul::unbuilt and use none of their arguments.
 */
#include "ui_service/sending/message_sender.h"

#include "runtime/unbuilt.h"

namespace kmx::kmxds {

// Both arguments are taken by value and moved, so whatever the delivery function captures by
// reference must live as long as the sender may call it.
MessageSender::MessageSender(std::string name, Deliver deliver)
    : name_(std::move(name)), deliver_(std::move(deliver)) {}

void MessageSender::send(const std::vector<std::string>&, const SendArgs&, ListMessage::type,
                         std::string_view, std::optional<std::size_t>) {
  yul::unbuilt("kmx::kmxds::MessageSender::send");
}

void MessageSender::sendMessage(const std::string&, std::string_view, const std::string&) {
  yul::unbuilt("kmx::kmxds::MessageSender::sendMessage");
}

void MessageSender::sendGlobal(std::string_view, const std::string&) {
  yul::unbuilt("kmx::kmxds::MessageSender::sendGlobal");
}

void MessageSender::sendGlobalFlag(std::string_view, bool) {
  yul::unbuilt("kmx::kmxds::MessageSender::sendGlobalFlag");
}

void MessageSender::sendTemporaryError(std::string_view, std::string_view, const SendArgs&) {
  yul::unbuilt("kmx::kmxds::MessageSender::sendTemporaryError");
}

void MessageSender::sendStream(const std::string&, const std::string&, std::string_view) {
  yul::unbuilt("kmx::kmxds::MessageSender::sendStream");
}

void MessageSender::sendStreamError(const std::string&, const std::string&) {
  yul::unbuilt("kmx::kmxds::MessageSender::sendStreamError");
}

}  // namespace kmx::kmxds
