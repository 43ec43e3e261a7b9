/*
 * Checks the rules of group chats on engines that run in one process and hand each other records.
 * A test builds records with the helpers, gives them to a member with tell, or lets a member act
 * with ask and passes the result on with carry, then compares what listed or the database shows.
 * Some tests write SQL or old tables straight into the database to set up states that the engine
 * wouldn't write itself. The fixture holds the members, the loop that drives their timers and one
 * fixed time.
 */
#include <gmock/gmock.h>

#include "groups/common/record_names.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/chat/chat_state_changes.h"
#include "groups/core/chat/chats_table_upgrade.h"
#include "groups/core/conversations/conversation_upgrades.h"
#include "groups/core/conversations/message_expiry.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/core/tasks/task_items.h"
#include "groups/core/tasks/task_lists.h"
#include "testing/captured_log.h"
#include "testing/groups_circle.h"
#include "testing/hex.h"
#include "testing/sqlite.h"

using testing::ElementsAre;
using testing_support::Circle;
using testing_support::TestEngine;

// What no screen can ask for: records in any order or of another program, and old databases.
namespace kgx::core {
namespace {

using database::Record;
using msg::kgxd::RecordMessage;
using Common = data::GroupMessage::Common;
using Texts = std::vector<std::string>;

constexpr std::uint32_t groupId = Circle::groupId;
constexpr std::uint64_t day = 86400000;

// The key is made from time and author, so calls with the same two give versions of one message,
// whatever their texts. An expiry of 0 sets none.
Common by(const TestEngine& author, std::uint64_t time, const std::string& text,
          std::uint64_t expiry = 0) {
  return {keys::message(time, author.pin), time, text, false, author.pin, {}, expiry};
}

RecordMessage text(const Common& common, const std::string& chat = "C") {
  return {tables::messagesOf(chat), data::GroupMessage(common).toRecord()};
}

// Sets the record's own time, which is separate from any time inside its key or content.
Record at(std::uint64_t time, Record record) {
  record.time = time;
  return record;
}

// Goes to conversation C in every case; the other conversations in these tests keep their defaults
// unless a message has its own expiry.
RecordMessage metadata(const char* key, const std::string& value, std::uint64_t time) {
  return {tables::metadataOf("IM:C"), at(time, {key, value})};
}

// Kind and text of each message.
Texts listed(TestEngine& engine, const std::string& chat = "C") {
  // Reads through the engine's own ordering, so hidden messages are left out. A conversation that
  // doesn't exist makes value() throw, which fails the test instead of passing for an empty list.
  ChatOrdering::Messages messages;
  engine->chats.ordering->listConversationMessages(
      engine->conversations.getConversation(groupId, chat).value(), messages);
  Texts texts;
  for (const auto& each : messages)
    texts.push_back(std::to_string(each->getKind()) + ' ' + each->common.text);
  // A plain text "mine" gives "1 mine"; a notice without text gives "6 " with the blank at its
  // end.
  return texts;
}

// Bypasses the engine, which therefore learns nothing of the change until it reads the rows again.
void run(TestEngine& engine, const std::string& sql) {
  testing_support::run(engine->db.database(), sql);
}

struct GroupChatRules : testing::Test, Circle {
  GroupChatRules() : Circle(true) {}
  // Has no limit of tries, so the condition must be one that the timers will bring about.
  void spinUntil(const std::function<bool()>& condition) {
    while (!condition()) loop.spin();
  }
  // Taken once per test, so that keys built from it at different places agree.
  const std::uint64_t now = utils::nowMs();
};

// Two records each of a quote and its recall arrive in all six orders, and each order is run
// twice, which makes twelve rounds.
TEST_F(GroupChatRules, ARecallWinsInAnyOrderOfItsRecords) {
  const data::GroupQuoteMessage quote(by(ann, now, "said"));
  data::GroupStateChangeMessage recall(by(ann, now, "gone"));
  // The key was made before this, so the recall still names the quote's message while being 2 ms
  // newer.
  recall.common.timestamp += 2;
  recall.common.state = Record::State::Recalled;
  // Which of the two is next; each order once with the contents first, once with the texts.
  int order[] = {0, 0, 1, 1}, round = 0;
  do {
    // A conversation of its own for each round, so that nothing is left from the round before.
    const std::string chat = std::to_string(++round);
    bool begun[2] = {};
    for (const int which : order) {
      const data::GroupMessage& message =
          which ? static_cast<const data::GroupMessage&>(recall) : quote;
      // In odd rounds the first record of a message is its text and the second its content: the
      // exchange gives false, then true, compared with 1. In even rounds it is compared with 0,
      // which turns them round.
      const bool isContent = std::exchange(begun[which], true) == round % 2;
      tell(ann, bob,
           {isContent ? RecordMessage{tables::contextsOf(chat), message.toRecord()}
                      : RecordMessage{tables::messagesOf(chat), message.toTextRecord()}});
    }
    EXPECT_THAT(listed(bob, chat), ElementsAre("9 gone")) << round;
  } while (round % 2 || std::next_permutation(std::begin(order), std::end(order)));
}

TEST_F(GroupChatRules, NobodyChangesAnothersMessageAndNonsenseChangesNothing) {
  Common common = by(ann, now, "mine");
  tell(cat, bob, {text(common)});  // passed on
  // The key stays that of the first message, with Ann as author, so this is an attempt by Cat to
  // replace Ann's text.
  common.timestamp += 5;
  common.text = "forged";
  tell(cat, bob,
       {text(common), metadata(keys::epoch, utils::toString(now + 9), now),
        metadata(keys::ttl, "0", now), metadata(keys::ttl, "soon", now + 1),
        RecordMessage{"IM:C", at(now, Record::ofBytes("1/2c000003", "x"))},
        RecordMessage{"IM:C", at(now, {"no slash", "x"})},
        RecordMessage{"Context:C", at(now, Record::ofBytes("2/2c000003", "\x05\x09"))},
        RecordMessage{"IMT:", at(now, {"2c000003", "I"})}});
  EXPECT_THAT(listed(bob), ElementsAre("1 mine"));
  // Neither "0" nor "soon" is taken as a lifetime, so the 30 days stand.
  EXPECT_EQ(bob->conversations.getConversation(groupId, "C")->ttl(), 30 * day);
  // Lifetimes are milliseconds in hexadecimal, so this asks for 1 ms and comes out as one day, the
  // shortest allowed. It also shows that Cat may change this setting, so the earlier values failed
  // by their content.
  tell(cat, bob, {metadata(keys::ttl, "1", now + 2)});
  EXPECT_EQ(bob->conversations.getConversation(groupId, "C")->ttl(), day);
}

TEST_F(GroupChatRules, AMessageFromTheFutureHidesNoLaterOne) {
  // Without this, Ann's message, dated a day back, would be older than Bob's joining.
  bob->db.updateRecord(groupId, tables::joinTime, at(1, {bob.pin.text(), ""}));  // long ago
  tell(cat, bob, {text(by(cat, now + 36500 * day, "ha"))});
  auto chat = bob->conversations.getConversation(groupId, "C").value();
  // Cat's message has set the notification; it is cleared so that the one found below can come
  // only from Ann's.
  bob->notifications.removeConversationSplat(group(bob), chat);
  tell(ann, bob, {text(by(ann, now - day, "urgent"))});  // Bob's phone was off
  EXPECT_TRUE(bob->db.getNotification(chat.uri(), groupId));
  const auto latest = [&] {
    return bob->conversations.getConversation(groupId, "C")->row().latestMessage;
  };
  // Cat's message is dated 36500 days ahead, yet Ann's, which arrived later, is the latest.
  EXPECT_EQ(latest(), "urgent");
  // Once Ann's message is deleted the summary is empty; it doesn't fall back to Cat's text.
  bob->chats.stateChanges->handleStateChangeRequest(chat.uri(), keys::message(now - day, ann.pin),
                                                    "", Record::State::Deleted, {});
  EXPECT_EQ(latest(), "");
}

// The largest 64-bit value keeps C for ever, while D and E have the default of 30 days. In D "old"
// is a day overdue and "nearly" falls due 600 ms after now; the messages named "goes" carry an
// expiry of now + 50 and need no lifetime of the conversation.
TEST_F(GroupChatRules, OneTimerGoesThroughAllConversations) {
  // Kept for ever, but one has its own expiry; and one that is older than a month.
  tell(ann, bob,
       {metadata(keys::ttl, "ffffffffffffffff", now), text(by(ann, now, "stays")),
        text(by(ann, now + 1, "goes", now + 50)), text(by(ann, now - 31 * day, "old"), "D"),
        text(by(ann, now - 30 * day + 600, "nearly"), "D"), text(by(ann, now, "new"), "D"),
        text(by(ann, now, "its own"), "E"), text(by(ann, now + 1, "goes", now + 50), "E")});
  bob->conversations.getOrCreateConversation(ann.pin, "IM:Empty", groupId);
  bob->db.updateConversationNextExpiry(groupId, "Empty", 0);  // as old databases have it
  bob->chats.ordering->startupResortConversations();
  // Cleared so that the count at the end covers only what the timer causes.
  bob.shown.clear();
  // Holds once nothing is due within a day: the next to expire are the new messages of D and E, in
  // 30 days.
  spinUntil([&] { return bob->db.getCombinedNextExpiry()->nextExpiry > now + day; });
  EXPECT_THAT(listed(bob), ElementsAre("1 stays"));
  // The two expired messages of D leave one notice between them, whereas those with their own
  // expiry leave none in C or E.
  EXPECT_THAT(listed(bob, "D"), ElementsAre("6 ", "1 new"));
  EXPECT_THAT(listed(bob, "E"), ElementsAre("1 its own"));
  EXPECT_LT(bob.shown.size(), 12u);
}

TEST_F(GroupChatRules, AFailureOfTheDatabaseIsNotTakenForSuccessOrEmptiness) {
  tell(ann, bob, {text(by(ann, now - 2 * day, "old")), text(by(ann, now, "new"))});
  EXPECT_THAT(listed(bob), ElementsAre("1 old", "1 new"));
  auto chat = bob->conversations.getConversation(groupId, "C").value();
  // Aborts any update of the Hidden column, so clearing fails while reading and other writes still
  // work.
  run(bob,
      "create trigger Jam before update of Hidden on Chats "
      "begin select raise(abort, 'jammed'); end");
  bob.shown.clear();
  {
    const testing_support::CapturedLog log(2);
    EXPECT_FALSE(bob->chats.stateChanges->handleClearConversationRequest(chat.uri(), now + day));
    EXPECT_THAT(log.text(),
                testing::HasSubstr("KGX::database::SharedDatabase::hideChatRecords: error: "));
  }
  // The user interface must not hear of a clearing that didn't happen.
  EXPECT_THAT(bob.shown, testing::IsEmpty());

  // The notice would take the place of the message that can't be read.
  run(bob, "update Chats set PinAuthor = 'x' where Message = 'new'");
  // With one day, "old", dated two days back, is overdue and "new" is not. The next expiry depends
  // on the lifetime, so it is worked out again after the change.
  chat.setTtl(day);
  chat.recalculateNextExpiry();
  bob->conversations.expiry->deleteExpiredMessages(chat, now);
  // Read by SQL because the engine can't parse the row with the broken author. One row means that
  // "old" is gone and no notice was written over "new".
  EXPECT_THAT(testing_support::column(bob->db.database(), "select Message from Chats"),
              ElementsAre("new"));
}

TEST_F(GroupChatRules, OldDatabasesGetTheirOrderAndLatestMessages) {
  // Taken before any message arrives, to be compared with the tag after the upgrade and the
  // restart.
  const auto tag = data::GroupConversation::constructConversationTag(bob->db, groupId, "C");
  tell(ann, bob, {text(by(ann, now - 2, "first")), text(by(ann, now - 1, "second"))});
  // Turns the order round: ids 1 and 2, say, become 4 and 3, so "second" would be listed first.
  run(bob, "update Chats set OrderId = 5 - OrderId");
  for (const char* flag :
       {special_records::forceChatResort, special_records::upgradeConversationsMessages}) {
    bob->db.setSpecialRecord(flag, "1");
  }
  bob->chats.ordering->forceChatResort();
  while (!bob->chats.ordering->startupResortConversations()) continue;
  // Emptied only after the sorting is done, so the text expected below must come from the upgrade
  // at the restart.
  run(bob, "update Conversations set LatestMessage = null");
  bob.restart();
  const auto chat = bob->conversations.getConversation(groupId, "C").value();
  EXPECT_EQ(chat.tag(), tag);
  EXPECT_EQ(chat.row().latestMessage, "second");
  EXPECT_THAT(listed(bob), ElementsAre("1 first", "1 second"));
}

TEST_F(GroupChatRules, TheProfileShortensTheLifeOfProtectedMessages) {
  tell(ann, bob, {text(by(ann, now - day, "old")), text(by(ann, now, "new"))});
  // The profile counts in seconds: 3600 is one hour, which the message from a day ago has passed
  // and the new one hasn't.
  bob->profile.protectedMessageExpiry = 3600;
  bob->conversations.expiry->updateProtectedExpiry();
  spinUntil([&] { return listed(bob) == Texts{"6 ", "1 new"}; });

  const auto chat = bob->conversations.getConversation(groupId, "C").value();
  bob.ask(R"({"groupMessageSend":{"message":"x","conversationMessagesUri":")" + chat.uri() +
          "\"}}");
  carry();
  const auto row =
      cat->db.getLatestChatRecord(cat->db.getConversationData(groupId, "C")->conversationId);
  // Cat's profile has no such setting, so the expiry must have travelled with Bob's message; 3600
  // s are 3600000 ms.
  EXPECT_EQ(row->expiry, row->time + 3600000);
}

TEST_F(GroupChatRules, MessagesOfOldVersionsMoveIntoTheTableOfChats) {
  auto& db = bob->db;
  bob->conversations.getOrCreateConversation(ann.pin, "IM:C", groupId);
  for (const char* table : {"IM:C", "Context:C", "#CHATORDER:C"}) db.createTable(groupId, table);
  // An old order record has no content: its key names the message and its time received holds the
  // place, here 1 to 120.
  const auto place = [&](const char* table, const std::string& key, std::uint64_t orderId) {
    Record record(key, "");
    record.timeReceived = orderId;
    db.createRecord(groupId, table, record);
  };
  // Odd numbers are plain texts in one table. Even ones are quotes, with the content in the
  // contexts and a text for it under the same key in the messages, so the upgrade has to settle on
  // the content.
  for (std::uint64_t i = 1; i <= 120; ++i) {
    const data::GroupQuoteMessage quote(by(ann, now + i, std::to_string(i)));
    db.createRecord(groupId, "IM:C", i % 2 ? text(quote.common).record : quote.toTextRecord());
    if (i % 2 == 0) db.createRecord(groupId, "Context:C", quote.toRecord());
    place("#CHATORDER:C", quote.common.recordKey, i);
  }
  // Hides places 1 to 117, which leaves 118, 119 and 120 to be listed.
  place("#IM:C", keys::hide, 117);
  db.createRecord(groupId, "Context:C", Record::ofBytes("1/2a000001", "\x03"));
  db.createRecord(groupId, "~Metadata:IM:C", at(1400000000000, {keys::ttl, "f731400"}));  // 3 days
  for (const char* flag : {special_records::upgradeChatsTable, special_records::upgradeConvTtl})
    db.setSpecialRecord(flag, "0");

  bob->conversations.upgrades->upgradeConvTtl();
  // The old value f731400 is 259200000 ms, three days; the upgrade raises it to 2592000000 ms, 30
  // days.
  EXPECT_EQ(*db.getRecord(groupId, "~Metadata:IM:C", keys::ttl)->text(), "9a7ec800");
  // Points at 119 and not at the last message, to show that the first step goes by this key.
  run(bob,
      "update Conversations set LatestMessageId = '" + keys::message(now + 119, ann.pin) + "'");
  bob->chats.upgrade->upgradeChatsTable();
  EXPECT_THAT(listed(bob), ElementsAre("1 119"));
  while (!bob->chats.upgrade->startupUpgradeChatsTable()) continue;
  EXPECT_THAT(listed(bob), ElementsAre("5 118", "1 119", "5 120"));
  // The remaining record is the unreadable one, and it keeps the old tables and the flag in place.
  EXPECT_EQ(db.getTableSize(groupId, "Context:C"), 1u);  // what can't be read waits

  db.deleteRecord(groupId, "Context:C", "1/2a000001");
  // The conversation was noted as stuck, in memory only, so a new engine is needed to try it
  // again.
  bob.restart();
  while (!bob->chats.upgrade->startupUpgradeChatsTable()) continue;
  std::string last;
  EXPECT_FALSE(bob->db.tableExists(groupId, "IM:C") ||
               bob->db.getSpecialRecord(special_records::upgradeChatsTable, last));
}

TEST_F(GroupChatRules, TasksOfOtherProgramsAreReadAndWrittenInOneForm) {
  // Each pair has the bytes as another program wrote them, then the bytes that this engine writes
  // after reading them.
  const std::pair<std::string, std::string> forms[] = {
      {"00 01 6e", "00 01 6e 0c 01 02"},
      {"ff", "00 00 01 01 03 0c 01 03"},  // only that it is done
      {"01 01 09 03 01 00 0c 01 00", "00 00 01 01 04 03 01 01"},
      {"0a 06 01 63 08 03 01 02 03 0e 01 78 09 01 61", "00 00 06 01 63 09 01 61 0c 01 02"},
      {"05 08 00 00 00 00 24 0c 84 00 04 08 00 00 00 00 00 00 03 e8",
       "00 00 04 08 00 00 00 00 00 00 03 e8 05 08 00 00 00 00 24 0c 84 00 0c 01 02"},
      // Born completed: by its creator, then.
      {"01 01 03 0d 04 2a 00 00 01",
       "00 00 01 01 03 02 01 02 0d 04 2a 00 00 01 0f 04 2a 00 00 01 0c 01 02"},
  };
  const auto task = [&](std::string id, const std::string& hex) {
    return RecordMessage{"Lists:L", at(now, Record::ofBytes(id, testing_support::fromHex(hex)))};
  };
  // Neither record becomes a task: the comparison at the end has room only for the six forms.
  tell(ann, bob, {task("0", "04 08 00"), RecordMessage{"Lists:L", at(now, {"00", "no bytes"})}});
  Texts expected, written;
  for (const auto& [theirs, ours] : forms) {
    expected.push_back(ours);
    // The ids run from 1 to 6, so that the listing follows the order of the forms.
    tell(ann, bob, {task(std::to_string(expected.size()), theirs)});
  }
  std::vector<data::GroupTaskItem> items;
  bob->tasks.items->listGroupTaskItems({&bob->db, groupId, "L"}, items);
  for (const auto& item : items)
    written.push_back(testing_support::toHex(*item.toRecord().bytes()));
  EXPECT_EQ(written, expected);
}

TEST_F(GroupChatRules, AnEditWinsOverWhatAFastClockHasWritten) {
  // The length is given because the bytes begin with a zero, at which a plain C string would end.
  // The record is dated a day ahead, as by a member whose clock is fast.
  const RecordMessage task{"Lists:L", at(now + day, Record::ofBytes("1", {"\0\1n", 3}))};
  for (auto* member : {&bob, &cat}) tell(ann, *member, {task});
  bob.ask(R"({"groupListItemEdit":
              {"groupListUri":"kgxpim://groupList/1-L","itemId":"1","itemName":"edited"}})");
  carry();
  // Cat already holds the record with the later date, so the edit must be stamped beyond it to
  // win; Bob's current time would not be enough.
  EXPECT_EQ(cat->tasks.items->getTaskItem({&cat->db, groupId, "L"}, "1")->content.name, "edited");
}

}  // namespace
}  // namespace kgx::core
