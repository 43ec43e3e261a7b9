/*
 * Tests the stores behind one groups database through real SQL. Calls through `db->` go to the
 * code under test, while calls on `db` itself run plain SQL, to look at the rows that were written
 * or to set times and counts that would take minutes or years to come about. Sender puts a small
 * connection on top of the same store: `send` writes messages, `resumeSending` or the loop's timer
 * leads to `pro_retry`, and `passes` keeps how many messages each pass was given. A Sender must be
 * both enabled and connected before a pass happens.
 */
#include <gmock/gmock.h>

#include "groups/common/files.h"
#include "groups/common/message_context.h"
#include "groups/common/text.h"
#include "groups/storage/outbox/persisted_connection.h"
#include "runtime/io/async_loop.h"
#include "testing/captured_log.h"
#include "testing/groups_db.h"

using namespace kgx::database;
using namespace std::chrono_literals;
using kgx::data::GroupInvitation;
using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::TestGroupsDb;
using yul::pin::Pin;

namespace {

// GoogleTest builds one of these for each test, so no rows or numbers carry over, and the literal
// ids in the expectations can be counted from 1.
struct GroupStores : testing::Test {
  // Runs while `db` is still open, since members are destroyed after TearDown. A test whose own
  // expectations hold still fails here if anything is left in scans().
  void TearDown() override { EXPECT_THAT(db.scans(), IsEmpty()); }

