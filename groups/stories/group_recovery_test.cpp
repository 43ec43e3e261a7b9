// Somebody's groups come back on a new device.
#include "programs/server/services/messaging/group_backups.h"
#include "programs/server/services/messaging/messaging.h"
#include "testing/group_chat_story.h"

namespace {

using namespace testing_support;
using testing::Contains;
using testing::IsEmpty;
using Handshake = yul::yul_im::SharedGroupRecoveryPeerHandshake;

// Ann's device is replaced by newAnn, who regains the group through the server's backup and the
// members still in it. A story first meets and backs up, then sets up any fault on the server,
// changes the device and follows the restore status on newAnn.
struct Recovery : GroupChatStory {
  auto backups() { return server.use<server::GroupBackups>(); }
  // Looks at the first group only, which is enough as each story makes just one.
  auto backedUp() { return backups()->groups.begin()->second.members; }

  Group meetAndBackUp(Phones phones) {
    const Group team = meet(phones, GetParam());
    // The old device must not stop before the backup names every member, or the recovery would
    // start from an incomplete one.
    eventually("the backup", [&] { return backedUp().size() == phones.size(); });
    return team;
  }
  void changeDevice() {
    ann.stop();
    newAnn.setUp();
    newAnn.start();
  }
  Json restoreIs(const char* state) {
    return newAnn.groups.seesIn("groupRestoreStatus", R"({"groupName":"Team","state":"$"})", state);
  }
  // A protected group takes one more step than a plain one: newAnn has to accept an invitation
  // marked isForRestore. The end is checked on both sides, so Bob must be a member.
  void comesBack(const Group& team) {
    restoreIs("NegotiatingReEntryWithDevice");
    if (team.kind == Protected) {
      restoreIs("ProtectedGroupRequiresJoin");
      accept(newAnn, newAnn.groups.seesIn("groupInvitation", R"({"isForRestore":true})"));
    }
    newAnn.groups.seesRemoved("groupRestoreStatus", "{}");
    awaitJoin(bob, team, newAnn);
  }

  // Has Ann's registration and eco ids but another PIN, so she is the same person on another
  // device.
  Phone newAnn{server, {"2a000011", ann.registrationId, ann.ecoId, "Ann"}};
};
INSTANTIATE_TEST_SUITE_P(, Recovery, Recovery::kinds(), Recovery::nameOf);

TEST_P(Recovery, BringsTheGroupItsHistoryAndTheRightsOfAnAdmin) {
  const Group team = meetAndBackUp({ann, bob, cat});
  converse(team, cat, bob, "before");
  changeDevice();
  newAnn.groups.seesGlobal("restore", R"({"pending":true})");
  newAnn.groups.seesGlobal("restore", R"({"pending":false})");
  restoreIs("SharedGroupRecoveryRequestSent");
  comesBack(team);
  awaitAcquainted(team, {newAnn, bob, cat});
  converse(team, newAnn, cat, "back");
  // "before", from the time of the old device, and "back" make two.
  eventually("the history", [&] { return textsOn(newAnn, chatOf(newAnn, team)).size() == 2; });

  EXPECT_TRUE(groupOn(newAnn, team).matches(R"({"isAdmin":true})"));
  const auto members = membersOn(cat, team);
  // The new PIN takes the old one's place, admin rights included, instead of standing beside it.
  EXPECT_FALSE(members.contains(ann.pin));
  EXPECT_TRUE(members.at(newAnn.pin).matches(R"({"isAdmin":true})"));
  EXPECT_THAT(backedUp(), Contains(ann.registrationId));
}

TEST_P(Recovery, WorksUnderTheSamePinToo) {
  const Group team = meetAndBackUp({ann, bob, cat});
  // Has to come before changeDevice(), which sets newAnn up and starts her.
  newAnn.pin = ann.pin;
  changeDevice();
  comesBack(team);
  awaitAcquainted(team, {newAnn, bob, cat});
  converse(team, newAnn, cat, "back");
  converse(team, cat, newAnn, "welcome");
}

TEST_P(Recovery, BeginsAnewWithTheNextConnectionWhenTheServerHadAnError) {
  const Group team = meetAndBackUp({ann, bob});
  const auto asksForGroups = server::carrying(yul::yul_im::Message::SharedGroupMembershipRequest);
  // Two faults follow each other: the first request is lost and newAnn killed, then the server
  // answers her with an error.
  server.intercept({server::Fate::Lose}, asksForGroups);
  changeDevice();
  server.awaitPacket(
      [&](auto& packet) { return packet.from == newAnn.pin && asksForGroups(packet); });
  newAnn.kill();
  server.behave();
  backups()->membershipResult = 1;
  newAnn.start();
  newAnn.awaitLog("ResultCode bad");
  // Reset before the disconnect, so that the request on the next connection gets a good answer.
  backups()->membershipResult = 0;
  server.disconnect(newAnn.pin);
  comesBack(team);
}

TEST_P(Recovery, CanBeTriedAgainWhenNobodyWasThere) {
  const Group team = meetAndBackUp({ann, bob});
  // Bob is the only other member, so with him away nobody can let her in.
  backups()->away = {bob.registrationId};
  changeDevice();
  const Json restore = restoreIs("RecoveryFailedSuggestManualRetry");
  backups()->away.clear();
  newAnn.groups.say(R"({"groupRestoreManualRetry":{"restoreStatusId":"$"}})",
                    restore["restoreStatusId"]);
  comesBack(team);
  converse(team, bob, newAnn, "hello");
}

TEST_P(Recovery, CanBeGivenUp) {
  // Ann is alone in the group, so this failure suggests no retry.
  meetAndBackUp({ann});
  changeDevice();
  const Json id = restoreIs("RecoveryFailed")["restoreStatusId"];
  newAnn.groups.element("groupRestoreStatus", fill(R"({"restoreStatusId":"$"})", id));
  newAnn.groups.say(
      R"({"requestListRemove":{"type":"groupRestoreStatus","elements":[{"restoreStatusId":"$"}]}})",
      id);
  EXPECT_THAT(newAnn.groups.list("groupRestoreStatus"), IsEmpty());
  eventually("the backup to forget her", [&] { return backedUp().empty(); });
}

TEST_P(Recovery, IsNoWayForAStrangerToRemoveAMember) {
  const Group team = meetAndBackUp({ann, bob});
  server.use<server::Messaging>()->send(bob.pin,
                                        Handshake(Handshake::Action::RecoveryJoinInitiated,
                                                  team.uniqueName, ann.registrationId, nullptr),
                                        dan);
  // Shows that Bob has dealt with Dan's handshake; without this wait, finding Ann still there
  // would prove nothing.
  bob.awaitLog("SharedGroupRecoveryPeerHandshake (Refused)");
  EXPECT_TRUE(membersOn(bob, team).contains(ann.pin));
}

}  // namespace
