// Storing messages of a chat with three peers, one received for each that is sent, beside the same
// inserts through SQLite's own calls. The argument is the number of messages in a transaction.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "runtime/db/transaction.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "testing/master_db.h"

namespace {

using kmx::data::Conversation;
using kmx::data::ConversationUri;
using kmx::data::Participant;
using kmx::data::TextMessage;
using kmx::data::User;

const std::string text = "Shall we meet at the usual place tonight? I'd be there at eight.";

struct Chat {
  Chat() {
    db.config().maxMessages = 1'000'000'000;
    db.reopen();
    db.run("insert into Users (UserId, Pin) values (1, '2a'), (2, '2b'), (3, '2c')");
    conversation.emplace(Conversation::createOwnConference(db, ConversationUri("c")));
    for (const auto id : {1, 2, 3}) conversation->addParticipant(User(db, id));
    local.emplace(Participant::loadByConversationAndUser(db, *conversation, User(db, 0)));
    peer.emplace(Participant::loadByConversationAndUser(db, *conversation, User(db, 1)));
  }

  testing_support::TestDb db;
  std::optional<Conversation> conversation;
  std::optional<Participant> local, peer;
};

void records(benchmark::State& state) {
  Chat chat;
  std::int32_t id = 0;
  for (auto _ : state) {
    yul::db::Transaction transaction(chat.db->database());
    for (auto i = state.range(0); i > 0; --i) {
      TextMessage(chat.db, *chat.conversation, ++id % 2 ? *chat.local : *chat.peer,
                  TextMessage::Type::Text, {.content = text, .externalId = id});
    }
    transaction.commit();
  }
  state.SetItemsProcessed(id);
}

void bareInserts(benchmark::State& state) {
  Chat chat;
  auto* db = chat.db->database().connection();
  const auto prepare = [&](const char* sql) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(db, sql, -1, &statement, nullptr)) state.SkipWithError(sql);
    return statement;
  };
  sqlite3_stmt* const statements[] = {
      prepare("begin"),
      prepare("insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State,"
              " Timestamp, Content, ExternalId, StateTransitionTime, Flags)"
              " values (?1, 1, ?2, 0, ?3, ?4, ?5, ?1, ?6, ?7)"),
      prepare("insert into RecipientStates select ?1, ParticipantId, 2, ?2, 0 from Participants"
              " where ConversationId = 1 and State = 0 and UserId != 0"),
      prepare("update Conversations set MessageCount = ?1, MessageOrdinal = ?1,"
              " MessageTimestamp = ?2 where ConversationId = 1"),
      prepare("commit"),
  };
  const auto [begin, message, recipients, summary, commit] = statements;
  const auto run = [&](sqlite3_stmt* statement) {
    if (sqlite3_step(statement) != SQLITE_DONE) state.SkipWithError(sqlite3_errmsg(db));
    sqlite3_reset(statement);
  };
  std::int32_t id = 0;
  for (auto _ : state) {
    run(begin);
    for (auto i = state.range(0); i > 0; --i) {
      const bool outbound = ++id % 2;
      const auto now = time(nullptr);
      sqlite3_bind_int64(message, 1, id);
      sqlite3_bind_int64(message, 2, outbound ? chat.local->id : chat.peer->id);
      sqlite3_bind_int(message, 3, outbound ? 2 : 4);
      sqlite3_bind_int64(message, 4, now);
      sqlite3_bind_text(message, 5, text.data(), text.size(), SQLITE_STATIC);
      outbound ? sqlite3_bind_int64(message, 6, now * 1000) : sqlite3_bind_null(message, 6);
      sqlite3_bind_int(message, 7, !outbound);
      run(message);
      if (outbound) {
        sqlite3_bind_int64(recipients, 1, sqlite3_last_insert_rowid(db));
        sqlite3_bind_int64(recipients, 2, now);
        run(recipients);
      }
      sqlite3_bind_int(summary, 1, id);
      sqlite3_bind_int64(summary, 2, now);
      run(summary);
    }
    run(commit);
  }
  state.SetItemsProcessed(id);
  for (auto* statement : statements) sqlite3_finalize(statement);
}

BENCHMARK(records)->Arg(1)->Arg(1000);
BENCHMARK(bareInserts)->Arg(1)->Arg(1000);

}  // namespace
