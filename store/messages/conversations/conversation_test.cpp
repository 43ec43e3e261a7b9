/*
 * Exercises chats, their members and the searches against a real test database. Each test starts
 * from the same three users, makes chats through the public functions and then checks returned
 * records, thrown exceptions and row counts. Some tests change a limit in the configuration and
 * reopen the database before going on. The last one looks at how the queries ran rather than at
 * what they returned.
 */
#include "store/messages/conversations/conversation.h"

#include <gmock/gmock.h>

#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "security/key_store/key_store_manager.h"
#include "store/messages/conversations/conversation_search.h"
#include "store/query.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using yul::db::db_error;

// The same pins as those of users 1, 2 and 3 in the fixture's rows.
const Pin a("2a000001"), b("2b000002"), c("2c000003");

// Built anew for each test, so no rows carry over. Ann and Bob are contacts and Cy isn't, on which
// the tests about strangers depend. The underscore in Ann's name is there to be searched for.
class Conversations : public testing::Test {
 protected:
  Conversations() {
    db.run(
        "insert into Users (UserId, Pin, DisplayName) values (1, '2a000001', 'Ann_'),"
        " (2, '2b000002', 'Bob'), (3, '2c000003', 'Cy');"
        "insert into Contacts (ContactId, UserId, CategoryId) values (1, 1, 1), (2, 2, 1);");
  }
  User user(std::int64_t id) { return User(db, id); }
  std::int64_t count(const std::string& table) {
    return std::stoll(db.value("select count(*) from " + table));
  }
  // Ordinals count through all chats: the third message of a test gets 3, whichever chat it is in.
  // If the user isn't a member of the chat, the select finds no participant and nothing is
  // inserted. The text becomes part of the SQL, so it mustn't contain a single quote.
  void addMessage(const Conversation& conversation, std::int64_t userId, const std::string& text) {
    const auto id = std::to_string(conversation.id);
    db.run(
        "insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State,"
        " Timestamp, Content, Flags) select (select count(*) + 1 from TextMessages), " +
        id + ", ParticipantId, 0, 4, 0, '" + text + "', 1 from Participants where UserId = " +
        std::to_string(userId) + " and ConversationId = " + id);
  }

  testing_support::TestDb db;
};

TEST_F(Conversations, AUserHasOneChat) {
  auto ann = user(1);
  Conversation first(db, ann, ConversationUri("c1"), nullptr);
  EXPECT_TRUE(first.isNew);
  EXPECT_EQ(first.isOwnedByLocalUser, true);
  EXPECT_EQ(first.added->size(), 1u);
  // No external id was given, so one of eight characters has been made up.
  EXPECT_EQ(first.externalId.size(), 8u);

  std::optional<ConversationUri> previous;
  // A second URI for the same user renames the chat instead of making another. The old URI comes
  // back through the last argument.
  Conversation again(db, ann, ConversationUri("c2"), &previous);
  EXPECT_EQ(again.id, first.id);
  EXPECT_TRUE(again.isAdded);
  EXPECT_EQ(previous, ConversationUri("c1"));

  // Nobody joins another's chat by its URI.
  auto bob = user(2);
  EXPECT_THROW(Conversation(db, bob, ConversationUri("c2")), db_error);
  // Ann and the local user; the refused attempt has left no row for Bob.
  EXPECT_EQ(count("Participants"), 2);

  // A hidden chat comes back under new names.
  EXPECT_TRUE(Conversation::hide(db, first.id));
  // The row still exists, but neither its id nor its user leads to it while it is hidden.
  EXPECT_THROW(Conversation::loadById(db, first.id), not_found);
  EXPECT_THROW(Conversation::loadOneToOneChat(db, ann), not_found);
  std::unique_ptr<Participant> party;
  const auto shown = Conversation::getOrCreateContactChat(db, ann, "EXTERNAL", party);
  // The same row is used again, so the messages it holds are still attached to it.
  EXPECT_EQ(shown.id, first.id);
  EXPECT_TRUE(shown.isShownAgain);
  EXPECT_EQ(party->user.id, 1);
  EXPECT_EQ(Conversation::loadByExternalId(db, "EXTERNAL", &ann).uri, shown.uri);
  // Knowing the external id isn't enough: the user given must belong to the chat.
  EXPECT_THROW(Conversation::loadByExternalId(db, "EXTERNAL", &bob), not_found);
  EXPECT_EQ(count("Conversations"), 1);
}

