// All ways into a group, and those that don't lead there.
#include "programs/server/services/messaging/group_backups.h"
#include "testing/group_chat_story.h"

namespace {

using namespace testing_support;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Each test starts its phones, lets a phone create a group and then sends requests as JSON, where
// each $ takes the next argument. The helpers wait for the phone's reaction, so a test reads as a
// sequence of finished steps.
struct Joins : GroupChatStory {
  static Json codeOf(Phone& phone, const Group& group) {
    phone.groups.say(R"({"groupQRCodeGet":{"groupUri":"$"}})", uriOf(phone, group));
    return phone.groups.sees(R"({"GroupQRCode":{}})");
  }
  // The cookie sent with the request has to come back in the response, which ties the two
  // together. The returned response can carry an invitation, which ByTheGroupsCodeAndByItsLink
  // hands on to accept().
  static Json scan(Phone& phone, const std::string& text, const char* status) {
    phone.groups.say(R"({"groupQRCodeScannedRequestGroupAccess":{"qrcode":"$","cookie":"c"}})",
                     text);
    return phone.groups.sees(R"({"groupQRCodeScannedResponse":{"status":"$","cookie":"c"}})",
                             status);
  }
  static void refuse(Phone& phone, const Json& invitation, const char* how) {
    phone.groups.say(R"({"groupInvitationResponse":{"invitationId":"$","responseType":"$"}})",
                     invitation["invitationId"], how);
    phone.groups.seesRemoved("groupInvitation", R"({"invitationId":"$"})",
                             invitation["invitationId"]);
  }
  static void endsAs(Phone& phone, const char* state) {
    phone.groups.seesIn("groupInvitation", R"({"state":"$"})", state);
  }
  static void failsWith(Phone& phone, int attemptsRemaining) {
    phone.groups.seesIn("groupInvitation",
                        R"({"state":"FailedToJoinBadPassword","attemptsRemaining":$})",
                        attemptsRemaining);
  }
  // For a protected group it is the passphrase that is asked for, whatever the inviter says.
  Json ask(Phone& inviter, const Group& group, Phone& invitee) {
    // The answer differs from the passphrase in case, accent and comma. Tests answer with the
    // passphrase for both kinds, so a plain group has to compare answers loosely, while for a
    // protected one "apple grape" counts as wrong.
    return invite(inviter, group, invitee,
                  R"("securityQuestion":"Fruit?","securityAnswer":"Äpple, grape")");
  }
  // Ann creates the group, so she must be among the phones; she is then its only member and its
  // admin. GetParam() is called here, so a TEST_F can't use this.
  Group begin(Phones phones) {
    startAsStrangers(phones);
    for (Phone& phone : phones) awaitReady(phone);
    return createGroup(ann, GetParam());
  }
};
INSTANTIATE_TEST_SUITE_P(, Joins, Joins::kinds(), Joins::nameOf);

TEST_P(Joins, ByPinAndTheThirdGetsTheHistory) {
  const Group team = begin({ann, bob, cat});
  const Json invitation = invite(ann, team, bob);
  EXPECT_TRUE(invitation.matches(fill(
      R"({"groupName":"Team","inviterPin":"2a000001","inviterDisplayName":"Ann","isUnread":true,
          "attemptsRemaining":5,"groupIsProtected":$,"securityQuestion":"$"})",
      GetParam() == Protected, GetParam() == Protected ? "passphrase" : "")))
      << invitation;
  accept(bob, invitation);
  awaitJoin(ann, team, bob);
  ann.groups.seesRemoved("groupInvitationSent", R"({"invitee":"kmxpim://user/pin/2B000002"})");
  EXPECT_THAT(bob.groups.list("groupInvitation"), IsEmpty());
  converse(team, ann, bob, "from Ann");
  converse(team, bob, ann, "from Bob");
  addTask(bob, startList(bob, team, "Shop"), "milk");
  // As Unix seconds, 1000000000 falls in 2001 and 4000000000 in 2096. Cat, who joins later, is to
  // get only the appointment that is still to come.
  ann.groups.say(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"$","elements":[
      {"subject":"over","start":1000000000,"end":1000003600},
      {"subject":"ahead","start":4000000000,"end":4000003600}]}})",
                 uriOf(ann, team));
  bob.groups.seesIn("groupCalendarAppointment", R"({"subject":"ahead"})");

  join(bob, team, cat);
  awaitAcquainted(team, {ann, bob, cat});
  eventually("the history", [&] { return textsOn(cat, chatOf(cat, team)).size() == 2; });
  EXPECT_THAT(textsOn(cat, chatOf(cat, team)), ElementsAre("from Ann", "from Bob"));
  cat.groups.seesIn("groupListItem", R"({"itemName":"milk"})");
  cat.groups.seesIn("groupCalendarAppointment", R"({"subject":"ahead"})");
  converse(team, cat, ann, "from Cat");
  EXPECT_THAT(each("subject", cat.groups.list("groupCalendarAppointment", uriOf(cat, team))),
              ElementsAre("ahead"));
  EXPECT_TRUE(membersOn(cat, team).at(ann.pin).matches(R"({"isAdmin":true})"));
  eventually("the backup", [&] {
    return server.use<server::GroupBackups>()->groups.begin()->second.members.size() == 3;
  });
  // A protected group's passphrase begins with APPLE, so neither the packets the server has seen
  // nor a phone's log may contain it in clear.
  for (const auto& packet : server.packets()) EXPECT_THAT(packet.data, Not(HasSubstr("APPLE")));
  for (Phone* phone : {&ann, &bob, &cat}) EXPECT_EQ(phone->log().find("APPLE"), std::string::npos);
}

