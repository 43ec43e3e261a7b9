/*
 * Runs one device in a small circle of members and checks which packets leave it, in plain and
 * protected groups. A Sender lets Ann write records through a sync queue; her packets gather in
 * ann.sent, and what isn't settled yet is read from her database. The tests play the relay with
 * carry(), tell() and report(), and restart her in between to see what goes again. sent() empties
 * the list as it turns packets into short texts, so raw packets have to be looked at first.
 */
#include <gmock/gmock.h>

#include "groups/common/record_names.h"
#include "groups/core/group/group_versions.h"
#include "groups/sync/sending/member_requests.h"
#include "groups/sync/sending/table_transfer.h"
#include "ports/relay/relay_clock.h"
#include "runtime/db/query.h"
#include "testing/groups_circle.h"

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing_support::Circle;

// What a device sends, to whom, and how often.
namespace kgx::sync {
namespace {

using namespace msg::kgxd;
using database::Record;
using Error = yul::hvx::DeliveryInfo::Error;
using Status = yul::hvx::DeliveryInfo::Status;
using Texts = std::vector<std::string>;

constexpr auto& table = tables::version;  // whose records are only stored

// Ann's side of it.
struct Sender : Circle {
  explicit Sender(bool isProtected, const std::string& settings = {})
      : Circle(isProtected, settings) {
    ann->groups.versions->updateKgxServiceVersion();  // or her next start would tell the members
    carry();
    ann.restart();  // so that her look for inactive members is due again
  }

