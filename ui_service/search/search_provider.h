/*
 * Declares the search over conversations and the bounded list that takes its finds. A caller
 * creates the results and hands them to search, which resets them and fills them through add, and
 * can then write them out as JSON. The table maps each kind of place to the function that searches
 * it, and its key order is the order of the searches.
 */
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "protocol/enumeration.h"
#include "store/messages/conversations/conversation_search.h"

namespace yul::json {
class Array;
}

namespace kmx::search {

// Where a text was found.
struct SearchConversationType {
  YUL_IM_VALUES(std::int32_t, DisplayName, Subject, GroupName, GroupConversationName, Message,
                GroupMessage);
};

// A search in one place: of chats or of groups.
using Consumer = data::SearchConsumer;
using SearchFunction =
    std::function<void(const std::string& text, std::uint32_t limit, const Consumer&)>;
using SearchTable = std::map<SearchConversationType::type, SearchFunction>;

class SearchConversationResults {
 public:
  explicit SearchConversationResults(bool returnIdentifiers)
      : returnIdentifiers_(returnIdentifiers) {}

  void reset(std::uint32_t maximum);
  std::size_t size() const { return matches_.size(); }
  bool isFull() const { return matches_.size() >= maximum_; }
  // Drops a find without notice if the list is full or has it already.
  void add(const std::string& conversation, SearchConversationType::type type,
           const std::optional<std::string>& messageId,
           const std::optional<std::string>& identifier);
  void toJson(yul::json::Array& elements) const;

 private:
  struct Match {
    std::string conversation;
    SearchConversationType::type type;
    std::optional<std::string> messageId;
    std::optional<std::string> identifier;
  };

  const bool returnIdentifiers_;  // else each conversation comes once
  // Until the first reset the list counts as full and add takes nothing.
  std::uint32_t maximum_ = 0;
  std::vector<Match> matches_;
};

// Searches chats and groups; for groups only while there is room for more.
class SearchProvider {
 public:
  explicit SearchProvider(const SearchTable& table) : table_(table) {}
  void search(const std::string& text, std::optional<std::uint32_t> suggestedMaximum,
              SearchConversationResults& results) const;

 private:
  // Only referred to, so the table must outlive the provider.
  const SearchTable& table_;
};

}  // namespace kmx::search