TEST_P(Joins, WhateverTheLengthOfTheName) {
  startAsStrangers({ann, bob});
  awaitReady(bob);
  std::string name;
  while (name.size() < 400) name += "\u044f";
  // The letter takes two bytes in UTF-8, so the loop above ends at 400 bytes, or 200 letters. Bob
  // has to get all of them, with no cut.
  const Group team = createGroup(ann, GetParam(), name);
  accept(bob, invite(ann, team, bob));
  bob.groups.seesIn("group", R"({"name":"$"})", name);
}

TEST_P(Joins, ByTheGroupsCodeAndByItsLink) {
  const Group team = begin({ann, bob, cat});
  const Json code = codeOf(ann, team);
  EXPECT_EQ(codeOf(ann, team)["qrcode"].str(), code["qrcode"].str());
  EXPECT_THAT(ann.groups.list("groupInvitationSent"), IsEmpty());
  scan(ann, code["qrcode"], "AlreadyAMember");
  scan(bob, code["qrcode"], "AttemptingToJoin");
  awaitJoin(ann, team, bob);

  const std::string link = code["inviteUrl"];
  // The part of the link from "group/" on is scanned like a code, but only saves an invitation.
  // Cat still has to accept it, and does so with an empty passphrase even when the group is
  // protected.
  accept(cat, scan(cat, link.substr(link.find("group/")), "InviteSaved"), "");
  awaitJoin(ann, team, cat);
  awaitAcquainted(team, {ann, bob, cat});
  converse(team, cat, bob, "hello");
  if (GetParam() == Protected) {
    EXPECT_TRUE(groupOn(ann, team).matches(R"({"isAutoPassphrase":false})"));
  }
}

TEST_P(Joins, NotByACodeThatHasExpired) {
  const Group team = begin({ann, bob});
  const Json code = codeOf(ann, team);
  ann.stop();
  rows(ann, "update GroupInvitations set TimeToLive = 1");
  ann.start();
  // The scan itself still succeeds with an expired code. The refusal comes only when Bob's phone
  // tries to join, and it must leave no group behind in his database.
  scan(bob, code["qrcode"], "AttemptingToJoin");
  endsAs(bob, "FailedToJoinNoInvitation");
  EXPECT_THAT(rows(bob, "select * from Groups"), IsEmpty());
}

TEST_P(Joins, ByThePersonalCodeUnlessThereIsAPassphrase) {
  const Group team = begin({ann, bob});
  const char code[] = "0123456789abSECRET!!01234567";
  bob.groups.say(R"({"groupPersonalQRCodeDisplayed":{"displayed":true,"qrcode":"$"}})", code);
  bob.settle();
  // The code Bob displays comes back as autoAcceptHash. For a plain group that joins him without a
  // question; for a protected one he still gets an invitation and has to give the passphrase.
  ann.groups.say(R"({"groupMemberInvite":
                     {"groupUri":"$","invitee":"kmxpim://user/pin/$","autoAcceptHash":"$"}})",
                 uriOf(ann, team), bob.pin, code);
  if (GetParam() == Protected) {
    accept(bob, bob.groups.seesIn("groupInvitation", R"({"securityQuestion":"passphrase"})"));
  } else {
    ann.groups.sees(R"({"groupQRCodeScannedResponse":{"status":"AttemptingToJoin"}})");
  }
  awaitJoin(ann, team, bob);
}

TEST_P(Joins, WithTheRightAnswerAfterAWrongOne) {
  const Group team = begin({ann, bob});
  const Json invitation = ask(ann, team, bob);
  accept(bob, invitation, GetParam() == Protected ? "apple grape" : "pear");
  failsWith(bob, 4);
  EXPECT_THAT(bob.groups.list("group"), IsEmpty());
  accept(bob, invitation, passphrase);
  awaitJoin(ann, team, bob);
  converse(team, ann, bob, "at last");
}

TEST_P(Joins, NotAfterFiveWrongAnswers) {
  const Group team = begin({ann, bob});
  const Json invitation = ask(ann, team, bob);
  // There are five attempts to begin with, so the wrong answers leave 4, 3, 2, 1 and 0. After that
  // even the right passphrase finds no invitation.
  for (int left = 4; left >= 0; --left) {
    accept(bob, invitation, "pear");
    failsWith(bob, left);
  }
  ann.groups.seesIn("groupInvitationSent", R"({"invitationJoinerPasswordFailure":true})");
  accept(bob, invitation, passphrase);
  endsAs(bob, "FailedToJoinNoInvitation");
}

