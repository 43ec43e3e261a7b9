// A member comes back, on a new device or by hand, and something goes wrong on the way.
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "groups/common/record_names.h"
#include "groups/core/members/group_members.h"
#include "groups/sync/backup/recovery_helper.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/text/base64.h"
#include "testing/captured_log.h"
#include "testing/groups_circle.h"
#include "testing/sqlite.h"

// Added to each clock reading, and only ever raised by skip(); the fixture's destructor sets it
// back, so that the next test starts at the real time.
static std::time_t skippedSeconds = 0;

// All clocks of this program jump together.
extern "C" int clock_gettime(clockid_t clock, timespec* now) noexcept {
  // The system call is made directly, because this definition takes the place of the library's
  // function and calling that by name would recurse.
  const auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, now));
  if (!result) now->tv_sec += skippedSeconds;
  return result;
}

namespace {

using namespace kgx;
using namespace std::chrono_literals;
using namespace yul::yul_im;
using testing::HasSubstr;
using testing::Not;
using testing_support::Circle;
using testing_support::TestEngine;
using State = data::GroupRestore::State;

constexpr char serverId[] = "77";

// Bob helps. The relay reports no deliveries.
struct Returning : testing::Test, Circle {
  Returning() : Circle(false) {
    bob->db.createRecord(groupId, tables::server, {keys::serverGroupId, serverId});
  }
  ~Returning() override { skippedSeconds = 0; }

  // Moving the clock alone runs nothing; spinning the loop afterwards lets the timers that have
  // come due fire.
  void skip(std::chrono::seconds time) {
    skippedSeconds += time.count();
    loop.spin();
  }
  // Passes packets between Bob and one other device until neither has anything left to send. What
  // is addressed to somebody else is dropped, so the rest of the circle hears nothing of it.
  void carryWith(TestEngine& other) {
    while (!bob.sent.empty() || !other.sent.empty()) {
      for (const auto& [from, to] : {std::pair(&bob, &other), std::pair(&other, &bob)}) {
        // The queue is taken out first, since receiving and applying a packet can append new ones
        // to it.
        for (const auto& packet : std::exchange(from->sent, {})) {
          if (!std::ranges::count(packet.to, to->pin.text())) continue;
          to->receive(from->pin.text(), packet);
          apply(*to, packet.id);
        }
      }
    }
  }
  // The way without the server: Bob invites the pin, the joiner gets the invitation in its
  // outgoing form and accepts it, and carryWith() exchanges what follows.
  void joinByHand(TestEngine& joiner) {
    const auto invitation =
        bob->invitations.sent->sendInvitationByPin(group(bob), joiner.pin, "", {});
    const auto received = joiner->invitations.received->onInvitationReceived(
        invite::createOutgoingInvitationData(invitation.value()), false);
    ASSERT_TRUE(joiner->invitations.joining->acceptInvitation(received.rowId, ""));
    carryWith(joiner);
  }
  bool isMember(const TestEngine& who) { return bob->db.isMemberInGroup(groupId, who.pin); }
  bool isAdmin(const TestEngine& who) { return bob->db.isMemberAdmin(groupId, who.pin); }

  // The server's part: it names the account of the new device to Bob, and answers his invitation.
  std::string vouchFor(const TestEngine& account) {
    // Ties the pin of the new device to the given account. The invitation that Bob makes for it is
    // the last in his list, and is returned in base64, as handleRecoveryStep7 takes it.
    bob->backup.helper->handleRecoveryStep5(
        {1, serverId, account.registrationId, newAnn.pin.text(), 0});
    std::string text;
    yul::string::base64::encode(yul::string::base64::standard, text,
                                invite::createOutgoingInvitationData(invited().back()));
    return text;
  }
  std::vector<data::GroupInvitationSent> invited() {
    std::vector<data::GroupInvitationSent> sent;
    bob->db.getSentInvitationRecords(sent);
    return sent;
  }
  // The new device's pin asks Bob for the place of an account. The account may differ from the one
  // given to vouchFor(), which is what the first test relies on.
  void claim(const TestEngine& account) {
    bob->backup.helper->handleRecoveryStep8(newAnn.pin, name, account.registrationId);
  }
  // Leaves the new device with one restore in SharedGroupRecoveryRequestSent, which
  // answerRestore() can then move on.
  void beginRestore() {
    List<SharedGroup> groups;
    groups.push_back(newAnn->backup.makeEntry(serverId, "Team"));
    newAnn->backup.restorer->handleRecoveryStep3({0, std::move(groups), {}});
  }
  void answerRestore(const std::string& invitation) {
    newAnn->backup.restorer->handleRecoveryStep7({SharedGroupRecoveryResponse::ResultCode::Ok,
                                                  newAnn->backup.makeEntry(serverId, "Team"),
                                                  invitation,
                                                  {}});
  }
  auto state() { return newAnn->db.getGroupRestore(serverId).value().state; }
  auto waiting() { return newAnn->db.getGroupInvitationByGroupName(name, true); }