  // Declared before `db`, so it is made before it and destroyed after it: the capture covers the
  // opening and closing of the database too.
  const testing_support::CapturedLog quiet{0};
  TestGroupsDb db;
};

// A PIN belongs to one registration at a time, and a report takes it if its time isn't older than
// the holder's. At 5, 11 has b. A report at 4 for 12 makes the contact but leaves it without the
// PIN. A report at 5 for 12 then wins the tie, and 11 keeps its row and name but loses the PIN.
TEST_F(GroupStores, TheNewestReportHoldsAPin) {
  const auto contacts = [&] {
    // A lost PIN or an absent name has to be stored as empty text. With a null in it the whole
    // concatenation would be null, and the expected `12::` couldn't come out.
    return db.column(
        "select RegistrationId || ':' || Pin || ':' || Name from KGXContacts order by 1");
  };
  const auto report = [&](std::int64_t id, std::uint64_t time, const char* pin,
                          std::optional<std::string> name = {}) {
    // A report without a name passes nullopt, which empties a name that was stored before: Cid is
    // gone after the second report for 12.
    db->createKGXContact(
        {.registrationId = id, .registrationIdTime = time, .pin = Pin(pin), .name = name});
  };
  report(11, 5, "b", "Bob");
  report(11, 4, "b", "older");  // changes nothing
  report(12, 4, "b", "Cid");    // comes without the PIN
  EXPECT_THAT(contacts(), ElementsAre("11:0000000b:Bob", "12::Cid"));
  report(12, 5, "b");
  // Registration id 0, the user's own PIN a and the user's own id 10 make no contact. PIN 0 counts
  // as no PIN, so 14 gets a row with just its name.
  report(0, 9, "c");
  report(13, 9, "a");  // the user's own
  report(10, 9, "d");
  report(14, 9, "0", "Dan");
  EXPECT_THAT(contacts(), ElementsAre("11::Bob", "12:0000000b:", "14::Dan"));

  // Giving a PIN to a known contact is the same contest: 11 takes b back with 7 against 5. The
  // user's own PIN is refused for 12. For 99, which has no contact, nothing is made and b stays
  // where it is.
  db->setKGXContactPin(11, Pin("b"), 7);
  db->setKGXContactPin(12, Pin("a"), 7);
  db->setKGXContactPin(99, Pin("b"), 7);
  EXPECT_THAT(contacts(), ElementsAre("11:0000000b:Bob", "12::", "14::Dan"));
  EXPECT_EQ(db->getKGXContact(Pin("b"))->registrationIdTime, 7u);
  EXPECT_EQ(db->getKGXContactId(12), 2u);
  EXPECT_TRUE(db->GroupsContactExists(12));
  EXPECT_FALSE(db->GroupsContactExists(99));

  // The self contact has to be number 1. That number went to 11, the first to be reported, so its
  // row is replaced while 12 and 14 keep theirs.
  EXPECT_TRUE(db->createKGXSelfContact());  // whoever was contact 1 goes
  EXPECT_EQ(db->getKGXContactById(1)->displayName, "Ann");
  EXPECT_THAT(contacts(), ElementsAre("10:0000000a:Ann", "12::", "14::Dan"));
  db->clearKGXContactsTable();
  // Clearing forgets the times as well as the rows: time 1 is accepted after a 7. The numbering
  // starts at 1 again too, which `autoincrement` doesn't do by itself after a delete.
  report(11, 1, "b");
  EXPECT_EQ(db->getKGXContactId(11), 1u);
  // Without a name the display name is the PIN, in capitals although the column holds it in lower
  // case.
  EXPECT_EQ(db->getKGXContact(std::int64_t{11})->displayName, "0000000B");

  // Also after one by a clock that was a year ahead.
  const std::uint64_t now = kgx::utils::nowMs(), hour = 3600000;
  // By the plain rule nobody could take b from 11 for a year. A holder whose time lies this far
  // ahead gives way to 12, although the time of 12 is the smaller one and itself an hour ahead.
  report(11, now + 365 * 24 * hour, "b");
  report(12, now + hour, "b");
  EXPECT_EQ(db->getKGXContact(Pin("b"))->registrationId, 12);
}

// Invitations from the user's own PIN, a, are the ones that were sent; those from b were received.
// Both kinds share a table, and a getter for one kind gives nothing for a row of the other.
TEST_F(GroupStores, KeepsInvitations) {
  GroupInvitation received{.invitationId = 42, .groupName = "Climbers~1234567"};
  received.inviterPin = Pin("b");
  // Given with its length because the secret starts with a zero byte: as a C string it would be
  // empty. The comparison further down shows that it comes back whole.
  received.sharedSecret = std::string("\0s", 2);
  received.invitee = kgx::utils::Uri(Pin("a"));
  received.timestamp = 1000;
  received.localSpekeKeys = {"public", "private"};
  received.isUnread = true;
  received.inviteeVanityPin = "VANITY";
  // A success also fills in `rowId`, which the lookups further down use.
  EXPECT_TRUE(db->addGroupInvitation(received));
  EXPECT_FALSE(db->addGroupInvitation(received));  // one of an id from each inviter

  GroupInvitation variant = received;
  variant.inviterPin = Pin("a");
  variant.variantId = 7;
  variant.timeToLive = 1;
  EXPECT_TRUE(db->addGroupInvitation(variant));
  // A variant is stored with its numbers moved: variantId 7 goes into InvitationId and the
  // original 42 into IsForRestore. Reading it by 42 and the invitee puts both back in place, while
  // a lookup by number alone finds it under 7.
  EXPECT_EQ(db.value("select InvitationId || ' ' || IsForRestore from GroupInvitations "
                     "where InviterPin = '0000000a'"),
            "7 42");
  const auto sent = db->getVariantGroupInvitationSent(42, received.invitee.text()).value();
  EXPECT_EQ(sent.invitationId, 42);
  EXPECT_EQ(sent.variantId, 7);
  EXPECT_FALSE(db->getGroupInvitationById(sent.rowId));  // isn't a received one
  EXPECT_FALSE(db->getGroupSentInvitationById(received.rowId));
  EXPECT_FALSE(db->getGroupInvitationByPin(Pin("a"), 7));
  EXPECT_TRUE(db->getGroupSentInvitation(7));

  auto read = db->getGroupInvitationByPin(Pin("b"), 42).value();
  EXPECT_EQ(read.sharedSecret, received.sharedSecret);
  EXPECT_EQ(read.localSpekeKeys, received.localSpekeKeys);
  EXPECT_EQ(read.localEncryptionKeys, std::nullopt);
  EXPECT_EQ(read.invitee, received.invitee);
  EXPECT_EQ(read.inviteeVanityPin, "VANITY");
  read.isForRestore = true;
  read.invitationId = 43;  // neither this nor the PIN is written again
  read.inviteeVanityPin = "OTHER";
  EXPECT_TRUE(db->updateGroupInvitation(read));
  EXPECT_EQ(db->getGroupInvitationById(received.rowId)->inviteeVanityPin, "VANITY");
  EXPECT_EQ(db->getGroupInvitationByGroupName("Climbers~1234567", true)->invitationId, 42);
  // The variant was copied with isUnread set, so two invitations were added as unread. The count
  // of 1 leaves out the one that was sent.
  EXPECT_EQ(db->getUnreadInviteCount(), 1u);

  // Looking at received ones also removes expired ones that were sent, once one has expired.
  std::vector<GroupInvitation> list;
  std::vector<kgx::data::GroupInvitationSent> sentList;
  // The variant has a life of 1 from time 1000 and expired long ago, but it is still listed:
  // nothing has removed it so far.
  EXPECT_TRUE(db->getSentInvitationRecords(sentList, false));
  EXPECT_EQ(sentList.size(), 1u);
  received.invitationId = 44;
  received.timeToLive = 1;
  // Three rows now: 42, which has no time to live, and 44 and the variant, both expired. Asking
  // for the received ones clears the two away, which leaves 42 in the list and in the table.
  EXPECT_TRUE(db->addGroupInvitation(received));
  EXPECT_TRUE(db->getReceivedGroupInvitations(list));
  EXPECT_EQ(list.size(), 1u);
  EXPECT_EQ(db.value("select count(*) from GroupInvitations"), "1");
  db.profile.setupState = "";
  // `list` comes in with one entry from the call before. The size of 1 shows that it isn't added
  // to, also with an empty setupState.
  EXPECT_TRUE(db->getReceivedGroupInvitations(list));
  EXPECT_EQ(list.size(), 1u);
  EXPECT_GT(db->generateInvitationId(), 1u);
}

TEST_F(GroupStores, SuggestsARetryForStalledRestores) {
  using State = kgx::data::GroupRestore::State;
  for (const auto& [id, state] : {std::pair("a", State::SharedGroupRecoveryRequestSent),
                                  std::pair("b", State::ProtectedGroupRequiresJoin),
                                  std::pair("c", State::NegotiatingReEntryWithDevice),
                                  std::pair("d", State::RecoverySuccessful)}) {
    // The id doubles as the unique name, so the lookup by unique name at the end can find c.
    EXPECT_TRUE(db->createGroupRestore(id, "name", id, state));
  }
  // The times are overwritten to fit the call below. At 200 with a stall duration of 100, the rows
  // at 100 have waited exactly that long, and c at 999 lies in the future.
  db.run(
      "update RestoreTable set TimeStamp = 100; "
      "update RestoreTable set TimeStamp = 999 where RestoreStatusId = 'c'");
  EXPECT_TRUE(db->resetAllStalledRestores(100, 200));
  // The first number is the stored value of State, so renumbering the enum would give the rows of
  // existing databases another meaning. The time of c, ahead of now, is brought back to 200; left
  // at 999, it couldn't have waited 100 before 1099. The other times stay.
  EXPECT_THAT(db.column("select RestoreState || ' ' || TimeStamp from RestoreTable"),
              ElementsAre("3 100", "1 100", "2 200", "5 100"));
  std::vector<kgx::data::GroupRestore> restores;
  EXPECT_TRUE(db->listRestorableGroups(restores));
  // Four were made; d, which has recovered, is left out.
  EXPECT_EQ(restores.size(), 3u);
  EXPECT_EQ(db->getGroupRestoreFromUniqueName("c")->restoreStatusId, "c");
}

TEST_F(GroupStores, KeepsWhatIsTheDevicesOwn) {
  std::string value;
  db->setSpecialRecord("IgnoreDelete_7", "1");
  db->setSpecialRecord("IgnoreDeleteX7", "2");
  // In a LIKE pattern an underscore matches any single character, so a prefix that isn't escaped
  // would delete IgnoreDeleteX7 along with IgnoreDelete_7.
  EXPECT_TRUE(db->deleteSpecialRecords("IgnoreDelete_"));
  EXPECT_FALSE(db->getSpecialRecord("IgnoreDelete_7", value));
  EXPECT_TRUE(db->getSpecialRecord("IgnoreDeleteX7", value));

  // A splat without a value is still stored: it exists, though its count reads as 0.
  EXPECT_TRUE(db->addGlobalSplat("UPDATES", std::nullopt));
  EXPECT_TRUE(db->hasGlobalSplat("UPDATES"));
  EXPECT_EQ(db->getGlobalSplatCount("UPDATES"), 0);

  std::uint64_t requested, answered;
  db->setMembershipRequest(7, "server", 1);
  db->setMembershipResponseTimestamp("server", 2);
  EXPECT_TRUE(db->getMembershipRequestTimestamps("server", requested, answered));
  EXPECT_EQ(answered, 2u);
  // A new request clears the old answer. The 2 belongs to the request made at 1, and would
  // otherwise pass for an answer to the one made at 3.
  db->setMembershipRequest(7, "server", 3);  // has no answer yet
  EXPECT_TRUE(db->getMembershipRequestTimestamps("server", requested, answered));
  EXPECT_EQ(answered, 0u);
  EXPECT_FALSE(db->getMembershipRequestTimestamps("other", requested, answered));

  // Coverage is kept by PIN, and its table has no group column, so the update names no group and
  // the 7 in the lookup needn't match anything.
  db->updateContactOutOfCoverage(Pin("b"), true, 5);
  EXPECT_EQ(db->getContactOutOfCoverage(7, Pin("b"))->timestamp, 5u);
  db->deleteContactOutOfCoverage();
  EXPECT_FALSE(db->getContactOutOfCoverage(7, Pin("b")));

  db->setGroupMemberQuestionable(7, Pin("b"), true, 5);
  db->setGroupMemberQuestionable(7, Pin("b"), true, kgx::utils::nowMs());  // keeps its time
  db->setGroupMemberQuestionable(7, Pin("c"), true, 0);
  EXPECT_THAT(db->getQuestionableGroupMembers(7, 0).pins(), ElementsAre(Pin("b"), Pin("c")));
  // The second argument is how long a member must have been questionable. b has been so since 5,
  // which is long ago. The 0 given for c doesn't count as long ago, so c fails the 1000. Had the
  // repeated mark moved the time of b to now, b would fail it too.
  EXPECT_THAT(db->getQuestionableGroupMembers(7, 1000).pins(), ElementsAre(Pin("b")));
  db->setGroupMemberQuestionable(7, Pin("b"), false, 0);
  EXPECT_FALSE(db->isGroupMemberQuestionable(7, Pin("b")));
}

TEST_F(GroupStores, HandsOutAStoredMessageTwice) {
  db->addIncomingMessage({Pin("b"), kgx::utils::DataBuffer(std::string("\0m", 2)), 77});
  db.run(
      "insert into IncomingKGXDMessages (Id, RemotePin, RetryCount, Value)"
      " values (1, '0000000b', -70000, '')");  // can't be read, and holds no other up
  // Each read hands the message out with the count from before, 0 and then 1, and raises the
  // stored one. The third read finds the limit reached and gives nothing.
  for (const unsigned handouts : {0u, 1u}) {
    std::vector<kgx::msg::MessageContext> messages;
    EXPECT_TRUE(db->getAllIncomingMessages(messages));
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].retryCount, handouts);
    EXPECT_EQ(messages[0].message.bytes(), std::string("\0m", 2));
  }
  std::vector<kgx::msg::MessageContext> messages;
  EXPECT_TRUE(db->getAllIncomingMessages(messages));
  EXPECT_TRUE(messages.empty());
  // The message has to be gone from the table, not just passed over, or it would stay there for
  // good.
  EXPECT_THAT(db.column("select 1 from IncomingKGXDMessages where Id = 77"), IsEmpty());
}

