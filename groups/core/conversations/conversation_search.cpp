#include "groups/core/conversations/conversation_search.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void searchByGroupName(database::DatabaseManager& db, const std::string& text, std::uint32_t limit,
                       const kmx::data::SearchConsumer& found) {
  yul::unbuilt("kgx::data::searchByGroupName", db, text, limit, found);
}

void searchByConversationName(database::DatabaseManager& db, const std::string& text,
                              std::uint32_t limit, const kmx::data::SearchConsumer& found) {
  yul::unbuilt("kgx::data::searchByConversationName", db, text, limit, found);
}

void searchByMessage(database::DatabaseManager& db, const std::string& text, std::uint32_t limit,
                     const kmx::data::SearchConsumer& found) {
  yul::unbuilt("kgx::data::searchByMessage", db, text, limit, found);
}

}  // namespace kgx::data
