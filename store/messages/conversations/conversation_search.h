#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace kmx::db {
class MasterDb;
}

// Searches in what the user sees of chats.
namespace kmx::data {

// Takes the URI of a conversation in which the text was found, and the ordinal of a message and the
// URI of a user, where there are such.
using SearchConsumer =
    std::function<void(const std::string& conversation, const std::optional<std::string>& messageId,
                       const std::optional<std::string>& identifier)>;

void searchDisplayName(db::MasterDb& db, const std::string& text, std::uint32_t limit,
                       const SearchConsumer& consumer);
void searchSubject(db::MasterDb& db, const std::string& text, std::uint32_t limit,
                   const SearchConsumer& consumer);
void searchMessage(db::MasterDb& db, const std::string& text, std::uint32_t limit,
                   const SearchConsumer& consumer);

}  // namespace kmx::data
