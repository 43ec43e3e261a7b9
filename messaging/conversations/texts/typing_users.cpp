#include "messaging/conversations/texts/typing_users.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

TypingUsers::TypingUsers(yul::io::AsyncLoop& loop, kmxds::MessageSender& ui,
                         std::chrono::seconds expiryTime)
    : loop_(loop), ui_(ui), expiryTime_(std::move(expiryTime)) {}

TypingUsers::~TypingUsers() = default;

void TypingUsers::update(const Element&, bool) {
  yul::unbuilt("kmx::core::TypingUsers::update", loop_, ui_);
}

void TypingUsers::listAll(const data::ListRequest&) {
  yul::unbuilt("kmx::core::TypingUsers::listAll");
}

void TypingUsers::listElements(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::TypingUsers::listElements");
}

}  // namespace kmx::core
