// How chats go, or only their messages.

#include "runtime/db/sqlite3.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/messages/conversations/conversation.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;

namespace {

constexpr std::string_view className = "kmx::data::Conversation";

}  // namespace

// Hiding keeps the row and its messages. With both names null, loadById reports not_found unless
// told otherwise, and removeAllHidden can pick the chat up later. An id without a row changes
// nothing and still gives true.
bool Conversation::hide(MasterDb& db, std::int64_t id) {
  return succeeds(className, ": Error hiding Conversation id=" + std::to_string(id) + ": ", [&] {
    db::Transaction transaction(db);
    Query(db, "update Conversations set UriId = null, ExternalId = null where ConversationId = @id")
        .bind("@id", id)
        .run();
    // Nobody can read them any more, so they would count as new for ever.
    Query(db,
          "update TextMessages set State = 5 where ConversationId = @id and Flags & 1"
          " and State != 5")
        .bind("@id", id)
        .run();
    transaction.commit();
  });
}

// Everything needed from the chat is read before its row goes: the key names, the URI and the
// members. The caller's outputs are filled after the commit, so a failed removal reports neither
// users nor a URI.
bool Conversation::remove(MasterDb& db, std::int64_t id, std::vector<RemovedUser>& removedUsers,
                          ConversationUri* removed) {
  return succeeds(className, ": Error removing Conversation id=" + std::to_string(id) + ": ", [&] {
    const yul::db::LargeCache cache;
    db::Transaction transaction(db);
    // The flag lets hidden chats through. removeAllHidden passes just such ids, which a plain
    // loadById refuses with not_found.
    const auto conversation = loadById(db, id, true);
    // Must come before the delete, which takes the Participants rows along. User 0, the local one,
    // is no candidate for removal.
    const auto users =
        Query(db, "select UserId from Participants where ConversationId = @id and UserId != 0")
            .bind("@id", id)
            .column<std::int64_t>();
    Query(db, "delete from Conversations where ConversationId = @id").bind("@id", id).run();
    // A key that can't be removed is logged and doesn't stop the removal of the chat.
    try {
      db.keyStore().remove(conversation.keyName());
      if (conversation.has(Protected)) {
        for (const auto userId : users) {
          db.keyStore().remove(conversation.prv_memberKeyName(userId));
        }
      }
    } catch (const yul::crypto::crypto_error& e) {
      YUL_LOG(3) << conversation << ": Failed to remove the conversation's key: " << e.what();
    }
    std::vector<RemovedUser> unreferenced;
    // Runs after the delete, as until then the chat's own participant rows would still refer to
    // these users.
    for (const auto userId : users) {
      if (auto user = User::removeIfUnreferenced(db, userId)) unreferenced.push_back(*user);
    }
    transaction.commit();
    removedUsers.insert(removedUsers.end(), unreferenced.begin(), unreferenced.end());
    if (removed) *removed = conversation.uri;
  });
}

// The conversation itself stays. Messages and counter change in one transaction, so the count
// can't disagree with the rows.
bool Conversation::clearHistory(MasterDb& db, std::int64_t id) {
  const auto text = ": Error clearing history of Conversation id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    const yul::db::LargeCache cache;
    db::Transaction transaction(db);
    Query(db, "delete from TextMessages where ConversationId = @id").bind("@id", id).run();
    Query(db, "update Conversations set MessageCount = 0 where ConversationId = @id")
        .bind("@id", id)
        .run();
    transaction.commit();
  });
}

bool Conversation::clearAllHistory(MasterDb& db, std::vector<Conversation>& conversations) {
  conversations.clear();
  return succeeds(className, ": Error clearing history of all Conversations: ", [&] {
    const yul::db::LargeCache cache;
    db::Transaction transaction(db);
    Query(db, "delete from TextMessages").run();
    Query(db, "update Conversations set MessageCount = 0").run();
    // Read after the update and inside the transaction, so the records reflect the cleared state.
    Query rows(db, baseSelect);
    while (rows.next()) conversations.emplace_back(db).read(rows);
    transaction.commit();
  });
}

// The ids are collected first, so no query on Conversations is open while rows are deleted from
// it. If that query fails, the list stays empty and the second step removes nothing. A false from
// remove doesn't end the loop.
void Conversation::removeAllHidden(MasterDb& db, std::vector<RemovedUser>& removedUsers) {
  std::vector<std::int64_t> ids;
  succeeds(className, ": Error retrieving hidden Conversations: ", [&] {
    ids = Query(db,
                "select ConversationId from Conversations"
                " where UriId is null and ExternalId is null and not (Flags & 16)")
              .column<std::int64_t>();
  });
  succeeds(className, ": Error removing hidden Conversations: ", [&] {
    db::Transaction transaction(db);  // each wait for the disk would be felt
    // remove fills its list after its own commit, but the outer transaction can still fail. Hence
    // the users gather here and reach the caller after the last commit.
    std::vector<RemovedUser> users;
    for (const auto id : ids) remove(db, id, users);
    transaction.commit();
    removedUsers.insert(removedUsers.end(), users.begin(), users.end());
  });
}

}  // namespace kmx::data