TEST_P(Joins, NotWhenTheInvitationIsDeclinedOrTakenBack) {
  const Group team = begin({ann, bob});
  // The first refusal stays unknown to Ann and the second is reported to her, so sent[0] below
  // must still say false. Ann's list is in the order of sending.
  refuse(bob, invite(ann, team, bob), "DeclineDontSendResponse");
  refuse(bob, invite(ann, team, bob), "DeclineSendResponse");
  ann.groups.seesIn("groupInvitationSent", R"({"invitationRejectedByInvitee":true})");
  const Json invitation = invite(ann, team, bob);
  const auto sent = ann.groups.list("groupInvitationSent");
  ASSERT_EQ(sent.size(), 3u);
  EXPECT_TRUE(sent[0].matches(R"({"invitationRejectedByInvitee":false})"));
  ann.groups.say(R"({"groupInvitationSentRemove":{"invitationId":"$"}})", sent[2]["invitationId"]);
  ann.groups.seesRemoved("groupInvitationSent", "{}");
  accept(bob, invitation);
  endsAs(bob, "FailedToJoinNoInvitation");
  bob.groups.element("groupInvitation",
                     fill(R"({"invitationId":$})", invitation["invitationId"].number()));
}

TEST_P(Joins, NotWhenTheInviterIsBlocked) {
  const Group team = begin({ann, bob});
  bob.say(R"({"addUserBlockedItem":{"pin":"$","types":["All"]}})", ann.pin);
  bob.seesIn("userBlockedItem", R"({"type":"All"})");
  // Sent directly, because invite() returns the invitation as it arrives, and here none may
  // arrive.
  ann.groups.say(R"({"groupMemberInvite":{"groupUri":"$","invitee":"kmxpim://user/pin/$"}})",
                 uriOf(ann, team), bob.pin);
  // Without this wait the list could be empty merely because the invitation was still under way.
  bob.awaitLog("Group invitation from blocked user");
  EXPECT_THAT(bob.groups.list("groupInvitation"), IsEmpty());
}

TEST_P(Joins, NotWhenTheGroupIsFull) {
  ann.options.settings.groups["core.maxMembersPerGroup"] = "2";
  const Group team = begin({ann, bob, cat});
  // Cat is invited while there is room for her. Ann and Bob then make up the two allowed, so it is
  // her acceptance that is refused.
  const Json late = invite(ann, team, cat);
  join(ann, team, bob);
  accept(cat, late);
  endsAs(cat, "FailedToJoinTooManyMembers");
  EXPECT_THAT(rows(cat, "select * from Groups"), IsEmpty());
  EXPECT_THAT(ann.groups.list("groupInvitationSent"), IsEmpty());
}

TEST_F(Joins, NotWithTooManyGroups) {
  bob.options.settings.groups["core.maxGroups"] = "1";
  // A TEST_F has no parameter, so begin() can't be used. Bob's own group takes up his limit of
  // one, and the invitation he tries to accept goes back to New, though no longer unread.
  startAsStrangers({ann, bob});
  createGroup(bob);
  accept(bob, invite(ann, createGroup(ann), bob));
  bob.groups.seesIn("groupInvitation", R"({"state":"New","isUnread":false})");
}

TEST_P(Joins, AgainAfterLeaving) {
  const Group team = meet({ann, bob, cat}, GetParam());
  bob.groups.say(R"({"groupLeave":{"groupUri":"$"}})", uriOf(bob, team));
  for (Phone* phone : {&ann, &cat}) phone->groups.seesRemoved("groupMember", "{}");
  join(ann, team, bob);
  awaitAcquainted(team, {ann, bob, cat});
  converse(team, bob, cat, "back");
  converse(team, cat, bob, "welcome");
}

// The others still count him, and have no room for one more.
TEST_P(Joins, AgainAfterLosingTheGroupAndIsStillAnAdmin) {
  bob.options.settings.groups["core.maxMembersPerGroup"] = "3";
  const Group team = meet({ann, bob, cat}, GetParam());
  // Neither the server's backup nor her own files may give Ann the group back, so that she really
  // has to be invited. Bob's limit of 3 is already reached with her counted, so she must be taken
  // for the same member and not for a fourth.
  server.use<server::GroupBackups>()->groups.clear();
  ann.stop();
  std::filesystem::remove_all(ann.home() / "kgxgroups");
  ann.start();
  join(bob, team, ann);
  awaitAcquainted(team, {ann, bob, cat});
  converse(team, ann, cat, "back");
  converse(team, cat, ann, "welcome");
  EXPECT_TRUE(groupOn(ann, team).matches(R"({"isAdmin":true})"));
  EXPECT_TRUE(membersOn(cat, team).at(ann.pin).matches(R"({"isAdmin":true})"));
}

}  // namespace