TEST_F(Conversations, StrangersAndBlockedChatsAreRefused) {
  auto cy = user(3);
  std::unique_ptr<Participant> party;
  // Cy has no Contacts row, and without the last argument a stranger gets no chat.
  EXPECT_THROW(Conversation::getOrCreateContactChat(db, cy, std::nullopt, party),
               Conversation::not_a_contact);
  // The prefix marks a private chat. An unknown one isn't created on the way, and this is reported
  // before the missing contact.
  EXPECT_THROW(Conversation::getOrCreateContactChat(db, cy, "PRV:ABCDEFGH", party),
               Conversation::private_chat_unknown);
  EXPECT_TRUE(Conversation::block(db, "BLOCKED"));
  // The block holds even where strangers are admitted by the last argument.
  EXPECT_THROW(Conversation::getOrCreateContactChat(db, cy, "BLOCKED", party, true),
               Conversation::blocked);
  // Blocking and the refusals above have left no conversation behind.
  EXPECT_EQ(count("Conversations"), 0);
  EXPECT_NO_THROW(Conversation::getOrCreateContactChat(db, cy, "OTHER", party, true));

  // A chat's external id isn't for others to take.
  auto ann = user(1);
  EXPECT_THROW(Conversation::getOrCreateContactChat(db, ann, "OTHER", party), db_error);
  db.config().maxConversations = 1;
  db.reopen();
  // Cy's chat already fills the limit of 1, so Ann's first chat is refused and the count stays as
  // it was.
  EXPECT_THROW(Conversation::getOrCreateContactChat(db, ann, "MINE", party), db_error);
  EXPECT_EQ(count("Conversations"), 1);
}

TEST_F(Conversations, ConferencesAndPrivateChatsKnowTheirOwner) {
  auto ann = user(1), bob = user(2), local = user(0);
  Conversation::ParticipantRef invitor;
  const auto theirs = Conversation::createConference(db, "CONF", ann, &bob, invitor);
  // The invitor is the user who created the conference, Ann, and not Bob, who was passed as a
  // further member.
  EXPECT_EQ(invitor.get().user.id, 1);
  EXPECT_EQ(theirs.invitorId, invitor.get().id);
  EXPECT_EQ(theirs.isOwnedByLocalUser, false);
  EXPECT_TRUE(theirs.has(Conversation::Restricted));
  EXPECT_EQ(theirs.type(), Conversation::Type::Conference);
  auto mine = Conversation::createOwnConference(db, ConversationUri("mine"));
  EXPECT_EQ(Conversation::loadByUri(db, ConversationUri("mine")).isOwnedByLocalUser, true);
  // A conference from elsewhere needs an external id; an empty one is refused.
  EXPECT_THROW(Conversation::createConference(db, "", ann, nullptr, invitor), db_error);

  mine.setProtected(true);
  std::string key;
  // Protecting the chat has stored a key under its name. The record outlives the row, so the same
  // name can be asked for again after the removal.
  EXPECT_NO_THROW(db->keyStore().load(mine.keyName(), key));
  std::vector<RemovedUser> users;
  EXPECT_TRUE(Conversation::remove(db, mine.id, users));
  EXPECT_ANY_THROW(db->keyStore().load(mine.keyName(), key));

  const auto asked = Conversation::requestPrivate(db, ann, ConversationUri("p"));
  EXPECT_THAT(asked.externalId, testing::StartsWith("PRV:"));
  EXPECT_TRUE(Conversation::isPrivate(db, asked.id));
  // The URI is taken by the first request, and a second one doesn't fall back on the existing
  // chat.
  EXPECT_THROW(Conversation::requestPrivate(db, ann, ConversationUri("p")), db_error);
  const auto received = Conversation::receivePrivate(db, bob, "PRV:ABCDEFGH");
  EXPECT_EQ(received.isOwnedByLocalUser, false);
  // The update names the chat by id alone; updatePrivate fills in the URI, which is checked below.
  Conversation::PrivateUpdate stop{.id = received.id,
                                   .state = Conversation::PrivateState::Stopped,
                                   .stopReason = Conversation::PrivateStopReason::Declined};
  EXPECT_TRUE(Conversation::updatePrivate(db, stop));
  EXPECT_EQ(stop.uri, received.uri);

  // Neither of them is anybody's ordinary chat.
  EXPECT_THROW(Conversation::loadOneToOneChat(db, ann, true), not_found);
}

