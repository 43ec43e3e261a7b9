/*
 * Follows who belongs to a group and who is its admin, as members are promoted, removed, leave,
 * stay away or lose the group. One phone acts, and the test waits until the other phones' member
 * lists, and in places the server's backup, agree. Long absences are not waited for: a phone is
 * stopped, its timestamps are set back in the database, and it is started again. Where a phone
 * doubts its own list it asks the profile service, whose answer a test can script and whose stated
 * reason it can check.
 */
#include "programs/server/services/messaging/group_backups.h"
#include "testing/group_story.h"

namespace testing_support {
namespace {

using server::GroupBackups;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;

constexpr char lookup[] = "GET /profile/user/profiles/*/groups";

// A packet names its receiver either in to or among several destinations; checking just one would
// miss packets meant for the phone.
bool isFor(const server::Packet& packet, const Phone& phone) {
  return packet.to == phone.pin || std::ranges::count(packet.destinations, phone.pin);
}

struct Members : EitherGroupStory {
  static void ask(Phone& phone, const char* request, const Group& group, const Phone& member) {
    phone.groups.say(R"({"$":{"groupUri":"$","contactUri":"$"}})", request, uriOf(phone, group),
                     memberOf(phone, group, member));
  }
  static void leave(Phone& phone, const Group& group) {
    phone.groups.say(R"({"groupLeave":{"groupUri":"$"}})", uriOf(phone, group));
    awaitEnd(phone, group);
  }
  static void awaitEnd(Phone& phone, const Group& group) {
    phone.groups.seesRemoved("group", R"({"groupUniqueName":"$"})", group.uniqueName);
  }
  static void write(Phone& phone, const Group& group, const std::string& text) {
    phone.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"$"}})",
                     chatOf(phone, group), text);
  }
  static void gets(Phone& phone, const std::string& text) {
    phone.groups.seesIn("groupMessage", R"({"message":"$"})", text);
  }
  // Until the phone lists just these, as in "Ann* Bob": an admin has a star.
  void awaitMembers(Phone& phone, const Group& group, const std::string& wanted) {
    // Names are joined in the fixed order Ann, Bob, Cat, Dan, each followed by a space, so "Ann*
    // Bob" is compared as "Ann* Bob ". An empty list can't be asked for, as it would be compared
    // with a single space.
    eventually(phone.displayName + " to list " + wanted, [&] {
      std::string listed;
      const auto members = membersOn(phone, group);
      for (const Phone* each : {&ann, &bob, &cat, &dan}) {
        const auto member = members.find(each->pin);
        if (member == members.end()) continue;
        listed += each->displayName + (member->second["isAdmin"] == "true" ? "* " : " ");
      }
      return listed == wanted + ' ';
    });
  }
  void awaitBackup(const std::set<std::int64_t>& members) {
    eventually("the server to know the members", [&] {
      // Looks at the first group only, so it suits tests with a single one. The server may have
      // none yet, hence the check before begin().
      const auto backups = server.use<GroupBackups>();
      return !backups->groups.empty() && backups->groups.begin()->second.members == members;
    });
  }
  static void restartAfter(Phone& phone, const std::string& statement) {
    phone.stop();
    rows(phone, statement);
    phone.start();
  }
  // It asks the profile service as soon as it doubts, and does so now: it was away for long.
  static void lookUp(Phone& phone) {
    phone.options.settings.groups["core.membershipManager.joinPeriod"] = "0";
    phone.options.settings.groups["core.membershipManager.requestDelay"] = "1";
    phone.stop();
    // Rows of an earlier request must go, or a wait for a ResponseTime, as in
    // FollowTheServersList, would end on the old answer.
    rows(phone, "delete from MembershipRequests");
    rows(phone, "update SpecialRecords set Value = '1' where Key = 'LastOnline'");
    phone.start();
  }
  // Cat joins while all that is meant for Bob gets lost.
  Group meetBehindBobsBack(Kind kind) {
    startAsStrangers({ann, bob, cat});
    const Group team = gather({ann, bob}, kind);
    server.intercept({server::Fate::Lose},
                     [this](const server::Packet& packet) { return isFor(packet, bob); });
    join(ann, team, cat);
    // Delivery is restored only once the server's backup holds Cat's id 1003, so her joining is
    // recorded while Bob's packets are still being lost.
    awaitBackup({1001, 1002, 1003});
    server.behave();
    EXPECT_THAT(membersOn(bob, team), ElementsAre(Key(ann.pin), Key(bob.pin)));
    return team;
  }
};
using PlainMembers = Members;
INSTANTIATE_TEST_SUITE_P(, Members, Members::kinds(), Members::nameOf);

