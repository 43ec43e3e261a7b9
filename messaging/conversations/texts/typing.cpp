#include "messaging/conversations/texts/typing.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

Typing::Typing(ConversationManager& owner, const ConversationManager::Neighbours& core)
    : Concern(owner, core),
      users(core.loop, core.ui,
            std::chrono::duration_cast<std::chrono::seconds>(owner.options.typingExpiry)) {}

void Typing::typingNotification(const data::JsonReader&) {
  yul::unbuilt("kmx::core::Typing::typingNotification");
}

bool Typing::receiveTypingNotification(const yul::yul_im::NotificationDataBlob&,
                                       const data::User&) {
  yul::unbuilt("kmx::core::Typing::receiveTypingNotification");
}

}  // namespace kmx::core
