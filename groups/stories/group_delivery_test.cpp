/*
 * Disturbs the way of a group's messages from one phone to another and checks that they still
 * arrive, once and only from whom they claim to be. The sender keeps a message in UnsentMessages
 * until it is settled, and the receiver stores it in IncomingKGXDMessages before applying it; the
 * tests kill, stop or starve a phone between these steps. For forgeries, capture takes packets off
 * the relay, and deliver or handOver gives them to a phone under a sender of the test's choice.
 */
#include "testing/group_chat_story.h"

namespace testing_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What becomes of the members' messages when a phone is killed, and when others meddle with them.
struct GroupDelivery : GroupChatStory {
  using Packets = std::vector<server::Packet>;

  // The relay loses the group data that these steps make the phone send.
  Packets capture(Phone& phone, const std::function<void()>& steps) {
    const auto isData = [pin = phone.pin](const server::Packet& packet) {
      return packet.from == pin && packet.contentType == "KGXD";
    };
    // Anything still waiting from earlier steps would be taken for a packet of these steps.
    eventually("all to be sent", [&] { return unsent(phone).empty(); });
    server.intercept({server::Fate::Lose}, isData);
    steps();
    phone.settle();
    Packets lost;
    // What was lost stays in UnsentMessages, whose ids are those of the packets. Going by its rows
    // returns the packets in the order in which they were queued.
    for (const auto& id : unsent(phone)) {
      lost.push_back(server.awaitPacket(
          [&](auto& packet) { return isData(packet) && std::to_string(packet.id) == id; }));
    }
    server.behave();
    return lost;
  }
  void deliver(const Packets& packets, const Phone& from, Phone& to) {
    for (const auto& packet : packets) {
      // Only the data is the original. The sender is `from`, whoever wrote it, and the id is a new
      // one, from 1000001 on, so that the packet isn't a repetition by its id.
      server.deliver(
          to.pin, {.from = from.pin, .id = ++lastId, .contentType = "KGXD", .data = packet.data});
    }
    server.awaitSettled(to.pin);
  }
  void handOver(const Packets& packets, const Phone& from, Phone& to) {
    deliver(packets, from, to);
    // An empty table means that each packet was dealt with, whether it was applied or dropped.
    eventually("all to be applied", [&] { return incoming(to).empty(); });
  }

  static Texts unsent(Phone& phone) {
    return rows(phone,
                "select MessageId from UnsentMessages where MessageType = 'KGXD'"
                " order by UnsentMessagesRowId");
  }
  static Texts incoming(Phone& phone) { return rows(phone, "select Id from IncomingKGXDMessages"); }

  std::uint32_t lastId = 1'000'000;
};
INSTANTIATE_TEST_SUITE_P(, GroupDelivery, GroupDelivery::kinds(), GroupDelivery::nameOf);

TEST_P(GroupDelivery, WhatTheRelayHasLostGoesAgainAfterAKill) {
  const Group team = meet({ann, bob}, GetParam());
  // Only the loss matters here; the captured packets are not used.
  capture(ann, [&] { write(ann, chatOf(ann, team), "lost"); });
  ann.kill();
  ann.start();
  gets(bob, "lost");
  eventually("it to be settled", [&] { return unsent(ann).empty(); });
  EXPECT_THAT(textsOn(bob, chatOf(bob, team)), ElementsAre("lost"));
}

TEST_P(GroupDelivery, WhatHadNoCoverageBeforeAKillGoesOutAfterIt) {
  const Group team = meet({ann, bob}, GetParam());
  startAsStrangers({cat});
  server.stopRelay();
  // Ann starts without a relay, so what follows is queued with no connection at all.
  ann.restart();
  write(ann, chatOf(ann, team), "offline");
  ann.groups.say(R"({"groupMemberInvite":{"groupUri":"$","invitee":"kmxpim://user/pin/$"}})",
                 uriOf(ann, team), cat.pin);
  ann.groups.seesIn("groupInvitationSent", "{}");
  ann.kill();
  ann.start();
  server.startRelay();
  gets(bob, "offline");
  const Json invitation = cat.groups.seesIn("groupInvitation", R"({"state":"New"})");
  // Messages of every type count here, while unsent looks at 'KGXD' alone.
  eventually("Ann to know that it has arrived, or she invites again",
             [&] { return rows(ann, "select 1 from UnsentMessages").empty(); });

  server.stopRelay();
  cat.restart();
  awaitReady(cat);
  accept(cat, invitation);
  // The acceptance has to be stored before the kill, since nothing else would send it after the
  // start.
  cat.settle();
  cat.kill();
  cat.start();
  server.startRelay();
  awaitJoin(ann, team, cat);
}