TEST_P(Members, AdminsMakeAndUnmakeAdmins) {
  const Group team = meet({ann, bob, cat}, GetParam());
  // None of these first four requests may have an effect: had one been honoured, the lists awaited
  // below would differ by a name or a star.
  ask(cat, "groupMemberAdminAdd", team, cat);     // no admin
  ask(cat, "groupMemberRemove", team, bob);       // the same
  ask(ann, "groupMemberAdminRemove", team, ann);  // not her own
  ask(ann, "groupMemberRemove", team, ann);
  ask(ann, "groupMemberAdminAdd", team, bob);
  bob.groups.seesIn("group", R"({"isAdmin":true})");
  for (Phone* phone : {&ann, &bob, &cat}) awaitMembers(*phone, team, "Ann* Bob* Cat");

  ask(bob, "groupMemberAdminRemove", team, ann);
  ann.groups.seesIn("group", R"({"isAdmin":false})");
  for (Phone* phone : {&ann, &bob, &cat}) awaitMembers(*phone, team, "Ann Bob* Cat");
  const auto key = fill(R"({"uri":"$"})", memberOf(cat, team, bob));
  EXPECT_EQ(cat.groups.element("groupMember", key, uriOf(cat, team))["isAdmin"], "true");
}

TEST_P(Members, WhoKnowsThePasswordBecomesAnAdminAndNobodyInherits) {
  const Group team = meet({ann, bob, cat}, GetParam());
  const auto tries = [&](const char* password) {
    bob.groups.say(R"({"groupAdminRequestByPassword":{"groupUri":"$","password":"$"}})",
                   uriOf(bob, team), password);
    return bob.groups.sees(R"({"groupAdminRequestByPasswordResponse":{}})")["isPasswordAccepted"];
  };
  // No password is set yet, and the empty one must not pass for it.
  EXPECT_EQ(tries(""), "false");
  ann.groups.say(R"({"groupAdminSetPassword":{"groupUri":"$","setAdministratorPassword":"$"}})",
                 uriOf(ann, team), "open sesame");
  bob.groups.seesIn("group", R"({"canRequestAdminByPassword":true})");
  // With a password set, the last admin leaves no heir, unlike in TheLastAdminLeavesAnHeir;
  // whoever gives the password becomes admin. Bob has to know that there is one before Ann goes,
  // hence the wait above.
  leave(ann, team);
  for (Phone* phone : {&bob, &cat}) awaitMembers(*phone, team, "Bob Cat");

  EXPECT_EQ(tries("open barley"), "false");
  EXPECT_EQ(tries("open sesame"), "true");
  for (Phone* phone : {&bob, &cat}) awaitMembers(*phone, team, "Bob* Cat");
  EXPECT_THAT(ann.log() + bob.log(), testing::Not(testing::HasSubstr("sesame")));
}

TEST_P(Members, WhoIsRemovedIsSentNothingMore) {
  const Group team = meet({ann, bob, cat}, GetParam());
  awaitBackup({1001, 1002, 1003});
  ask(ann, "groupMemberRemove", team, bob);
  awaitEnd(bob, team);
  for (Phone* phone : {&ann, &cat}) {
    phone->groups.seesRemoved("groupMember", "{}");
    EXPECT_THAT(membersOn(*phone, team), ElementsAre(Key(ann.pin), Key(cat.pin)));
  }
  awaitBackup({1001, 1003});
  EXPECT_THAT(rows(bob, "select 1 from Groups union select 1 from KGXRecords"), IsEmpty());
  eventually("the message that removed him to go too",
             [&] { return rows(bob, "select 1 from IncomingKGXDMessages").empty(); });

  // The first two messages give whatever was still on its way to Bob time to pass; only packets
  // sent after forget() are then checked.
  write(cat, team, "one"), gets(ann, "one");
  write(ann, team, "two"), gets(cat, "two");
  server.forget();  // all that was under way has arrived
  write(cat, team, "three"), gets(ann, "three");
  write(ann, team, "four"), gets(cat, "four");
  for (const auto& packet : server.packets()) EXPECT_FALSE(isFor(packet, bob));
}

TEST_P(Members, TheLastAdminLeavesAnHeir) {
  const Group team = meet({ann, bob, cat}, GetParam());
  leave(ann, team);
  // Ann was the only admin and set no password, so one of the others, here Cat, takes over without
  // asking.
  cat.groups.seesIn("group", R"({"isAdmin":true})");
  for (Phone* phone : {&bob, &cat}) awaitMembers(*phone, team, "Bob Cat*");
  awaitBackup({1002, 1003});
  leave(bob, team);
  awaitMembers(cat, team, "Cat*");
  leave(cat, team);
  for (Phone* phone : {&ann, &bob, &cat}) {
    EXPECT_THAT(rows(*phone, "select 1 from Groups union select 1 from KGXRecords"), IsEmpty());
  }
}