// The limit is compared with all rows of the conversation, the local user's included. With 3, the
// owner, Ann and Bob fill it.
TEST_F(Conversations, TheLimitOfMembersCountsEveryRow) {
  db.config().maxParticipants = 3;
  db.reopen();
  auto conference = Conversation::createOwnConference(db, ConversationUri("c"));
  EXPECT_TRUE(conference.addParticipant(user(1)));
  EXPECT_TRUE(conference.addParticipant(user(2)));
  // Bob's row is found before the members are counted, so a full conference doesn't throw here.
  // The result is false as his state stays the same.
  EXPECT_FALSE(conference.addParticipant(user(2)));  // nothing changed
  EXPECT_THROW(conference.addParticipant(user(3)), db_error);
  // wasActive tells the state before the call and stateChanged that the row was written.
  const auto left = conference.addParticipant(user(2), Participant::State::Left);
  EXPECT_TRUE(left.get().wasActive && left.get().stateChanged);
  // Bob has left, but his row remains and still takes a place.
  EXPECT_THROW(conference.addParticipant(user(3)), db_error);
  std::vector<Participant> active;
  EXPECT_TRUE(Participant::loadAllActive(db, conference.id, active));
  // Ann alone: Bob has left, and the local user isn't listed.
  EXPECT_EQ(active.size(), 1u);
}

// Cy is no contact and is in no other chat, so once this one goes nothing refers to him and his
// user is reported as removed.
TEST_F(Conversations, ARemovedChatTakesUsersThatNothingElseNames) {
  auto cy = user(3);
  std::unique_ptr<Participant> party;
  const auto chat = Conversation::getOrCreateContactChat(db, cy, std::nullopt, party, true);
  addMessage(chat, 3, "hi");
  EXPECT_EQ(db.value("select NewMessageCount from ProfileEventFlags"), "1");
  std::vector<RemovedUser> users;
  ConversationUri removed;
  EXPECT_TRUE(Conversation::remove(db, chat.id, users, &removed));
  EXPECT_THAT(users, ElementsAre(UserUri(3)));
  EXPECT_EQ(removed, chat.uri);
  // Messages and participants go with the conversation's row, and the count of new messages
  // follows.
  EXPECT_EQ(count("TextMessages") + count("Participants"), 0);
  EXPECT_EQ(db.value("select NewMessageCount from ProfileEventFlags"), "0");
  // There is no row to load any more, so the call fails before it deletes anything.
  EXPECT_FALSE(Conversation::remove(db, chat.id, users));
}

