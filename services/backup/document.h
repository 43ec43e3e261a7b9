#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}

// What a backup holds. It is never in memory as a whole.
//
//   {"users": [{"id", "regId", "pin", "displayName", …}],
//    "conversations": [{"conference", "externalId", "ownerId", "invitorId", "subject", "team",
//                       "users": [{"id", "active"}],
//                       "messages": [{"user", "type", "state", "timestamp", …}]}],
//    "systemMessages": [{"id", "source", "title", "body"}]}
//
// The order of the members counts. Ids of users hold within the document; 0 is its owner. Left out
// are protected, private and channel chats; files, pictures and stickers; and messages that are
// timed, recalled or deleted.
namespace kmx::core::backup {

inline constexpr char logName[] = "kmx::core::BackupManager";

// Throws db_error, and what the function throws.
void writeDocument(db::MasterDb& db, const std::function<void(std::string_view piece)>& write);

struct Destination {
  db::MasterDb& db;
  kmxds::MessageSender& ui;
  std::function<void()> onExpiringMessages;  // at the end, if any were stored
  std::int64_t restoredChats = 0;            // by a run that was ended: they are skipped
};

// Merges a document into the database, and shows what is new. The function gives the next piece,
// and returns whether more follow. A bad user, chat or message is skipped. Each chat is stored with
// their number so far, in data::DataBackup. What is no document throws, and all that came before
// that place stays; it also throws, at the end, when the database hasn't taken something.
void readDocument(const Destination& destination,
                  const std::function<bool(std::string& piece)>& read);

}  // namespace kmx::core::backup