  // Another pin with Ann's registration id: the same account on a second device.
  TestEngine newAnn{loop, "2a000011", ann.registrationId};
};

TEST_F(Returning, TakesOnlyThePlaceThatTheServerHasNamed) {
  vouchFor(cat);
  // What the server has named must outlast a restart, as the later claim for Cat still succeeds.
  bob.restart();
  claim(ann);
  EXPECT_TRUE(isAdmin(ann));

  const testing_support::CapturedLog log;
  claim(cat);
  // Cat's old entry goes at once, but the go-ahead is held back. As no delivery is ever reported,
  // only the 30 seconds release it.
  EXPECT_FALSE(isMember(cat));
  EXPECT_THAT(log.text(), Not(HasSubstr("(Proceed)")));
  skip(30s);
  EXPECT_THAT(log.text(), HasSubstr("(Proceed)"));
}

TEST_F(Returning, HasAWeekToDoIt) {
  vouchFor(ann);
  // Eight days are one too many: the claim has no effect, and Ann's old device keeps its place.
  skip(24h * 8);
  claim(ann);
  EXPECT_TRUE(isMember(ann));
}

TEST_F(Returning, UsesUpAllInvitations) {
  // This invitation is never handed over. Joining with the second one, from joinByHand(), has to
  // clear it as well.
  ASSERT_TRUE(bob->invitations.sent->sendInvitationByPin(group(bob), newAnn.pin, "", {}));
  joinByHand(newAnn);
  EXPECT_TRUE(isMember(newAnn));
  EXPECT_THAT(invited(), testing::IsEmpty());
}

// Two remove each other, and the third hears of one removal first.
TEST_F(Returning, WhoWasRemovedIsToldWhenHeWrites) {
  const auto remove = [](TestEngine& admin, const TestEngine& member) {
    auto queue = admin->syncSender.createSyncQueue(groupId);
    queue.addAllMembers();
    queue.addKey(tables::groupMembers, member.pin.text());
    queue.process();
  };
  // Both removals are queued before carry() delivers anything, so they cross on the way.
  remove(ann, bob);
  remove(bob, ann);
  carry();
  EXPECT_TRUE(bob->db.getGroup(name));
  skip(3min);
  carry();
  EXPECT_FALSE(bob->db.getGroup(name));
  EXPECT_TRUE(ann->db.isMemberInGroup(groupId, cat.pin));
  EXPECT_TRUE(cat->db.isMemberInGroup(groupId, ann.pin));

  // Not who has joined again, and has only overtaken his inviter.
  const auto key = ann->keyManager.getMemberKeyRecord(groupId, cat.pin).value();
  // Ann lacks Cat's key just while the ping arrives. It is back before the three minutes are over,
  // so she must not tell Cat to go.
  ann->keyManager.deleteMemberKey(groupId, cat.pin, key.time + 1);
  tell(cat, ann, {msg::kgxd::PingMessage{}});
  ann->keyManager.createMemberKeyRecord(groupId, key);
  // Drops what was queued earlier, so that the check below sees only what the wait brings.
  ann.sent.clear();
  skip(3min);
  EXPECT_THAT(ann.sent, testing::IsEmpty());
}

// He hadn't the group for a moment, and nobody could hear that he has it again.
TEST_F(Returning, NobodyHasToGoBecauseAnAdminWasAway) {
  ann->db.setGroupMemberQuestionable(groupId, bob.pin, true, utils::nowMs());
  ann->inactiveMembers.setOutOfCoverage(cat.pin, true);
  // Long enough for any patience with the two marks above to run out; neither may cost a member
  // his place, even after a restart and a new attempt to send.
  skip(24h * 100);
  ann.restart();
  ann->core.retryToSendUnackedMessages();
  EXPECT_TRUE(ann->db.isMemberInGroup(groupId, bob.pin));
  EXPECT_TRUE(ann->db.isMemberInGroup(groupId, cat.pin));
}

// The server still names the device that she had before.
TEST_F(Returning, NobodyHasToGoForAnOldList) {
  utils::MemberSet listed;
  listed.serverGroupId = serverId;
  listed.push_back(cat.registrationId, "2c000033");
  bob->groups.members->updateGroupMemberPins(listed);
  // The list has Cat's account with another pin, so Bob drops the pin she really uses. Her ping
  // then comes from a non-member, yet it mustn't end the group for her.
  ASSERT_FALSE(isMember(cat));
  tell(cat, bob, {msg::kgxd::PingMessage{}});
  skip(3min);
  carry();
  EXPECT_TRUE(cat->db.getGroup(name));
}

TEST_F(Returning, IsAnAdminAgainAlsoAtTheSecondTry) {
  beginRestore();
  answerRestore(vouchFor(ann));
  claim(ann);
  skip(1h);
  EXPECT_EQ(state(), State::NegotiatingReEntryWithDevice);
  skip(1h);
  // At two hours sharp the timer can find the restore not yet past the limit and set itself again
  // with 30 seconds of slack; 31 seconds get past that too.
  skip(31s);
  ASSERT_EQ(state(), State::RecoveryFailedSuggestManualRetry);

  newAnn->backup.restorer->retryRecoveryStep3(serverId);
  answerRestore(vouchFor(ann));
  // The first claim has already taken the old device out of the group, so the admin right has to
  // come from what Bob kept, not from a current member entry.
  claim(ann);
  newAnn->backup.restorer->handleRecoveryStep9(bob.pin, true, name, 0);
  // One from each try; joining once must use up both.
  EXPECT_EQ(invited().size(), 2u);
  carryWith(newAnn);
  EXPECT_TRUE(isAdmin(newAnn));
  EXPECT_THAT(invited(), testing::IsEmpty());
}

TEST_F(Returning, LeavesNoRightsToWhoeverHasThePinLater) {
  vouchFor(ann);
  claim(ann);
  // The pin that was promised Ann's place, now with a different account.
  TestEngine dan(loop, newAnn.pin.text(), 1004);
  joinByHand(dan);
  // The same wait after which the third device below becomes an admin, so a right that merely
  // comes late would show here too.
  skip(360s);
  EXPECT_TRUE(isMember(dan));
  EXPECT_FALSE(isAdmin(dan));

  // Her own account has them again, a while after it is back.
  TestEngine third(loop, "2a000021", ann.registrationId);
  joinByHand(third);
  EXPECT_FALSE(isAdmin(third));
  skip(360s);
  EXPECT_TRUE(isAdmin(third));
}

TEST_F(Returning, GoesOnWhenNobodyConfirmsTheRemoval) {
  // Whoever had let her in had a clock that was ahead.
  auto key = bob->keyManager.getMemberKeyRecord(groupId, ann.pin).value();
  // Takes the original time before the next line moves that a year ahead, 31536000000 ms; the
  // other order would put both in the future.
  key.timeReceived = key.time;
  key.time += std::chrono::milliseconds(24h * 365).count();
  ASSERT_TRUE(bob->keyManager.createMemberKeyRecord(groupId, key));
  skip(1s);
  TestEngine reinstalled(loop, ann.pin.text(), ann.registrationId);
  joinByHand(reinstalled);
  // Same pin and account as before, so the old entry must go first. Nobody confirms that, and
  // after 30 seconds Bob carries on regardless.
  EXPECT_FALSE(isMember(ann));
  skip(30s);
  carryWith(reinstalled);
  EXPECT_TRUE(isAdmin(ann));
}

TEST_F(Returning, IsNotEndedByAnInvitationWithItsProvisionalName) {
  beginRestore();
  auto forged = bob->invitations.sent->sendInvitationByPin(group(bob), newAnn.pin, "", {}).value();
  // The name that stands in until a real invitation brings the group's own; an invitation bearing
  // it must not be matched to the restore.
  forged.groupName = newAnn->db.getGroupRestore(serverId).value().groupUniqueName;
  newAnn->invitations.received->onInvitationReceived(invite::createOutgoingInvitationData(forged),
                                                     false);
  EXPECT_EQ(state(), State::SharedGroupRecoveryRequestSent);
}

TEST_F(Returning, KeepsTheFirstUsableInvitationForAQuarterOfAnHourUnlessItIsRefused) {
  beginRestore();
  // Makes the database refuse to put the group's name into the restore. The restore must then
  // fail, and no invitation may be left waiting from the half-finished step.
  testing_support::run(newAnn->db.database(),
                       "create trigger broken before update of GroupUniqueName on RestoreTable "
                       "begin select raise(abort, 'broken'); end");
  answerRestore(vouchFor(ann));
  EXPECT_EQ(state(), State::RecoveryFailedSuggestManualRetry);
  EXPECT_FALSE(waiting());
  testing_support::run(newAnn->db.database(), "drop trigger broken");

  // The failed restore still takes a later answer, without a retry in between.
  answerRestore(vouchFor(ann));
  const auto first = waiting().value().invitationId;
  answerRestore(vouchFor(ann));
  EXPECT_EQ(waiting().value().invitationId, first);
  // One second more than 15 * 60 = 900; before that, a further answer leaves the first invitation
  // in place.
  skip(901s);
  answerRestore(vouchFor(ann));
  EXPECT_NE(waiting().value().invitationId, first);

  // Cat didn't invite, so her refusal changes nothing; the same refusal from Bob removes the
  // invitation and ends the restore.
  newAnn->backup.restorer->handleRecoveryStep9(cat.pin, false, name, 0);
  EXPECT_TRUE(waiting());
  newAnn->backup.restorer->handleRecoveryStep9(bob.pin, false, name, 0);
  EXPECT_FALSE(waiting());
  EXPECT_EQ(state(), State::RecoveryFailed);
}

}  // namespace