TEST_F(GroupStores, KeepsAnIconInItsFolder) {
  const auto id = db.addGroup("g");
  db->createTable(id, kgx::tables::settings);
  // The folders in a recorded path aren't followed. Its last part, kgxgroups.db, is kept and
  // placed in the folder named by the group's id; joined as it stands, the path would lead two
  // folders up and out of there.
  db->createRecord(id, kgx::tables::settings,
                   Record(kgx::keys::customGroupIconPath, "../../kgxgroups.db"));
  EXPECT_THAT(db->getCustomGroupIconPath(id),
              testing::EndsWith("/" + std::to_string(id) + "/kgxgroups.db"));
}

TEST(GroupFiles, AreDeletedWhateverIsLogged) {
  const testing_support::CapturedLog quiet{0};
  const testing_support::TempDir folder;
  // Takes the folder along with its contents, so the destructor of `folder` then meets a path that
  // is already gone.
  EXPECT_TRUE(kgx::utils::file::deleteAllFiles(folder.path()));
  EXPECT_FALSE(exists(folder.path()));
}

// A connection that keeps its messages in the store and, in place of a network, notes what each
// pass is given. Ids count from 1 in each Sender, so the tests can name messages by number. Type
// and id together are unique in the table, so a second Sender on the same database needs the first
// one's rows gone. With the default timeouts of zero an acknowledged message is done at once,
// while a sent one waits a minute.
struct Sender : PersistedConnection {
  Sender(yul::io::AsyncLoop& loop, PersistedInterface& store,
         std::chrono::milliseconds ackedRetryTimeout = {},
         std::chrono::milliseconds unsentRetryTimeout = {})
      : PersistedConnection(loop, store, "KGXD",
                            {.unsentRetryTimeout = unsentRetryTimeout,
                             .sentRetryTimeout = 1min,
                             .ackedRetryTimeout = ackedRetryTimeout,
                             .timeToLive = 1000s,
                             .maxSendRetries = 3,
                             .maxAckRetries = 3},
                            [id = 0]() mutable { return ++id; }) {}
  // The state is free to choose, so a test can start a message in the middle of its life, such as
  // Sent with a minute to go. The destinations are set but empty, which `pro_retry` expects to
  // find again, as distinct from none at all.
  void send(const std::string& state = "Initial", const std::string& key = "") {
    UnsentMessage message{.messageId = nextMessageId(), .messageType = messageType()};
    message.subtype = "KICK";
    message.data = "data";
    message.state = state;
    message.foreignKeyData = key;
    message.destinations.emplace();
    prv_scheduleMessage(message);
  }
  // One pass. The batch comes without its data, which lies in another table and is fetched for
  // each message. Marking a message Sent and moving its next send time takes it out of the
  // following pass; without that, the same ones would come again. The answer tells the base class
  // whether more is due.
  bool pro_retry() override {
    PersistedInterface::Messages due;
    const bool more = prv_getRetryMessages(due);
    passes.push_back(due.size());
    for (auto& message : due) {
      EXPECT_TRUE(prv_getUnsentMessageData(message));
      EXPECT_EQ(message.data, "data");
      EXPECT_TRUE(message.destinations && message.destinations->pins().empty());
      message.state = "Sent";
      prv_updateNextSendTime(message, false);
    }
    return more;
  }
  // The message must still be stored, or value() throws. With an acked timeout of zero, saving it
  // as Acked removes it.
  void acknowledge(std::uint32_t id) {
    auto message = prv_getUnsentMessage(id).value();
    message.state = "Acked";
    prv_updateNextSendTime(message, false);
  }

