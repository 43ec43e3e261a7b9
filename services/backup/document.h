#pragma once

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
//    "conversations": [{"conference", "externalId", "ownerId", "invitorId",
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
};

// Merges a document into the database, and shows what is new. The function gives the next piece,
// and returns whether more follow. A bad user, chat or message is skipped. What is no document
// throws; all that came before that place stays.
void readDocument(const Destination& destination,
                  const std::function<bool(std::string& piece)>& read);

}  // namespace kmx::core::backup
