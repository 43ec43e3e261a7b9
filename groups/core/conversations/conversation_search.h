#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "store/messages/conversations/conversation_search.h"

namespace kgx::data {

// Find conversations of groups by a text in them, the newest first.
void searchByGroupName(database::DatabaseManager& db, const std::string& text, std::uint32_t limit,
                       const kmx::data::SearchConsumer& found);
void searchByConversationName(database::DatabaseManager& db, const std::string& text,
                              std::uint32_t limit, const kmx::data::SearchConsumer& found);
void searchByMessage(database::DatabaseManager& db, const std::string& text, std::uint32_t limit,
                     const kmx::data::SearchConsumer& found);

}  // namespace kgx::data
