/*
 * Tests the master database through its life on disk: making it, opening it again, refusing a bad
 * configuration, wiping it, and rescuing a file with a damaged table. Most tests close and reopen
 * one TestDb and compare what the file or its tables hold before and after. The last test runs
 * thousands of random changes and compares the counts that triggers keep with counts taken afresh
 * from the tables.
 */
#include "store/master_db.h"

#include <gmock/gmock.h>

#include <random>

#include "runtime/db/errors.h"
#include "runtime/text/files.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/endpoint_db.h"
#include "store/master_scripts.h"
#include "store/people/contact_list_request.h"
#include "store/query.h"
#include "testing/master_db.h"

namespace kmx::db {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::schemaHashes;
using testing_support::TestDb;

// To be called when the database is closed, since SQLite may hold changes outside the main file
// until then. A file that can't be read fails the test but doesn't stop it.
std::string contents(const std::filesystem::path& file) {
  std::string bytes;
  EXPECT_TRUE(yul::string::readFile(file, bytes));
  return bytes;
}

// Opening a database that is up to date must not write to it: the file is compared byte by byte,
// once without and once with encryption.
TEST(MasterDb, OpensAgainWithoutAnyChange) {
  for (const std::string key : {"", "secret"}) {
    SCOPED_TRACE("key=" + key);
    TestDb db(key);
    EXPECT_TRUE(db->isNew());
    // The version is the number of scripts: 43 for the schema and the empty entries after it, and
    // two changes. A further script makes it 46, here and after the reopening.
    EXPECT_EQ(db->database().userVersion(), 45);
    // The schema makes 81 tables and the script of version 45 adds WaitingPackets. Tables that
    // SQLite makes for itself, such as sqlite_sequence for autoincrement, aren't counted.
    EXPECT_EQ(db.value("select count(*) from sqlite_master where type = 'table' and"
                       " name not like 'sqlite%' and name != '_schema_'"),
              "82");
    // A copy of the path, as the database it comes from is gone after close.
    const auto file = db->database().file();
    EXPECT_EQ(file.filename(), key.empty() ? "master.db" : "master.enc");
    db.close();
    const auto before = contents(file);
    // A plain SQLite file begins with this text. In an encrypted one even the header must be
    // unreadable.
    EXPECT_EQ(before.starts_with("SQLite format 3"), key.empty());

    db.reopen();
    EXPECT_FALSE(db->isNew());
    EXPECT_EQ(db->database().userVersion(), 45);
    db.close();
    // Compared within EXPECT_TRUE, so that a failure doesn't print two whole database files.
    EXPECT_TRUE(contents(file) == before);
  }
}

// Guards the rule that a released script stays as it is: a single changed byte gives another hash.
// A new script adds a hash at the end of the list; the ones before it must not change.
TEST(MasterDb, KeepsTheScriptsOfItsReleases) {
  EXPECT_THAT(schemaHashes(masterScripts(), 43),
              ElementsAre("5f629f15190dfde6082cea4b6fe2b89a44878d76",
                          "a081cbd6daf84ea226a0de96d71f62a669fc82a5",
                          "9f3dfcb377e6753bd9b2b15de085b18c1b43af9e"));
  EXPECT_THAT(schemaHashes(EndpointDb::scripts()),
              ElementsAre("15c1cc137dc35a5ed96dc992999608d8c92b9dd5"));
}

// Each case spoils one setting and expects an error that names it. The error must not be the
// critical kind, or a mere mistake in the configuration would cost the user the database.
TEST(MasterDb, RefusesAConfigurationThatCantWork) {
  const struct {
    // A plain function pointer is enough, as the lambdas capture nothing.
    void (*spoil)(MasterDb::Config&);
    const char* text;
  } cases[] = {
      {[](auto& c) { c.maxParticipants = 0; }, "Invalid maxParticipants value"},
      {[](auto& c) { c.maxStickers = 0; }, "Invalid maxStickers value"},
      {[](auto& c) { c.maxStickerImages = 0; }, "Invalid maxStickerImages value"},
      {[](auto& c) { c.autoReceiveDirectory = ""; }, "Invalid autoReceiveDirectory value="},
      {[](auto& c) { c.avatarDirectory = "/dev/null"; }, "Invalid avatarDirectory value=/dev/null"},
  };
  TestDb db;
  // Restored before each case. Otherwise the first case's maxParticipants of 0 would stay, and
  // since that is checked first, the later cases would all report it.
  const auto good = db.config();
  for (const auto& [spoil, text] : cases) {
    db.config() = good;
    spoil(db.config());
    try {
      db.reopen();
      ADD_FAILURE() << "accepted: " << text;
    } catch (const yul::db::db_critical_error& e) {
      // Caught ahead of db_error, so that the critical kind can't pass for the error expected
      // below.
      ADD_FAILURE() << "the file would be deleted: " << e.what();
    } catch (const yul::db::db_error& e) {
      EXPECT_THAT(e.what(), HasSubstr(text));
    }
  }
}

// The keys are gone as soon as wipe returns, while the file stays until the database is closed.
TEST(MasterDb, WipesKeysAndFiles) {
  TestDb db;
  db->keyStore().store("name", "value");
  // Taken now, because the path can't be asked for once the database is closed.
  const auto file = db->database().file();
  db->wipe();
  std::string value;
  EXPECT_THROW(db->keyStore().load("name", value), yul::crypto::crypto_error);
  db.close();
  EXPECT_FALSE(std::filesystem::exists(file));
}

// Damages one table at a time in an encrypted file and checks what survives. The damage shows when
// the table is read, and the opening after that rescues the rest, computes the counts again and
// asks the server for the contacts.
TEST(MasterDb, KeepsWhatIsLeftOfADamagedFile) {
  // The table to damage and what must be left after the rescue. The numbers are text because the
  // queries give text.
  struct Loss {
    const char* table;
    // Rows expected in each table, with newTexts for the count of new messages. The local user,
    // whom the schema adds, is one of the users, so 3 means that nobody was lost.
    std::string users, contacts, chats, texts, newTexts;
    bool hasKeys;
  };
  // Losing Participants costs the messages too, as each must refer to a participant. Losing
  // DbKeyStore leaves no keys at all, since fewer than four key pair entries are dropped. Losing
  // Users gives a new database with the local user alone.
  for (const Loss& loss : {Loss{"TextMessages", "3", "1", "1", "0", "0", true},
                           Loss{"Participants", "3", "1", "1", "0", "0", true},
                           Loss{"Contacts", "3", "0", "1", "2", "1", true},
                           Loss{"ProfileEventFlags", "3", "1", "1", "2", "1", true},
                           Loss{"IdGenerator", "3", "1", "1", "2", "1", true},
                           Loss{"DbKeyStore", "3", "1", "1", "2", "1", false},
                           Loss{"Users", "1", "0", "0", "0", "0", false}}) {
    SCOPED_TRACE(loss.table);
    TestDb db("secret");
    // Chats and participants refer to each other, so the chat comes first and gets its owner once
    // the participant exists. Of the two messages the second alone is new, with Flags 1 and State
    // 4, so NewMessageCount is 1. MessageCount is given by hand, as no trigger keeps it.
    db.run(R"sql(
insert into Users (UserId, Pin) values (1, '2b000002'), (2, '2b000003');
insert into Contacts (UserId, CategoryId) values (1, 1);
insert into Conversations (ConversationId, Timestamp, MessageCount) values (1, 0, 2);
insert into Participants values (1, 1, 0, 0, 1, 0), (2, 1, 1, 0, 1, 0);
update Conversations set OwnerId = 1;
insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State, Timestamp, Content,
  Flags) values (1, 1, 1, 0, 1, 0, 'Hello', 0), (2, 1, 2, 0, 4, 0, 'Hi', 1);)sql");
    // Makes the four entries that the rescue takes for a whole set of keys.
    db->keyStore().generateKeyPairs();
    const auto file = db->database().file();
    // The file must be closed before it is damaged from outside.
    db.close();
    testing_support::damage(file, "secret", loss.table);

    // This opening succeeds in spite of the damage, which is noticed by the query below. That
    // query throws the critical error, and the next opening does the rescue.
    db.reopen();
    EXPECT_THROW(db.column("select * from " + std::string(loss.table)), yul::db::db_critical_error);
    db.reopen();
    const auto count = [&](const char* rows) {
      return db.value("select count(*) from " + std::string(rows));
    };
    EXPECT_EQ(count("Users"), loss.users);
    EXPECT_EQ(count("Contacts"), loss.contacts);
    EXPECT_EQ(count("Conversations"), loss.chats);
    EXPECT_EQ(count("TextMessages"), loss.texts);
    EXPECT_EQ(db.value("select NewMessageCount from ProfileEventFlags"), loss.newTexts);
    // Lists the chats whose count is wrong and expects none. Written this way it also holds when
    // no chat is left.
    EXPECT_EQ(
        db.column("select MessageCount from Conversations where MessageCount != " + loss.texts),
        std::vector<std::string>());
    // The table has one row again even when it was the one that got lost.
    EXPECT_EQ(count("IdGenerator"), "1");
    EXPECT_EQ(count("DbKeyStore"), loss.hasKeys ? "4" : "0");
    using data::ContactListRequest;
    const auto request = ContactListRequest::loadNextUnsent(*db);
    // The request to restore must be the first in line, ahead of those that waited before. A new
    // database has no contacts to restore and so must not have it; the first operand covers the
    // case of no request at all.
    EXPECT_EQ(request && request->type == ContactListRequest::Type::Restore, !db->isNew())
        << "the contacts come from the server's list";
  }
}

