/*
 * Runs a table of search functions over one text and gathers their finds in a single list without
 * repeats. The results object holds the limit and refuses what is over it or known already, while
 * search decides how much each function may still look for. Chats and groups share the limit, and
 * the functions run in the key order of the table, so earlier types take the room first.
 */
#include "ui_service/search/search_provider.h"

#include <algorithm>

#include "runtime/db/errors.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"

namespace kmx::search {
namespace {

using Type = SearchConversationType;

constexpr char className[] = "kmx::search::SearchProvider";
constexpr std::uint32_t defaultMaximum = 50;
constexpr std::uint32_t highestMaximum = 250;

bool isOfGroups(Type::type type) {
  return type == Type::GroupName || type == Type::GroupConversationName ||
         type == Type::GroupMessage;
}

}  // namespace

void SearchConversationResults::reset(std::uint32_t maximum) {
  matches_.clear();
  maximum_ = maximum;
}

void SearchConversationResults::add(const std::string& conversation, Type::type type,
                                    const std::optional<std::string>& messageId,
                                    const std::optional<std::string>& identifier) {
  Match match{conversation, type, messageId, returnIdentifiers_ ? identifier : std::nullopt};
  // Type and message are not compared: a conversation found by name and again in a message keeps
  // the first find.
  const auto isSame = [&](const Match& other) {
    return other.conversation == match.conversation && other.identifier == match.identifier;
  };
  if (!isFull() && std::ranges::none_of(matches_, isSame)) matches_.push_back(std::move(match));
}

void SearchConversationResults::toJson(yul::json::Array& elements) const {
  for (const auto& match : matches_) {
    elements.addObject()
        .add("conversationUri", match.conversation)
        .add("type", yul::yul_im::nameOf(match.type))
        .addOptional("messageId", match.messageId)
        .addOptional("identifier", match.identifier);
  }
}

void SearchProvider::search(const std::string& text, std::optional<std::uint32_t> suggestedMaximum,
                            SearchConversationResults& results) const {
  // Clears the finds of an earlier search even if this text is refused below.
  results.reset(0);
  if (std::size_t pos = 0; text.empty() || yul::string::utf8::decodeNext(text, pos) < 0) {
    YUL_LOG(4) << className << ": Search string=*omitted* (size=" << text.size()
               << ") is too short; returning empty result set";
    return;
  }
  auto maximum = suggestedMaximum.value_or(defaultMaximum);
  if (maximum > highestMaximum) {
    YUL_LOG(4) << className << ": Search suggestedMaxResults=" << maximum << " is too big; using "
               << highestMaximum << " instead";
    maximum = highestMaximum;
  }
  results.reset(maximum);

  // A function may find again what others of its family have found, but nothing of the other's.
  std::uint32_t coreUris = 0, groupUris = 0;
  for (const auto& entry : table_) {
    const auto type = entry.first;
    auto& own = isOfGroups(type) ? groupUris : coreUris;
    const auto other = isOfGroups(type) ? coreUris : groupUris;
    try {
      // With a maximum of 50 and 20 chats found, a group function may look for 30. A further chat
      // function gets 50 minus the groups, since it may hit those 20 again. The subtraction can't
      // wrap, as the loop ends once the results are full.
      entry.second(text, maximum - other, [&](const auto& uri, const auto& id, const auto& who) {
        results.add(uri, type, id, who);
      });
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << className << ": Failed to run search function for type=" << type << ": "
                 << error.what();
      // What was found before the error stays; the remaining types aren't searched.
      break;
    }
    if (results.isFull()) break;
    own = results.size() - other;
    YUL_LOG(7) << className << ": Updated counts; max=" << maximum
               << "; results.size()=" << results.size() << "; coreUris=" << coreUris
               << "; groupUris=" << groupUris << "; searchType=" << type;
  }
  YUL_LOG(6) << className << ": Found " << results.size() << " results; max=" << maximum;
}

}  // namespace kmx::search
