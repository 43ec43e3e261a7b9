/*
 * Checks how messages are written, numbered, hidden, read and deleted, and how conversations are
 * labelled and updated, against a new database for each test. The fixture makes one group with two
 * conversations, and the tests address the first by its id, 1. Most rows go in through the stores;
 * plain SQL sets the columns that the helper leaves alone, such as TimeReceived, Expiry and
 * PinAuthor. After each test the fixture also requires that db.scans() is empty.
 */
#include <gmock/gmock.h>

#include "testing/captured_log.h"
#include "testing/groups_db.h"

using namespace kgx::database;
using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::TestGroupsDb;
using yul::pin::Pin;

namespace {

struct GroupChats : testing::Test {
  void SetUp() override {
    // This one has to be added first: it gets the id 1 that add() and the tests use, and "other"
    // gets 2.
    db->addConversation(group, "chat", "a label");
    db->addConversation(group, "other", "another");
  }
  void TearDown() override { EXPECT_THAT(db.scans(), IsEmpty()); }
  // Uses the key as the text too. An order id of 0 means that the message has no number yet. A key
  // that is already in the conversation fails the test, as the write is an insert.
  void add(const std::string& key, std::uint64_t orderId, std::uint64_t time, bool hidden = false) {
    EXPECT_TRUE(db->writeChatRecord({.convId = 1,
                                     .key = key,
                                     .orderId = orderId,
                                     .message = key,
                                     .time = time,
                                     .hidden = hidden},
                                    false));
  }
  // Hidden messages are included. The key breaks ties between equal numbers, so the result is the
  // same on every run.
  std::vector<std::string> order() {
    return db.column("select Key || OrderId from Chats order by OrderId, Key");
  }
  static std::vector<std::string> keysOf(const ChatStore::Chats& chats) {
    std::vector<std::string> keys;
    for (const auto& chat : chats) keys.push_back(chat.key);
    return keys;
  }

