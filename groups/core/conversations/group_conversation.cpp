#include "groups/core/conversations/group_conversation.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupConversation::Update::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupConversation::Update::toJson", element);
}

GroupConversation::GroupConversation(database::DatabaseManager& db, core::TypingManager& typing,
                                     const core::Profile& profile, database::ConversationData row,
                                     bool isProtected, bool canDelete) {
  yul::unbuilt("kgx::data::GroupConversation::GroupConversation", db, typing, profile, row,
               isProtected, canDelete);
}

void GroupConversation::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupConversation::toJson", element);
}

std::optional<std::string> GroupConversation::createUniqueLabel(database::DatabaseManager& db,
                                                                std::uint32_t groupId,
                                                                const std::string& name) {
  yul::unbuilt("kgx::data::GroupConversation::createUniqueLabel", db, groupId, name);
}

}  // namespace kgx::data