TEST_P(GroupDelivery, ARelayThatSaysLaterIsAskedAgainHoweverOften) {
  const Group team = meet({ann, bob}, GetParam());
  constexpr std::int32_t timeout = 6;
  server.intercept({server::Fate::Refuse, timeout}, [this](const server::Packet& packet) {
    return packet.from == ann.pin && packet.contentType == "KGXD";
  });
  write(ann, chatOf(ann, team), "later");
  // rows joins the columns with a bar: the state is RemoteFail and the retry counter is still 0.
  eventually("it to be refused, and not to count as a try", [&] {
    return rows(ann, "select State, SendRetryCounter from UnsentMessages") == Texts{"RemoteFail|0"};
  });
  ann.stop();
  // A time long past makes the message due as soon as Ann starts, so the test needn't sit out the
  // wait.
  rows(ann, "update UnsentMessages set NextSendTime = 1");
  server.behave();
  ann.start();
  gets(bob, "later");
}

TEST_P(GroupDelivery, WhatWasStoredButNotAppliedAtAKillIsAppliedAfterTheStart) {
  const Group team = meet({ann, bob}, GetParam());
  // Bob gets no further than storing it.
  bob.stop();
  // The first trigger makes the storing of a chat text fail. The second silently skips the
  // deletion of the incoming message, so it is still there at the kill.
  rows(bob, "create trigger a before insert on Chats begin select raise(abort, 'no'); end");
  rows(bob,
       "create trigger b before delete on IncomingKGXDMessages begin select raise(ignore); end");
  bob.start();
  // handOver would wait here for a table that cannot become empty.
  deliver(capture(ann, [&] { write(ann, chatOf(ann, team), "stored"); }), ann, bob);
  bob.kill();
  rows(bob, "drop trigger a"), rows(bob, "drop trigger b");
  // Makes sure that the text shown below was applied after the start and not before.
  ASSERT_THAT(rows(bob, "select 1 from Chats"), IsEmpty());

  bob.groups.forget();
  bob.start();
  gets(bob, "stored");
  eventually("it to be dropped", [&] { return incoming(bob).empty(); });
}

TEST_P(GroupDelivery, ATextThatFindsNoRoomOnTheDiskComesOnceThereIsSome) {
  bob.fillDisk(false);
  const Group team = meet({ann, bob}, GetParam());
  bob.fillDisk();
  write(ann, chatOf(ann, team), "squeezed in");
  // The statement that failed is the one that stores incoming messages, so Bob has nothing to
  // apply later and the text must reach him again.
  bob.awaitLog("disk is full: insert or ignore into IncomingKGXDMessages");
  bob.settle();
  bob.fillDisk(false);
  gets(bob, "squeezed in");
  EXPECT_THAT(textsOn(bob, chatOf(bob, team)), ElementsAre("squeezed in"));
}

TEST_P(GroupDelivery, ANonMembersRecordsAndTablesChangeNothing) {
  const Group team = meet({ann, bob}, GetParam());
  const Packets packets = capture(ann, [&] {
    addTask(ann, startList(ann, team, "Shop"), "milk");
    ann.groups.say(R"({"requestListChange":{"type":"group","elements":[{"uri":"$","name":"X"}]}})",
                   uriOf(ann, team));
    write(ann, chatOf(ann, team), "hello");
  });
  // Dan is no member. That the same packets work from Ann afterwards shows that they were refused
  // for their sender, not for their contents.
  handOver(packets, dan, bob);
  EXPECT_EQ(groupOn(bob, team)["name"], "Team");
  EXPECT_THAT(bob.groups.list("groupList", uriOf(bob, team)), IsEmpty());
  EXPECT_THAT(textsOn(bob, chatOf(bob, team)), IsEmpty());
  EXPECT_THAT(rows(bob, "select 1 from KGXRecords where PinAuthor = '" + dan.pin + "'"), IsEmpty());

  handOver(packets, ann, bob);  // the same bytes from a member
  EXPECT_EQ(groupOn(bob, team)["name"], "X");
  bob.groups.seesIn("groupListItem", R"({"itemName":"milk"})");
  gets(bob, "hello");
}

// A suite of its own, so that its test runs once, for a protected group, and not for each of
// kinds().
struct ProtectedDelivery : GroupDelivery {};

TEST_F(ProtectedDelivery, AMessageWithAChangedByteOrAnotherMembersSignatureIsDropped) {
  const Group team = meet({ann, bob, cat}, Protected);
  const Packets genuine = capture(ann, [&] { write(ann, chatOf(ann, team), "signed"); });
  Packets forged;
  // Behind the group's name, without which it is the message of another group.
  for (const auto& packet : genuine) {
    // Each copy has a single bit changed, in every seventh byte in turn. With a name of 20 bytes
    // and a packet of 100 the offsets are 22, 29 and so on to 99, which makes 12 copies.
    for (auto at = 2 + team.uniqueName.size(); at < packet.data.size(); at += 7)
      forged.emplace_back(packet).data[at] ^= 1;
  }
  handOver(forged, ann, bob);
  // Cat is a member, but the signature in these packets is Ann's.
  handOver(genuine, cat, bob);
  EXPECT_THAT(textsOn(bob, chatOf(bob, team)), IsEmpty());

  // Having dropped these very bytes from Cat, Bob must still take them from Ann.
  handOver(genuine, ann, bob);
  gets(bob, "signed");
}

}  // namespace
}  // namespace testing_support