TEST_F(Conversations, ChangesOfTheInterfaceAreApplied) {
  auto ann = user(1);
  // The temporary is there for its effect: it leaves a chat with a known URI in the database.
  Conversation(db, ann, ConversationUri("c1"), nullptr);
  const ListRequest request{.db = db};
  EXPECT_TRUE(Conversation::applyChange(
      request, JsonReader(R"({"conversationUri":"kmxpim://conversation/c1","subject":"S",
                              "draft":{"message":"D","viewTime":5}})")));
  auto chat = Conversation::loadByUri(db, ConversationUri("c1"));
  EXPECT_EQ(chat.subject, "S");
  EXPECT_EQ(chat.draftMessage, "D");
  EXPECT_EQ(chat.draftViewTime, 5);
  // A subject changed through the interface is marked, besides being stored.
  EXPECT_TRUE(chat.has(Conversation::SubjectDirty));

  // The change is held apart from the record: add leaves chat as it was, and apply brings it up to
  // date.
  auto change = Conversation::MessageCountChange::add(chat, 7, 70, 3);
  EXPECT_EQ(chat.messageCount, 0u);  // until the caller has committed
  change.apply();
  EXPECT_EQ(chat.messageCount, 1u);
  EXPECT_EQ(Conversation::loadById(db, chat.id).messageOrdinal, 7u);
}

// The local user has a participant row in Ann's chat, yet this mustn't pass for a chat with
// himself.
TEST_F(Conversations, TheLocalUserHasNone) {
  std::unique_ptr<Participant> party;
  auto ann = user(1), self = user(0);
  Conversation::getOrCreateContactChat(db, ann, std::nullopt, party);
  EXPECT_THROW(Conversation::loadOneToOneChat(db, self), not_found);
  EXPECT_THROW(Conversation(db, self, std::nullopt, nullptr, nullptr), not_found);
}

// Two records of one chat are in play. The counter goes to 1 and the mute time to 95 behind the
// back of the older one, which then writes its subject.
TEST_F(Conversations, AnOlderRecordUndoesNeitherCounterNorMute) {
  std::unique_ptr<Participant> party;
  auto ann = user(1);
  auto older = Conversation::getOrCreateContactChat(db, ann, std::nullopt, party);
  EXPECT_EQ(Conversation::loadById(db, older.id).incrementProtectedCounter(), 1u);
  EXPECT_TRUE(Conversation::setMuteExpiryTime(db, older.uri, 95));
  EXPECT_FALSE(Conversation::setMuteExpiryTime(db, ConversationUri("none"), 95));
  older.setSubject("s", false);
  // 2 and not 1: the step starts from the stored value, not from the one this record was loaded
  // with.
  EXPECT_EQ(older.incrementProtectedCounter(), 2u);
  EXPECT_EQ(Conversation::loadById(db, older.id).muteExpiryTime, 95);
}

TEST_F(Conversations, SearchesFindTheNewestMatchBehindAnOlderMessage) {
  const auto write = [&](int userId, std::int64_t time, const char* text) {
    std::unique_ptr<Participant> party;
    auto other = user(userId);
    auto chat = Conversation::getOrCreateContactChat(db, other, std::nullopt, party);
    addMessage(chat, userId, text);
    // Must directly follow the insert, whose row id it relies on.
    db.run("update TextMessages set Timestamp = " + std::to_string(time) +
           " where TextMessageId = last_insert_rowid()");
    // Passes the time on to the conversation, whose timestamps bound the search.
    Conversation::MessageCountChange::add(chat, chat.messageOrdinal + 1, time, 0);
    return chat.uri.text();
  };
  const auto newest = write(1, 30, "match");
  write(2, 20, "match");
  // Ann's last message is now older than Bob's. Ordered by last messages, Bob's chat at 20 would
  // come before Ann's at 10 and end a search with limit 1 on the wrong match. The greatest time,
  // 30, puts Ann's first.
  write(1, 10, "restored");
  std::vector<std::string> found;
  searchMessage(db, "match", 1, [&](const auto& uri, auto&&...) { found.push_back(uri); });
  EXPECT_THAT(found, ElementsAre(newest));
}

TEST_F(Conversations, SearchesTakeTheTextAsItIs) {
  std::unique_ptr<Participant> party;
  auto ann = user(1), bob = user(2);
  auto first = Conversation::getOrCreateContactChat(db, ann, std::nullopt, party);
  auto second = Conversation::getOrCreateContactChat(db, bob, std::nullopt, party);
  first.setSubject("100%", false);
  addMessage(first, 1, "a_b");
  addMessage(second, 2, "axb");
  addMessage(second, 2, "a_b and more");

  std::vector<std::string> found;
  const auto collect = [&](const std::string& uri, const std::optional<std::string>& message,
                           const std::optional<std::string>& user) {
    // Each hit becomes "chat message user", with a dash for what is absent, so "2 3 -" is message
    // 3 in the second chat.
    found.push_back((uri == first.uri.text()    ? "1"
                     : uri == second.uri.text() ? "2"
                                                : "?") +
                    (" " + message.value_or("-") + " ") + user.value_or("-"));
  };
  const auto results = [&](auto search, const char* text) {
    found.clear();
    search(db, text, 10, collect);
    return found;
  };
  // An underscore stands for itself, so "axb" isn't found. The second chat answers with message 3,
  // not 2.
  EXPECT_THAT(results(searchMessage, "a_b"), testing::UnorderedElementsAre("1 1 -", "2 3 -"));
  EXPECT_THAT(results(searchSubject, "%"), ElementsAre("1 - -"));
  // Ann's name holds the underscore. Message 1 is her last in that chat, and the user's URI is
  // given as well.
  EXPECT_THAT(results(searchDisplayName, "_"), ElementsAre("1 1 kmxpim://user/id/1"));
  // A quote is matched like any other character and doesn't end the SQL string.
  EXPECT_THAT(results(searchDisplayName, "'"), ElementsAre());

  const char* const sameButForCase[][2] = {
      {"ÄRGER, Ÿ, Žena, Ș", "ärger, ÿ, žENA, ș"},
      {"ISPARTA İstanbul", "ısparta istanbul"},
      {"ΆΝΟΙΞΗ ΤΗΣ ΏΡΑΣ", "άνοιξη της ώρας"},
      {"Привет, Ёж; Їжак; Ғ", "привет, ёж; їжак; ғ"},
      {"Հայերեն", "հԱՅԵՐԵՆ"},
      {"Đường Ồ, ẞ", "đưỜng ồ, ß"},
  };
  // Each text is sought both as written and in the other case. A result counts once for each chat,
  // so one hit is right even as messages pile up in the first.
  for (const auto& [text, sought] : sameButForCase) {
    addMessage(first, 1, text);
    for (const auto* each : {text, sought}) {
      EXPECT_EQ(results(searchMessage, each).size(), 1u) << each;
    }
  }
  EXPECT_THAT(results(searchMessage, "×"), ElementsAre());
}

// With every message these run; with years of chats they must still find their rows by an index.
TEST_F(Conversations, WhatRunsForEachMessageUsesIndexes) {
  std::unique_ptr<Participant> party;
  auto ann = user(1);
  Conversation::getOrCreateContactChat(db, ann, "FIRST", party);
  db.reopen();  // what made the chat needn't count
  auto chat = Conversation::getOrCreateContactChat(db, ann, "SECOND", party);
  User::findOrCreate(db, {.regId = 1, .pin = a});
  Conversation::loadByExternalId(db, "SECOND", &ann);
  Conversation::loadByUri(db, chat.uri);
  Conversation::loadByUri(db, UserUri(1));
  Conversation::loadById(db, chat.id);
  bool found;
  Conversation::isProtectedByExternalId(db, "SECOND", found);
  Conversation::MessageCountChange::add(chat, 1, 1, 0).apply();
  std::vector<Participant> participants;
  std::vector<yul::yul_im::RecipientAddress> addresses;
  Participant::loadAllActive(db, chat.id, participants);
  Participant::loadResendable(db, 1, std::nullopt, participants);
  Participant::loadAddresses(db, chat.id, addresses, b);
  // Cy is in no chat here, so all the checks for references to him have to run.
  User::removeIfUnreferenced(db, 3);
  // Collected since the reopening. A query that is added to the path of each message belongs among
  // the calls above.
  EXPECT_THAT(db.scans(), testing::IsEmpty());
}

}  // namespace
}  // namespace kmx::data