  // The order of these members matters: the log is captured before the database opens and until
  // after it closes, and the group needs the database.
  const testing_support::CapturedLog quiet{0};
  TestGroupsDb db;
  const std::uint32_t group = db.addGroup("Climbers~1234567");
};

TEST_F(GroupChats, KeepsAMessageWithItsContext) {
  ChatRecord chat{.convId = 1, .key = "k", .orderId = 3, .type = 2, .message = "sticker"};
  // The length is given because the first byte is zero, where a plain literal would end.
  chat.contextData = std::string("\0\1", 2);
  chat.time = 5;
  chat.authorPin = chat.creatorPin = Pin("b");
  chat.creatorRegistrationId = -7;
  chat.state = Record::State::Recalled;
  chat.expiry = 9;
  chat.priority = 4;
  EXPECT_TRUE(db->writeChatRecord(chat, false));
  EXPECT_FALSE(db->writeChatRecord(chat, false));  // is there
  EXPECT_EQ(db->getChatRecord(1, "k"), chat);
  // With context data the record carries those bytes; without it, further down, the record carries
  // the message as text.
  EXPECT_EQ(*chat.toRecord().bytes(), *chat.contextData);

  chat.contextData.reset();
  // An update takes over the new text and drops the row in ChatData, but the order id stays 3, not
  // 8.
  chat.orderId = 8;
  chat.message = "text";
  EXPECT_TRUE(db->writeChatRecord(chat, true));
  chat.orderId = 3;  // stays
  EXPECT_EQ(db->getChatRecord(1, "k"), chat);
  EXPECT_EQ(*chat.toRecord().text(), "text");
  EXPECT_THAT(db.column("select 1 from ChatData"), IsEmpty());

  // A message without its content doesn't stay behind.
  chat.key = "of nobody";
  chat.contextData = "x";
  // With true the write is an update, and no row has this key.
  EXPECT_FALSE(db->writeChatRecord(chat, true));
  db->deleteConversations(group, "chat");
  EXPECT_THAT(db.column("select 1 from Chats"), IsEmpty());
}

TEST_F(GroupChats, NumbersMessagesInTheOrderOfTheirTimes) {
  EXPECT_EQ(db->sortUnsortedChatMessages(1), 0u);
  // Although hidden, it holds number 10, so the next ones start at 11. By their times 10, 20 and
  // 30, a, b and c get 11, 12 and 13.
  add("hidden", 10, 1, true);
  add("c", 0, 30);
  add("a", 0, 10);
  add("b", 0, 20);
  // The three messages without a number count already: 10 + 3 = 13.
  EXPECT_EQ(db->getLatestChatRecordId(1, true, false), 13u);
  EXPECT_EQ(db->sortUnsortedChatMessages(1), 13u);
  EXPECT_THAT(order(), ElementsAre("hidden10", "a11", "b12", "c13"));

  std::uint64_t firstChanged, placed;
  // Time 15 falls between a (10) and b (20). The message takes 12, b and c move up to 13 and 14,
  // and one message was placed. A second run changes nothing, which is reported as 0.
  add("late", 0, 15);
  EXPECT_TRUE(db->resortConversation(1, firstChanged, placed));
  EXPECT_EQ(firstChanged, 12u);
  EXPECT_EQ(placed, 1u);
  EXPECT_THAT(order(), ElementsAre("hidden10", "a11", "late12", "b13", "c14"));
  EXPECT_TRUE(db->resortConversation(1, firstChanged, placed));
  EXPECT_EQ(firstChanged, 0u);
}

// Numbers that already follow the times are kept as they are; they needn't start at 1.
TEST_F(GroupChats, ResortsAConversationThatHidesNothing) {
  add("a", 5, 1);
  add("b", 6, 2);
  std::uint64_t firstChanged, placed;
  EXPECT_TRUE(db->resortConversation(1, firstChanged, placed));
  EXPECT_EQ(firstChanged, 0u);
  EXPECT_THAT(order(), ElementsAre("a5", "b6"));
}

TEST_F(GroupChats, HidesWhatWasHere) {
  for (int i = 1; i <= 4; ++i) add(std::to_string(i), i, 10 * i);
  // Its time, 5, is below the limits of 10 and 30 used later, yet it stays visible because it has
  // no number.
  add("new", 0, 5);
  db.run("update Chats set TimeReceived = 100 where Key = '2'");  // came late
  db->hideChatRecords(1, 1);
  EXPECT_EQ(db->getAvailableChatRecordCount(1), 5u);
  db->hideChatRecords(1, 10);
  EXPECT_EQ(db->getAvailableChatRecordCount(1), 4u);
  // Message 3 has time 30 and is hidden. Message 2 was received at 100, but stands before it and
  // goes too.
  db->hideChatRecords(1, 30);  // with what stands before it
  EXPECT_THAT(db.column("select Key from Chats where Hidden = 0"), ElementsAre("4", "new"));
  EXPECT_EQ(db->getLatestChatRecordId(1, false, true), 3u);
  // The message without a number doesn't count as the lowest, and neither do the hidden ones.
  EXPECT_EQ(db->getLowestChatOrderId(1), 4u);
  EXPECT_EQ(db->getChatRecordCount(1), 5u);
}

TEST_F(GroupChats, ReadsMessages) {
  for (int i = 1; i <= 5; ++i) add(std::to_string(i), i, 10 * i, i == 2);
  db.run("update Chats set Type = 3 where Key = '4'");
  db.run("update Chats set Expiry = 70 where Key = '3'");
  const auto read = [&](auto&& get) {
    ChatStore::Chats chats;
    EXPECT_TRUE(get(chats));
    return keysOf(chats);
  };
  using Chats = ChatStore::Chats;
  // The limit is inclusive: 3 has time 30. Message 2 is hidden and left out.
  EXPECT_THAT(read([&](Chats& c) { return db->getChatRecords(c, 1, {.until = 30}); }),
              ElementsAre("1", "3"));
  EXPECT_THAT(read([&](Chats& c) {
                return db->getChatRecords(c, 1, {true, true});
              }),
              ElementsAre("4"));
  // Here the limit is exclusive, and the hidden message is included.
  EXPECT_THAT(read([&](Chats& c) { return db->getChatRecordsAfter(c, 1, 10); }),
              ElementsAre("2", "3", "4", "5"));
  // The result follows the order of the keys asked for; by order id, below, it follows the
  // numbers.
  EXPECT_THAT(read([&](Chats& c) {
                return db->getChatRecordsByKey(c, 1, {"5", "2", "x", "1"});
              }),
              ElementsAre("5", "1"));
  EXPECT_THAT(read([&](Chats& c) {
                return db->getChatRecordsByOrderId(c, 1, {5, 2, 1});
              }),
              ElementsAre("1", "5"));
  EXPECT_THAT(read([&](Chats& c) {
                return db->getChatRecordsByType(c, 1, {3, 7, 99});
              }),
              ElementsAre("4"));
  EXPECT_THAT(read([&](Chats& c) { return db->getChatRecordsByType(c, 1, {}); }), IsEmpty());
  EXPECT_EQ(db->getChatOrderId(1, "4"), 4u);
  EXPECT_EQ(db->getLowestChatOrderRecord(1)->key, "1");

  EXPECT_EQ(db->getEarliestChatTimestamp(1), 10u);
  EXPECT_EQ(db->getEarliestChatTimestamp(2), std::nullopt);
  EXPECT_EQ(db->getNextChatRecordExpiry(1), 70u);
  EXPECT_EQ(db->getChatRecordExpiryBefore(1, 70), std::nullopt);
  // The limit is exclusive, and the answer is the time of message 3, not its expiry of 70.
  EXPECT_EQ(db->getChatRecordExpiryBefore(1, 71), 30u);
  const Pin user("b");
  EXPECT_EQ(db->getLatestChatTime(1, user), 0u);
  // Removes the messages with times 10, 20 and 30, the hidden one among them; without a limit the
  // other two go as well.
  EXPECT_EQ(db->deleteExpiredChatRecords(1, 30), 3u);
  EXPECT_EQ(db->deleteExpiredChatRecords(1), 2u);

  add("old", 1, 300001);
  add("hidden", 2, 300002, true);
  // The answer is 300000 less than the latest time, but at least 0: time 50 gave 0, and 300002, of
  // a hidden message, gives 2. A newer message by the user doesn't change it.
  EXPECT_EQ(db->getLatestChatTime(1, user), 2u);
  EXPECT_EQ(db->getLatestChatRecord(1)->key, "old");
  add("new", 3, 300003);
  db.run("update Chats set PinAuthor = '0000000b' where Key = 'new'");
  EXPECT_EQ(db->getLatestChatTime(1, user), 2u);

  // One bad message never stops a list.
  db.run("update Chats set PinAuthor = 'x' where Key = 'old'");
  EXPECT_THAT(read([&](Chats& c) { return db->getChatRecords(c, 1, {}); }), ElementsAre("new"));
  EXPECT_EQ(db->getChatRecord(1, "old"), std::nullopt);
}

TEST_F(GroupChats, ReadsMessagesOfOldTables) {
  const auto messages = db->createTable(group, "IM:old"), order = db->createTable(group, "#o");
  const auto contexts = db->createTable(group, "Context:old");
  db->createRecord(group, messages, Record("a", "text"));
  db->createRecord(group, contexts, Record::ofBytes("b", "bytes"));
  Record place("b", "");
  place.timeReceived = 4;
  db->createRecord(group, order, place);
  ChatStore::OldChats chats;
  db->getOldChatRecords(chats, {group, messages, contexts, order}, "b");
  ASSERT_EQ(chats.size(), 1u);
  // The number of an old message is the timeReceived of the record with its key in the order
  // table.
  EXPECT_EQ(chats[0].second, 4u);
  db->getOldChatRecords(chats, {group, messages, contexts, order});
  // Reading adds to the list: the one from before, and now both a and b.
  EXPECT_EQ(chats.size(), 3u);
}

TEST_F(GroupChats, ConversationsHaveALabelOfTheirOwn) {
  EXPECT_FALSE(db->addConversation(group, "third", "a label"));
  EXPECT_FALSE(db->addConversation(group, "chat", "third"));
  EXPECT_TRUE(db->hasConversationUniqueLabel("a label"));
  EXPECT_EQ(db->makeGetter()(group, "chat"), "a label");
  EXPECT_EQ(db->makeIdGetter()("another"), (kgx::utils::ConversationName{group, "other"}));

  db->createTable(group, "IM:chat");
  db->createTable(group, "IM:new");
  std::vector<kgx::utils::ConversationName> unnamed;
  db->getConversationsWithoutUniqueLabel(unnamed);
  // "IM:chat" belongs to a conversation that has a label; the other table doesn't, and its name
  // comes back without the prefix.
  EXPECT_THAT(unnamed, ElementsAre(kgx::utils::ConversationName{group, "new"}));

  EXPECT_FALSE(db->getCombinedNextExpiry());
  EXPECT_EQ(db->getConversationNextExpiry(group, "missing"), kgx::forever);
  EXPECT_TRUE(db->updateConversationNextExpiry(group, "other", 0));
  EXPECT_EQ(db->getCombinedNextExpiry()->label, "another");
  EXPECT_FALSE(db->updateConversationTtl(99, 1));

  ConversationData data{.groupId = group, .name = "other"};
  data.latestMessage = "hi";
  EXPECT_TRUE(db->updateConversation(data));
  std::vector<ConversationData> read;
  db->readConversations(read, group, {"another", "missing"});
  ASSERT_EQ(read.size(), 1u);
  EXPECT_EQ(read[0].latestMessage, "hi");
  EXPECT_EQ(read[0].nextExpiry, 0u);  // stayed
  EXPECT_EQ(read[0].ttl, 2592000000u);
  db->readConversations(read);
  // One from the read before and the two of the fixture: the list isn't cleared, and the refused
  // conversations left nothing.
  EXPECT_EQ(read.size(), 3u);
}

}  // namespace