  std::vector<std::size_t> passes;
};

TEST_F(GroupStores, SendsWithAConnectionWhatWaitedForItOrForAWrongTime) {
  yul::io::AsyncLoop loop;
  Sender sender(loop, *db, {}, 2min);
  sender.enable();
  // 1 waits for a connection, and 2 is due in a minute. So is 3, until the SQL moves it
  // 31536000000 ms, a year, ahead.
  for (const char* state : {"LocalFail", "Sent", "Sent"}) sender.send(state);
  db.run("update UnsentMessages set NextSendTime = NextSendTime + 31536000000 where MessageId = 3");
  // Connecting brings forward 1, which waited for it, and 3, whose time is too far ahead to be
  // true: the one pass of two. 2 keeps its minute. Afterwards both are Sent with a minute to go,
  // so connecting again leads to no further pass.
  for (const bool connected : {true, true, false, true}) {
    sender.setConnected(connected);
    sender.resumeSending();
  }
  EXPECT_THAT(sender.passes, ElementsAre(2u));

  // By itself, too, when the time comes.
  db.run("update UnsentMessages set NextSendTime = 1");
  // Nothing calls resumeSending from here on, so the pass has to come from the loop's timer. 1, 2
  // and 3 have been due since time 1 and the new fourth is due in a minute, hence three. The
  // periodic check ends the run soon after the pass; five minutes is the limit in case it never
  // comes.
  sender.send("Sent");
  loop.schedulePeriodic([&] { return sender.passes.size() < 2 ? void() : loop.stop(); }, "stop",
                        10ms, false);
  loop.run(5min);
  EXPECT_THAT(sender.passes, ElementsAre(2u, 3u));
}