TEST_P(Members, WhoIsAwayForLongBecomesAFormerMember) {
  const Group team = meet({ann, bob, cat}, GetParam());
  bob.stop();
  write(ann, team, "Bob?"), gets(cat, "Bob?");
  const std::string ofBob = " where Pin = '" + bob.pin + "'";
  // Bob is missed only after something was sent to him in vain, so Ann has to write first. Once
  // the row exists, its Timestamp is set to 1, and after her next message he counts as away too
  // long.
  eventually("Bob to be missed",
             [&] { return !rows(ann, "select 1 from OutofCoverage" + ofBob).empty(); });
  restartAfter(ann, "update OutofCoverage set Timestamp = 1" + ofBob);
  write(ann, team, "Well");
  const auto former =
      fill(R"({"uri":"$"})", ann.groups.seesIn("groupContactInactive", "{}")["uri"]);
  for (Phone* phone : {&ann, &cat}) awaitMembers(*phone, team, "Ann* Cat");

  const std::string uri = uriOf(ann, team);
  EXPECT_EQ(ann.groups.element("groupContact", former)["pin"], bob.pin);
  EXPECT_EQ(ann.groups.elements("groupContactInactive", former, uri).size(), 1u);
  ann.groups.say(R"({"requestListRemove":{"type":"groupContactInactive","id":"$","elements":[$]}})",
                 uri, Raw{former});
  ann.groups.seesRemoved("groupContactInactive", former);
  EXPECT_THAT(ann.groups.list("groupContactInactive", uri), IsEmpty());
}

TEST_P(Members, WhoHasLostTheGroupIsMarkedAndLaterRemoved) {
  const Group team = meet({ann, bob, cat}, GetParam());
  restartAfter(bob, "delete from Groups");
  write(ann, team, "Bob?");
  // This goes in two stages. Ann's message to a phone that no longer has the group only gets Bob
  // marked; he is removed once the mark has grown old, here by setting its Timestamp to 1, and Ann
  // writes again.
  ann.groups.seesIn("groupMember", R"({"noLongerMember":true})");
  restartAfter(ann, "update QuestionableGroupMembers set Timestamp = 1");
  write(ann, team, "Well");
  ann.groups.seesIn("groupContactInactive", "{}");
  for (Phone* phone : {&ann, &cat}) awaitMembers(*phone, team, "Ann* Cat");
}

TEST_P(Members, AMissingMemberIsFoundAfterALongAbsence) {
  const Group team = meetBehindBobsBack(GetParam());
  lookUp(bob);
  EXPECT_EQ(server.awaitCall(lookup).query.at("reasonForRequest"), "Ooc");
  awaitMembers(bob, team, "Ann* Bob Cat");
  write(cat, team, "found"), gets(bob, "found");
}

TEST_F(PlainMembers, AMissingMemberIsFoundWhenHeWrites) {
  const Group team = meetBehindBobsBack(Plain);
  bob.options.settings.groups["core.membershipManager.joinPeriod"] = "0";
  bob.options.settings.groups["core.membershipManager.requestDelay"] = "1";
  bob.restart();
  // Bob gets a message from a member he doesn't know, and that makes him ask. LastOnline is
  // untouched here, so the reason is Member and not Ooc as after a long absence.
  write(cat, team, "unheard");
  EXPECT_EQ(server.awaitCall(lookup).query.at("reasonForRequest"), "Member");
  awaitMembers(bob, team, "Ann* Bob Cat");
  write(cat, team, "found"), gets(bob, "found");
}

TEST_F(PlainMembers, FollowTheServersList) {
  const Group team = meet({ann, bob, cat});
  awaitBackup({1001, 1002, 1003});
  const auto answer = [&](const std::string& members) {
    // Captured by value, as the call may come after answer() has returned and its argument is
    // gone.
    server.script(lookup, [members](const server::Call& call) {
      return server::jsonReply(
          fill(R"({"groupId":"$",$})", call.query.at("groupId"), Raw{members}));
    });
    lookUp(bob);
  };
  const std::string two = R"({"regId":1001,"pin":"2a000001"},{"regId":1002,"pin":"2b000002"})";
  // An empty list, or an entry that lacks its regId or pin, is no proof that somebody has left, so
  // all three members stay. The complete list further down, which names just Ann and Bob, does
  // remove Cat.
  for (const std::string& harmless :
       {std::string(R"("members":[])"), R"("members":[)" + two + R"(,{"pin":"2c000003"}])",
        R"("members":[)" + two + R"(,{"regId":1003,"pin":null}])"}) {
    answer(harmless);
    eventually("the answer", [&] {
      return !rows(bob, "select 1 from MembershipRequests where ResponseTime").empty();
    });
    EXPECT_EQ(membersOn(bob, team).size(), 3u) << harmless;
  }
  answer(R"("members":[)" + two + "]");
  for (Phone* phone : {&ann, &bob}) awaitMembers(*phone, team, "Ann* Bob");
  // Now the server denies that Bob himself belongs, which ends the group on his phone and takes
  // him off Ann's list.
  answer(R"("member":false)");
  awaitEnd(bob, team);
  awaitMembers(ann, team, "Ann*");
}

}  // namespace
}  // namespace testing_support
