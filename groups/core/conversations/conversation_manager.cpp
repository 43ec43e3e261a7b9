#include "groups/core/conversations/conversation_manager.h"

#include "groups/core/conversations/conversation_upgrades.h"
#include "groups/core/conversations/message_expiry.h"
#include "runtime/unbuilt.h"

namespace kgx::core {

ConversationManager::ConversationManager(Neighbours neighbours)
    : core_(neighbours),
      expiry(std::make_unique<MessageExpiry>(*this, core_)),
      upgrades(std::make_unique<ConversationUpgrades>(*this, core_)) {}

ConversationManager::~ConversationManager() = default;

std::optional<ConversationManager::Conversation> ConversationManager::getConversation(
    std::uint32_t groupId, const std::string& name) {
  yul::unbuilt("kgx::core::ConversationManager::getConversation", groupId, name, core_);
}

std::optional<ConversationManager::Conversation> ConversationManager::getConversation(
    const std::string& uri) {
  yul::unbuilt("kgx::core::ConversationManager::getConversation", uri);
}

bool ConversationManager::listConversations(std::uint32_t groupId,
                                            std::vector<Conversation>& conversations,
                                            bool expireFirst,
                                            const std::vector<std::string>& labels) {
  yul::unbuilt("kgx::core::ConversationManager::listConversations", groupId, conversations,
               expireFirst, labels);
}

std::optional<ConversationManager::Conversation> ConversationManager::createConversation(
    const data::Group& group, const std::string& name, const Request& request, bool addAllMembers) {
  yul::unbuilt("kgx::core::ConversationManager::createConversation", group, name, request,
               addAllMembers);
}

std::optional<ConversationManager::Conversation> ConversationManager::getOrCreateConversation(
    const Pin& creator, const std::string& table, std::uint32_t groupId) {
  yul::unbuilt("kgx::core::ConversationManager::getOrCreateConversation", creator, table, groupId);
}

bool ConversationManager::handleIncomingDeleteConversationMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::ConversationManager::handleIncomingDeleteConversationMessage", in);
}

void ConversationManager::handleIncomingEditConversationOptionsMessage(
    const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::ConversationManager::handleIncomingEditConversationOptionsMessage", in);
}

void ConversationManager::noteSentMessage(const data::Group& group, Conversation& conversation,
                                          const data::GroupMessage& message) {
  yul::unbuilt("kgx::core::ConversationManager::noteSentMessage", group, conversation, message);
}

void ConversationManager::sendConversationChange(const Conversation& conversation,
                                                 Conversation::Update update) {
  yul::unbuilt("kgx::core::ConversationManager::sendConversationChange", conversation, update);
}

}  // namespace kgx::core