// The older have waited longer each time, and are due after the newer.
TEST_F(GroupStores, SendsAllThatIsDueWithoutAPause) {
  yul::io::AsyncLoop loop;
  Sender sender(loop, *db);
  for (int i = 0; i < 12; ++i) sender.send("Sent");
  // Message 1 gets the time 99 and message 12 the time 88, all long past, so ids and due times run
  // in opposite order. A pass takes at most five, so the twelve come as 5, 5 and 2.
  db.run("update UnsentMessages set NextSendTime = 100 - MessageId");
  sender.enable();
  sender.setConnected(true);
  for (int i = 0; i < 3; ++i) sender.resumeSending();
  EXPECT_THAT(sender.passes, ElementsAre(5u, 5u, 2u));
}

TEST_F(GroupStores, SendsAgainWhatIsDue) {
  const auto states = [&] { return db.column("select MessageId || State from UnsentMessages"); };
  yul::io::AsyncLoop loop;
  Sender sender(loop, *db);
  // 1 and 2 carry the key a, 3 to 6 the key b. These six make up the passes below, 5 and then 1; 7
  // and 8 are in neither.
  for (int i = 0; i < 6; ++i) sender.send("Initial", i < 2 ? "a" : "b");
  sender.send("Acked");    // is done
  sender.send("Unheard");  // of no state at all
  usleep(2000);            // due means earlier than now
  // First disabled, then enabled but without a connection: neither call may lead to a pass.
  sender.resumeSending();
  sender.enable();
  sender.resumeSending();
  EXPECT_THAT(sender.passes, IsEmpty());
  sender.setConnected(true);
  sender.resumeSending();
  EXPECT_THAT(sender.passes, ElementsAre(5u));
  sender.resumeSending();  // instead of the timer
  sender.resumeSending();  // the first is due in a minute
  EXPECT_THAT(sender.passes, ElementsAre(5u, 1u));

  // 3 goes because it is done, and 1 and 2 go by their key. Later, without a key, the subtype
  // alone decides: PING matches nothing, and KICK takes 4, 5 and 6.
  sender.acknowledge(3);
  sender.removeMessages("KICK", "a");
  EXPECT_THAT(states(), ElementsAre("4Sent", "5Sent", "6Sent"));
  sender.removeMessages("PING");
  sender.removeMessages("KICK");
  EXPECT_THAT(states(), IsEmpty());
  // The data has its own table, so each way of removing a message has to take its row there too.
  EXPECT_THAT(db.column("select 1 from UnsentMessagesData"), IsEmpty());

  // With a second to wait after the acknowledgement, an Acked message is kept, unlike 7 above. It
  // can have the id 1 again because the table is empty.
  Sender patient(loop, *db, 1s);
  patient.send("Acked");
  EXPECT_THAT(states(), ElementsAre("1Acked"));
}

}  // namespace