  void write(const std::string& key, const hvx::SendOptions& options = {}) {
    auto queue = ann->syncSender.createSyncQueue(groupId);
    queue.add(table, {key, "v"});
    queue.addAllMembers();
    queue.sendOptions = options;
    queue.process();
  }
  // The datums of what she has sent since.
  Texts sent() {
    Texts texts;
    for (const auto& packet : std::exchange(ann.sent, {})) {
      for (const auto& datum : open(ann, packet)) {
        const auto* change = std::get_if<RecordMessage>(&datum);
        const auto* creation = std::get_if<CreateTableMessage>(&datum);
        // Indexed by the position of the datum's type in its variant, so the entries must keep
        // that order. Records and new tables are picked out before this lookup.
        const char* const names[] = {"ping", "all delivered", "hello", "", "members?"};
        texts.push_back(change     ? change->table + ' ' + change->record.key
                        : creation ? "new " + creation->table
                                   : names[datum.index()]);
      }
    }
    return texts;
  }
  std::vector<database::UnsentMessage> unsent() {
    std::vector<database::UnsentMessage> messages;
    ann->db.getUnsentMessages(unsent::kgxd, messages);
    return messages;
  }
  // Starts her again when all that is stored is due.
  void restartLater() {
    // A time of 1 is long past for every stored row, so none waits out its retry interval.
    yul::db::Query(ann->db.connection(), "update UnsentMessages set NextSendTime = 1").run();
    ann.sent.clear();
    ann.restart();
  }
};

// The records of 30000, 15000 and 20000 characters make 65000 together and take two messages, in
// the order they were added. The one of 42000 is left out without holding up the 20000 after it,
// and neither the settings record nor the key without a record reaches a packet.
TEST(GroupSending, FillsMessagesInOrderAndLeavesOutWhatIsNotForOthers) {
  Sender circle(false);
  auto queue = circle.ann->syncSender.createSyncQueue(Circle::groupId);
  for (const std::size_t size : {30000, 15000, 42000, 20000})
    queue.add(table, {std::to_string(size), std::string(size, 'x')}, OpType::Send);
  queue.add(tables::settings, {"local", ""});
  queue.addKey(table, "missing");
  queue.addAllMembers();
  queue.process();
  EXPECT_THAT(circle.ann.sent, SizeIs(2));
  EXPECT_THAT(circle.sent(), ElementsAre("Version 30000", "Version 15000", "Version 20000"));

  // The queue is used again without another addAllMembers(), so its destinations outlast
  // process(). Cat still gets this packet, although Ann's database no longer has Cat as a member
  // afterwards.
  queue.addKey(tables::groupMembers, circle.cat.pin.text());
  queue.process();
  EXPECT_THAT(circle.ann.sent.at(0).to, ElementsAre("2b000002", "2c000003"));
  EXPECT_THAT(circle.sent(), ElementsAre("~GroupMembers 2c000003", "all delivered"));
  EXPECT_FALSE(circle.ann->db.isMemberInGroup(Circle::groupId, circle.cat.pin));
}

TEST(GroupSending, WhatTheRelayHasNotAcknowledgedGoesAgainAfterAKill) {
  for (const bool isProtected : {false, true}) {
    // With this setting, a repetition is marked in the message where it may be.
    Sender circle(isProtected, "connections.ackedKGXDRetryTimeout=60000");
    circle.write("k");
    const auto first = circle.ann.sent.at(0);
    // Eight restarts are more than the five sendings after which a message is given up. They must
    // not use up those tries: NextSendTime isn't moved here, unlike in restartLater().
    for (int shortRuns = 0; shortRuns < 8; ++shortRuns) {
      circle.ann.sent.clear();
      circle.ann.restart();
      ASSERT_THAT(circle.ann.sent, SizeIs(1));
    }
    EXPECT_NE(circle.ann.sent.at(0).id, first.id);
    // A protected message is repeated byte for byte; in the plain group the mark makes the data
    // differ.
    EXPECT_EQ(circle.ann.sent.at(0).data == first.data, isProtected);
    circle.carry();
    EXPECT_TRUE(circle.cat->db.hasRecord(Circle::groupId, table, "k"));
    EXPECT_THAT(circle.unsent(), IsEmpty());
  }
}

// What waits at the relay brings the time of three weeks ago, and then runs through them.
TEST(GroupSending, GreetsEachGroupOnceAfterWeeksAway) {
  Sender circle(false);
  auto& ann = circle.ann;
  const auto key = ann->keyManager.getMemberKey(Circle::groupId, circle.bob.pin).value();
  for (int i = 1; i < 30; ++i) {
    const auto group = Circle::found(ann, "Team " + std::to_string(i), false);
    ann->keyManager.addPublicKeys(group.id(), circle.bob.pin, key.signingKey, key.encryptionKey);
  }
  ann->db.setSpecialRecord(special_records::lastPing, "0");
  ann.sent.clear();

  const testing_support::TempDir folder;
  yul::hvx::RelayClock clock(folder / "clock");
  constexpr int days = 21, quarterOfADay = 21600;
  // Four steps of 21600 seconds a day for 21 days are 84 steps, or 1814400 seconds. The clock
  // starts that far back, and the loop brings it up to the present, telling the core whenever
  // onMessage() reports a jump.
  auto time = static_cast<std::uint32_t>(utils::nowMs() / 1000) - 4 * days * quarterOfADay;
  clock.onMessage(time);
  ann.restart();
  for (int i = 0; i < 4 * days; ++i) {
    if (clock.onMessage(time += quarterOfADay)) ann->core.onTimeJumped();
  }
  std::map<std::string, int> times;
  for (const auto& packet : ann.sent) ++times[packet.data];
  EXPECT_GE(times.size(), 30u);
  EXPECT_THAT(times, testing::Each(testing::Pair(testing::_, 1)));
}

TEST(GroupSending, GivesUpAfterFiveTimes) {
  Sender circle(false);
  circle.write("k");
  // write() was the first sending, so the passes for 2 to 5 see one packet each and the pass for 6
  // sees none.
  for (int times = 2; times <= 6; ++times) {
    circle.restartLater();
    EXPECT_THAT(circle.ann.sent, SizeIs(times <= 5));
  }
  EXPECT_THAT(circle.unsent(), IsEmpty());
}

TEST(GroupSending, ReportsSettleAMessage) {
  Sender circle(false);
  auto& ann = circle.ann;
  ann->kgxd.enable(false);
  circle.write("k");
  EXPECT_THAT(ann.sent, IsEmpty());
  circle.restartLater();
  auto packet = ann.sent.at(0);
  for (const auto& [error, state] :
       {std::pair(Error::NotSent, "LocalFail"), std::pair(Error::Timeout, "RemoteFail")}) {
    ann.report(packet, Status::Error, error);
    EXPECT_EQ(circle.unsent().at(0).state, state);
  }
  // Narrowed to one member, the report of an invalid PIN takes just that one off the stored
  // destinations.
  packet.to = {"2b000002"};
  ann.report(packet, Status::Error, Error::InvalidPin);
  EXPECT_THAT(circle.unsent().at(0).destinations->pins(), ElementsAre(circle.cat.pin));
  // The acknowledgement settles the whole message, although packet.to still names 2b000002 alone.
  // Cat, for whom no delivery was reported, now has an out-of-coverage time.
  ann.report(packet, Status::Acked);
  EXPECT_THAT(circle.unsent(), IsEmpty());
  EXPECT_TRUE(ann->db.getOutOfCoverageTime(circle.cat.pin));
}

TEST(GroupSending, AListenerHearsOfDeliveriesAfterTheAcknowledgement) {
  Sender circle(false);
  Texts heard;
  circle.ann->kgxd.addDeliveryListener("OURS", [&](const utils::PinSet& pins, const auto& key) {
    heard.push_back(key + pins.pins().begin()->text());
  });
  circle.write("k", {.subtype = "OURS", .foreignKeyData = "to "});
  auto packet = circle.ann.sent.at(0);
  circle.ann.report(packet, Status::Acked);
  EXPECT_THAT(circle.unsent(), IsEmpty());
  // The store is already empty here, so the listener depends on the awaited messages that the
  // connection keeps in memory. Cat is reported twice but heard once, because the first report has
  // settled that delivery.
  for (const char* pin : {"2b000002", "2c000003", "2c000003"}) {
    packet.to = {pin};
    circle.ann.report(packet, Status::Delivered);
  }
  EXPECT_THAT(heard, ElementsAre("to 2b000002", "to 2c000003"));
  EXPECT_FALSE(circle.ann->db.getOutOfCoverageTime(circle.cat.pin));
}

TEST(GroupSending, AnAdminRemovesWhoIsAwayForTooLongAndOthersTakeOverFromAnAdmin) {
  Sender circle(false);
  // Out of coverage since time 1, far longer than is allowed. The next write therefore removes Cat
  // before it sends its own record, which then goes to Bob alone.
  circle.ann->db.updateContactOutOfCoverage(circle.cat.pin, true, 1);
  circle.write("k");
  EXPECT_THAT(circle.ann.sent.back().to, ElementsAre("2b000002"));
  EXPECT_THAT(circle.sent(), ElementsAre("~GroupMembers 2c000003", "all delivered", "Version k"));
  EXPECT_TRUE(circle.ann->db.hasRecord(Circle::groupId, tables::inactiveContacts, "2c000003"));

  auto& bob = circle.bob;
  bob->db.updateContactOutOfCoverage(circle.ann.pin, true, 1);
  bob->db.setGroupMemberQuestionable(Circle::groupId, circle.ann.pin, true, 1);
  // An interval of 0 can't hold the ping back, as the unsigned time since the last one is never
  // below 0. On the way Bob becomes an admin, while Ann stays a member but is left out of the last
  // packet.
  bob->syncSender.sendPingMessages(0);
  EXPECT_TRUE(Circle::group(bob).isAdmin());
  EXPECT_TRUE(bob->db.isMemberInGroup(Circle::groupId, circle.ann.pin));
  EXPECT_THAT(bob.sent.back().to, ElementsAre("2c000003"));
}

TEST(GroupSending, ANewMemberGetsEachRecordFromOneOfTheOthers) {
  Sender circle(true);
  auto& db = circle.ann->db;
  const Pin former("2f000006");
  db.setHelloCompleted(circle.bob.pin, Circle::groupId);
  db.addConversation(Circle::groupId, "chat", "label");
  const auto chat = db.getConversationData(Circle::groupId, "chat")->conversationId;
  // One record for each case: by the sender, by another member, by somebody outside the group, and
  // an old one by that same author. As the inviter Ann passes on just "former"; "own" follows at
  // Cat's first hello, and "bob's" and "old" don't come from her at all.
  for (const auto& [key, author, time] : {std::tuple("own", circle.ann.pin, utils::nowMs()),
                                          std::tuple("bob's", circle.bob.pin, utils::nowMs()),
                                          std::tuple("former", former, utils::nowMs()),
                                          std::tuple("old", former, std::uint64_t{1})}) {
    db.writeChatRecord({.convId = chat, .key = key, .time = time, .authorPin = author}, false);
  }
  for (const char* orphan : {"ListC:gone", "PHOTOS:K"}) db.createTable(Circle::groupId, orphan);
  const auto chatOf = [](Texts texts) {
    std::erase_if(texts, [](auto& text) { return !text.starts_with("IM:"); });
    return texts;
  };

  using enum TableTransfer::ShareMode;
  EXPECT_TRUE(circle.ann->syncSender.tableTransfer->sendGroupTables(
      Circle::group(circle.ann), circle.cat.pin, {All, All, Special, Special, true}));
  const Texts asInviter = circle.sent();
  EXPECT_EQ(asInviter.at(0), "hello");
  EXPECT_THAT(chatOf(asInviter), ElementsAre("IM:chat former"));
  EXPECT_THAT(asInviter,
              testing::IsSupersetOf({"~GroupMembers 2b000002", "MemberInfo 2b000002/R",
                                     "~Admin .SymmetricKey", "new Context:chat", "new Cal:"}));
  EXPECT_THAT(asInviter, Not(Contains(testing::HasSubstr("#"))));
  EXPECT_FALSE(db.tableExists(Circle::groupId, "ListC:gone"));

  circle.tell(circle.cat, circle.ann, {HelloMessage{tables::admin}});
  EXPECT_THAT(chatOf(circle.sent()), ElementsAre("IM:chat own"));
  circle.tell(circle.cat, circle.ann, {HelloMessage{tables::admin}});
  EXPECT_THAT(circle.sent(), IsEmpty());
}

TEST(GroupSending, AsksForAMissingMemberAndAtLastThatMemberItself) {
  for (const bool isProtected : {false, true}) {
    Sender circle(isProtected);
    auto& ann = circle.ann;
    utils::MemberSet missing;
    missing.push_back(1004, "2d000004");
    ann->syncSender.memberRequests->repairMembers(Circle::group(ann), missing);
    // A repair of any group takes each one a step on, as the timer does.
    const auto other = Circle::found(ann, "Other~Ab3_x9Q", false);
    // The first repair has already asked 2b000002. The first step here asks 2c000003, the second
    // asks 2d000004 if the group is plain, and the rest let the repair run out and be removed.
    for (int step = 0; step < 4; ++step) ann->syncSender.memberRequests->repairMembers(other, {});

    Texts asked;
    for (const auto& packet : ann.sent) asked.push_back(packet.to.at(0));
    EXPECT_EQ(asked, (isProtected ? Texts{"2b000002", "2c000003"}
                                  : Texts{"2b000002", "2c000003", "2d000004"}));
    EXPECT_EQ(std::get<MembersRequest>(circle.open(ann, ann.sent.at(0)).at(0)).members,
              missing.members());
    EXPECT_EQ(ann->db.isMemberInGroup(Circle::groupId, Pin("2d000004")), !isProtected);
    EXPECT_THAT(data::MemberRepair::loadAll(ann->db), IsEmpty());

    // Cat's record under another key serves as the real one. It has to show as an added member
    // even in the plain group, where a placeholder made 2d000004 a member before.
    auto answer = ann->keyManager.getMemberKeyRecord(Circle::groupId, circle.cat.pin).value();
    answer.key = "2d000004";
    ann.shown.clear();
    circle.tell(circle.bob, ann, {RecordMessage{tables::groupMembers, answer}});
    EXPECT_THAT(ann.shown, Contains(testing::StartsWith(R"({"listAdd":{"type":"groupMember")")));
  }
}

}  // namespace
}  // namespace kgx::sync
