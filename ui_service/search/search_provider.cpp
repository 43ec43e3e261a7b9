#include "ui_service/search/search_provider.h"

#include "runtime/unbuilt.h"

namespace kmx::search {

void SearchConversationResults::reset(std::uint32_t) {
  yul::unbuilt("kmx::search::SearchConversationResults::reset", returnIdentifiers_, maximum_);
}

void SearchConversationResults::add(const std::string&, SearchConversationType::type,
                                    const std::optional<std::string>&,
                                    const std::optional<std::string>&) {
  yul::unbuilt("kmx::search::SearchConversationResults::add");
}

void SearchConversationResults::toJson(yul::json::Array&) const {
  yul::unbuilt("kmx::search::SearchConversationResults::toJson");
}

void SearchProvider::search(const std::string&, std::optional<std::uint32_t>,
                            SearchConversationResults&) const {
  yul::unbuilt("kmx::search::SearchProvider::search", table_);
}

}  // namespace kmx::search
