/*
 * Builds the object that ties together all concerns of chats and owns them. Each concern gets the
 * manager and its neighbours, and reaches the others through the manager's public pointers, as
 * PrivateChats does with removal and publisher. The manager itself handles no messages or requests
 * here.
 */
#include "messaging/conversations/conversation_manager.h"

#include "messaging/conversations/chats/chat_details.h"
#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/early_messages.h"
#include "messaging/conversations/chats/participants.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/publisher.h"
#include "messaging/conversations/removal/message_expiry.h"
#include "messaging/conversations/removal/message_recall.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/receipts.h"
#include "messaging/conversations/texts/receiving.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/conversations/texts/shared_ads.h"
#include "messaging/conversations/texts/typing.h"

namespace kmx::core {

// Members are built in the order of their declaration in the header, which this list follows. The
// constructor of a concern must therefore not use one further down, whose pointer is still empty.
// Destruction runs backwards: removal is gone before privateChats, so the destructor of
// PrivateChats may not call it.
ConversationManager::ConversationManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      publisher(std::make_unique<Publisher>(*this, core_)),
      participants(std::make_unique<Participants>(*this, core_)),
      sending(std::make_unique<Sending>(*this, core_)),
      resending(std::make_unique<MessageResending>(*this, core_)),
      receiving(std::make_unique<Receiving>(*this, core_)),
      receipts(std::make_unique<Receipts>(*this, core_)),
      typing(std::make_unique<Typing>(*this, core_)),
      conferences(std::make_unique<Conferences>(*this, core_)),
      early(std::make_unique<EarlyMessages>(*this, core_)),
      privateChats(std::make_unique<PrivateChats>(*this, core_)),
      details(std::make_unique<ChatDetails>(*this, core_)),
      removal(std::make_unique<MessageRemoval>(*this, core_)),
      expiry(std::make_unique<MessageExpiry>(*this, core_)),
      recall(std::make_unique<MessageRecall>(*this, core_)),
      ephemeral(std::make_unique<EphemeralMessages>(*this, core_)),
      sharedAds(std::make_unique<SharedAds>(*this, core_)) {}

// Defaulted here rather than in the header, which only declares the concerns: unique_ptr needs
// their complete types to delete them.
ConversationManager::~ConversationManager() = default;

// Gives log lines their common beginning; the text is the same for every manager.
std::ostream& operator<<(std::ostream& out, const ConversationManager&) {
  return out << "kmx::core::ConversationManager";
}

}  // namespace kmx::core