// The counts of what is new follow their tables whatever happens to these.
TEST(MasterDb, CountsWhatIsNewAfterAnyOrderOfChanges) {
  // One count in ProfileEventFlags, the table it follows, and the statements that change that
  // table.
  struct Table {
    const char* count;
    const char* name;
    // The condition under which a row counts, as the triggers state it. The test uses it to count
    // afresh.
    const char* isNew;
    // Statements on the row with the id, a number below 10; %n is 0 or 1.
    std::string insert;
    // The assignments alone, without a condition, so that they serve for one row as well as for
    // the whole table.
    std::string update;
    std::string id;
  };
  // The values are chosen so that rows move in and out of the count. For a message, %n 0 and %m 0
  // give State 4 and Flags 1, which is new; %n 1 gives State 5, and %m 1 gives Flags 2 without the
  // lowest bit, and neither of these counts.
  const Table tables[] = {
      {"NewMessageCount", "TextMessages", "Flags & 1 and State != 5",
       "into TextMessages (TextMessageId, Ordinal, ConversationId, ParticipantId, Type, State,"
       " Timestamp, Content, Flags) values (%id, %id, 1, 1, 0, 4 + %n, 0, '', 1 + %m)",
       "State = 4 + %n, Flags = 1 + %m", "TextMessageId"},
      {"NewUpdateCount", "RecentUpdates", "IsRead = 0",
       "into RecentUpdates (RecentUpdateId, Type, IsRead, Timestamp, FeedId)"
       " values (%id, 0, %n, 0, 'f%id')",
       "IsRead = %n", "RecentUpdateId"},
      {"NewSystemMessageCount", "SystemMessages", "IsRead = 0",
       "into SystemMessages (SystemMessageId, SourceId, Body, IsRead)"
       " values ('%id', 's%m', '', %n)",
       "IsRead = %n", "SystemMessageId"},
      {"NewInviteCount", "Invitations", "Direction = 1 and Status = 0 and IsRead = 0",
       "into Invitations (InvitationId, UserId, Pin, Cookie, Direction, Status, InviteMethod,"
       " IsRead, Timestamp) values (%id, 1, 'p', %id, 1, %m, 1, %n, 0)",
       "Status = %m, IsRead = %n", "InvitationId"},
      {"UnreadChannelNotificationCount", "ChannelNotifications", "Read = 0",
       "into ChannelNotifications (ChannelNotificationId, ChannelId, ChannelNotificationType,"
       " Count, Read, LastModifiedTime) values (%id, 1, 1, 1, %n, 0)",
       "Read = %n", "ChannelNotificationId"},
      {"NewChannelUpdateCount", "ChannelPosts", "IsNew = 1",
       "into ChannelPosts (ChannelPostId, ExternalId, ChannelDataId, Content, TimePosted,"
       " TimeUpdated, LikeCount, ReadCount, CommentCount, IsNew, IsRead, IsLiked, IsFlagged,"
       " ActiveConversationsCount) values (%id, 'x%id', 1, '', 0, 0, 0, 0, 0, %n, 0, 0, 0, 0)",
       "IsNew = %n", "ChannelPostId"},
  };
  TestDb db;
  // Runs before each step, because a step may have deleted these rows, and leaves those that exist
  // alone. The order follows the foreign keys: a participant needs its user and chat, a channel
  // its ChannelData.
  const auto addOwners = [&] {
    db.run(
        "insert or ignore into Users (UserId, Pin) values (1, 'p');"
        "insert or ignore into Conversations (ConversationId, Timestamp) values (1, 0);"
        "insert or ignore into Participants (ParticipantId, ConversationId, UserId, State,"
        " IsInitial, Timestamp) values (1, 1, 1, 0, 0, 0);"
        "insert or ignore into ChannelData (ChannelDataId, ExternalId, ChatEnabled, ShowMap,"
        " CommentsEnabled, Searchable, IsPrivate, ImageUrlIsDirty, IsFlagged, IsBlocked)"
        " values (1, 'c', 0, 0, 0, 0, 0, 0, 0, 0);"
        "insert or ignore into Channels (ChannelId, Status, IsSubscriber, HasNewPost,"
        " IsNewPushedChannel, IsFavourite, HideUpdate, NotificationsEnabled,"
        " CommentOnPostNotificationsEnabled) values (1, 0, 0, 0, 0, 0, 0, 0, 0);");
  };
  // With a fixed seed each run takes the same steps, so a failure can be repeated from its step
  // number. The remainder is taken by hand, because the results of the library's distributions may
  // differ between implementations.
  std::mt19937 random(7);
  const auto fill = [&](std::string sql) {
    const auto replace = [&](const std::string& key, const std::string& value) {
      // Searches from the start each time, which ends because the values are digits and can't
      // contain a key.
      for (auto at = sql.find(key); at != std::string::npos; at = sql.find(key)) {
        sql.replace(at, key.size(), value);
      }
    };
    // Drawn once for a statement, so each %id in it becomes the same number: with 7, the values of
    // a message begin 7, 7. Ten ids for 3000 steps make rows collide often.
    replace("%id", std::to_string(random() % 10));
    replace("%n", std::to_string(random() % 2));
    replace("%m", std::to_string(random() % 2));
    return sql;
  };
  for (int step = 0; step < 3000; ++step) {
    addOwners();
    const auto& table = tables[random() % std::size(tables)];
    const std::string name = table.name, where = " where " + table.id + " = %id";
    std::string sql;
    switch (random() % 8) {
      case 0:
        // Fails if the key is taken, and then must not have moved a count.
        sql = "insert " + table.insert;
        break;
      case 1:
        sql = "insert or ignore " + table.insert;
        break;
      case 2:
        // Removes the row in its way before inserting. The delete triggers fire for that row
        // because MasterDb turns recursive_triggers on; without that the count would be one too
        // high if the old row was new.
        sql = "insert or replace " + table.insert;
        break;
      case 3:
      // Two of the eight numbers lead here, so updating one row is twice as likely as each other
      // kind of step.
      case 4:
        sql = "update " + name + " set " + table.update + where;
        break;
      case 5:
        sql = "delete from " + name + where;
        break;
      case 6:
        // Changes all rows in one statement. The triggers run for each row and must count those
        // alone that cross the line.
        sql = "update " + name + " set " + table.update;
        break;
      case 7:  // what the rows belong to goes, and they with it
        // The rows that depend on these go by cascade, which must fire the delete triggers as
        // well. Channels goes before ChannelData, because it refers to it without a cascade.
        sql = random() % 2 ? "delete from Conversations"
                           : "delete from Channels; delete from ChannelData";
        break;
    }
    sql = fill(sql);
    try {
      db.run(sql);
    } catch (const yul::db::db_error&) {  // a key was there already: nothing may have changed
    }
    // All six counts are compared after each step, not just that of the table chosen, since a
    // cascade reaches others.
    for (const auto& each : tables) {
      // Ends the test at the first difference; a count that is off once would stay off and fail in
      // the steps that follow.
      ASSERT_EQ(db.value("select " + std::string(each.count) + " from ProfileEventFlags"),
                db.value("select count(*) from " + std::string(each.name) + " where " + each.isNew))
          << each.count << " after step " << step << ": " << sql;
    }
  }
}

}  // namespace
}  // namespace kmx::db
