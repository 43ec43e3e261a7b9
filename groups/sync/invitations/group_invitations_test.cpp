// The bytes of a join, what somebody can do who doesn't keep to its steps, and older programs.
#include <gmock/gmock.h>

#include "groups/common/data_buffer.h"
#include "groups/common/record_names.h"
#include "groups/core/conversations/group_conversation.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "groups/sync/keys/primitives.h"
#include "groups/sync/keys/speke_data.h"
#include "groups/sync/wire/cmime.h"
#include "runtime/text/utf.h"
#include "testing/groups_circle.h"

namespace {

using namespace kgx;
using namespace kgx::msg::kgxk;
using namespace std::string_literals;
using testing_support::Circle;
using testing_support::TestEngine;
using Reason = InvitationRejectionMessage::Reason;

// Serializes the whole message with its group name. The default group gives the prefix \1\1g that
// the expected bytes below start with.
std::string bytesOf(const InnerMessage& inner, const std::string& group = "g") {
  utils::DataBuffer out;
  OutgoingKgxkMessage(group, inner).serialize(out);
  return out.bytes();
}

// Gives nothing if the bytes can't be read. The caller has to say whether an invitation is
// expected.
std::optional<IncomingKgxkMessage> parse(const std::string& bytes, bool isInvitation = false) {
  utils::DataBuffer in(bytes);
  return IncomingKgxkMessage::createInstance(in, isInvitation);
}

TEST(KeyMessages, HaveTheirLayouts) {
  // The s suffix is needed on these literals: many contain zero bytes, and a plain literal would
  // end at the first. The id 258 is 1 * 256 + 2 and so appears as \1\2, which would show swapped
  // bytes.
  const std::pair<InnerMessage, std::string> cases[] = {
      {InvitationMessage{.inviterPin = Pin("a"), .invitationId = 258, .groupIconIndex = 15},
       "\2\4\0\0\0\x0a\5\2\1\2\x0a\2\0\0\x0b\1\0\x21\1\x80"s},
      {JoinMessage{258, "s", "d", "e", 7, true}, "\x30\x12\1\2\1s\1d\1e\0\0\0\0\0\0\0\7\0\1"s},
      {JoinMessage{258, "", "", "", 7, true, 1}, "\x30\x10\1\2\0\0\0\0\0\0\0\0\0\0\7\0\1\x81"s},
      {InviterKeyConfirmationMessage{258, "s", "d", "e", "x", 7, "k"},
       "\x31\x14\1\2\1s\1d\1e\1x\0\0\0\0\0\0\0\7\1k"s},
      {JoinerKeyConfirmationMessage{258, "y"}, "\x32\4\1\2\1y"s},
      {InvitationRejectionMessage{Reason::NoInvitation}, "\x7f\1\2"s},
      {InvitationRejectionMessage{Reason::NoInvitation, 0x1234}, "\x7f\3\2\x12\x34"s}};
  for (const auto& [message, bytes] : cases) {
    EXPECT_EQ(bytesOf(message), "\1\1g" + bytes);
    const bool isInvitation = std::holds_alternative<InvitationMessage>(message);
    // Reads the bytes and writes them again, so a field that is lost or changed in reading shows
    // up without comparing the messages field by field.
    EXPECT_EQ(bytesOf(parse("\1\1g" + bytes, isInvitation).value().inner), "\1\1g" + bytes);
  }
}

TEST(KeyMessages, OfOtherVersionsAreRead) {
  // This join ends after its three keys, with nothing for the nonce and what follows it, and is
  // therefore taken for one of an older program.
  EXPECT_FALSE(std::get<JoinMessage>(parse("\1\1g\x30\x08\1\2\1s\1d\1e")->inner).isCurrent);
  EXPECT_EQ(std::get<InvitationMessage>(parse("\1\1g\x40\2..\x08\1n", true)->inner).inviterName,
            "n");
  // An unknown type isn't an error: the message is there, but holds the first alternative, the one
  // that answerTo below returns for silence.
  EXPECT_EQ(parse("\1\1g\x33\1.")->inner.index(), 0u);
  const std::string longName(200, 'n');
  EXPECT_EQ(parse(bytesOf(JoinMessage(), longName))->groupName, longName);
  EXPECT_FALSE(parse("\1\1g\x40\x8f\xff\xff\xff\x7a", true));
}

TEST(KeyMessages, CutLongTextsBetweenCharacters) {
  const std::string letters = "\u044f\u044f\u044f\u044f\u044f\u044f\u044f\u044f";  // 16 bytes
  InvitationMessage message;
  // 17 times 16 bytes make 272, more than is kept. The 254 bytes that are expected are 127 whole
  // letters; a cut at 255 would leave half of the next one.
  for (int i = 0; i < 17; ++i) message.groupDescription += letters;
  const auto read = std::get<InvitationMessage>(parse(bytesOf(message), true)->inner);
  EXPECT_EQ(read.groupDescription, message.groupDescription.substr(0, 254));
}

TEST(KeyConfirmation, CoversAllThatWasExchanged) {
  const data::GroupInvitation invitation{
      .invitationId = 258, .groupName = "g", .inviterPin = Pin("a")};
  // Own values are odd and the joiner's even, so the run \1 to \6 in the expected text proves that
  // they alternate: own, his, own, his. The \1\2 before it, between the two PINs, is the
  // invitation id 258.
  const invite::Exchange exchange{invitation, Pin("b"), {"\1", "\3", "\5"}, {"\2", "\4", "\6"}};
  EXPECT_EQ(exchange.calculateKeyConfirmation("key", invite::Exchange::Flow::Inviter).value(),
            crypto::calculateMessageDigest("key", "g\0\0\0\x0a\1\2\0\0\0\x0b\1\2\3\4\5\6\0\2"s));
}

TEST(PagerMessage, CarriesAnInvitationInEitherEncoding) {
  // 114 bytes are 152 characters in Base64, exactly two lines of 76, and bytes of \xff become
  // slashes. So the line break inside the encoded data is tested as well.
  const std::string invitation(114, '\xff'), line(76, '/');
  const std::string text =
      std::string(cmime::separatorLine) + "kgx:no;kgx:" + line + "\r\n" + line + ';';
  const std::string head =
      "\2\x10\x08\1s\4\x08"
      "0000000b\1\x08"
      "0000000a\0\1\2\x08\1\0\x81\x34\0"s;
  EXPECT_EQ(cmime::buildMessageFromPager(Pin("b"), Pin("a"), "s", "kgx:no;", invitation),
            head + text);
  // Only the text is widened to UTF-16; the head stays in bytes in both forms.
  std::string wide = head;
  yul::string::utf16::fromUtf8(wide, text, 0, text.npos, true);
  for (const std::string& message : {head + text, wide}) {
    std::string body;
    EXPECT_EQ(cmime::parseMessageFromPager(message, &body), invitation);
    // The body itself starts with kgx: here, and must neither be taken for the invitation nor be
    // cut off.
    EXPECT_EQ(body, "kgx:no;");
  }
  EXPECT_THROW(cmime::parseMessageFromPager(head + "kgx:;"), cmime::invalid_message);
}

// Ann has invited Dan.
struct Inviter : testing::Test, Circle {
  Inviter() : Circle(false) {}

  // Hands Ann a message as if it came from the given PIN and returns the last thing she sent for
  // it. If she stays silent the result has index 0.
  InnerMessage answerTo(const Pin& from, const InnerMessage& message) {
    ann.sent.clear();
    ann.receive(from.text(), {unsent::kgxk, {}, 1, bytesOf(message, name)});
    return ann.sent.empty() ? InnerMessage() : parse(ann.sent.back().data).value().inner;
  }
  // Reads the invitation anew each time, since Ann changes it in her database. If she has removed
  // it, value() throws and the test fails.
  data::GroupInvitationSent stored() { return ann->db.getGroupSentInvitation(id).value(); }

  const Pin dan{"2d000004"}, eve{"2e000005"};
  // The order of these members matters: the id needs dan, and join below needs both the id and the
  // key.
  const std::uint16_t id =
      ann->invitations.sent->sendInvitationByPin(group(ann), dan, "", {"q", "a"})->invitationId;
  // One valid public key serves for all three fields of the join. It has to be a real one, because
  // Ann calculates a shared key from it before she answers.
  const std::string key = crypto::SpekeData("b", false, testing_support::crypto()).publicKey();
  const JoinMessage join{id, key, key, key, 1, true};
};

TEST_F(Inviter, ListensToNobodyButTheInvitee) {
  // Eve knows the right id, but the invitation is for Dan, so for her there is none. Her rejection
  // must not count either: the tries stay at 10 and Dan's invitation isn't marked.
  EXPECT_EQ(std::get<InvitationRejectionMessage>(answerTo(eve, join)).reason, Reason::NoInvitation);
  answerTo(eve, InvitationRejectionMessage{Reason::Declined, id});
  EXPECT_EQ(stored().numTries, 10u);
  EXPECT_FALSE(stored().isRejected);
}

TEST_F(Inviter, LetsNobodyInWhoHasNotProvedThePassword) {
  // No join was answered yet, so the stored expected confirmation is empty as well; two empty
  // values must not pass for a match.
  answerTo(dan, JoinerKeyConfirmationMessage{id, ""});
  const auto proof = std::get<InviterKeyConfirmationMessage>(answerTo(dan, join)).confirmation;
  // Sends Ann's own proof back to her. It is made for the other direction and can't serve as his.
  answerTo(dan, JoinerKeyConfirmationMessage{id, proof});
  EXPECT_FALSE(ann->db.isMemberInGroup(groupId, dan));
  // One join was counted, from 10 to 9. The two wrong confirmations cost nothing, and with tries
  // left the invitation stays.
  EXPECT_EQ(stored().numTries, 9u);
}

TEST_F(Inviter, AnswersNobodyWithoutEnd) {
  int answers = 0;
  // Ids are tried in turn, and Eve gets a rejection for each until her quota of 100 is used up;
  // the other 100 requests meet silence.
  for (std::uint16_t other = 0; other < 200; ++other) {
    JoinMessage guess = join;
    guess.invitationId = other;
    answers += answerTo(eve, guess).index() != 0;
  }
  EXPECT_EQ(answers, 100);
  // The quota is kept for each PIN, so Eve's requests don't lock out Dan.
  EXPECT_NE(answerTo(dan, join).index(), 0u);
}

// Bob is invited to a group that he isn't in.
struct Invitee : testing::Test, Circle {
  // Deletes the group in Bob's own database only; it isn't the leaving that OlderProgram goes
  // through, where the others are told.
  Invitee() : Circle(false) { bob->db.deleteGroup(group(bob), false); }

  // The sender and the inviter named in the invitation are given separately, so that a test can
  // make them differ.
  void arrives(const Pin& from, data::GroupInvitationSent invitation, const Pin& inviter) {
    invitation.inviterPin = inviter;
    bob->proxy.handleInboundMessage(
        unsent::cmime, {from.text(), {}},
        cmime::buildMessageFromPager(bob.pin, from, "s", "Hi",
                                     invite::createOutgoingInvitationData(invitation)));
  }
  // The question is its own answer. Left empty, there is no password and an empty text is
  // accepted.
  data::GroupInvitationSent invite(const std::string& question = "") {
    return ann->invitations.sent->sendInvitationByPin(group(ann), bob.pin, "", {question, question})
        .value();
  }
  std::vector<data::GroupInvitation> waiting() {
    std::vector<data::GroupInvitation> all;
    bob->db.getReceivedGroupInvitations(all);
    return all;
  }

  const Pin eve{"2e000005"};
};

TEST_F(Invitee, HearsFromEachInviterInHisOwnNameOnly) {
  // Eve sends an invitation that names Ann as the inviter; it must not be shown at all.
  arrives(eve, invite(), ann.pin);
  EXPECT_TRUE(waiting().empty());
  arrives(ann.pin, invite(), ann.pin);
  arrives(eve, invite(), eve);
  ASSERT_EQ(waiting().size(), 2u);
  EXPECT_EQ(waiting()[0].inviterPin, ann.pin);
  for (int i = 0; i < 30; ++i) {
    auto other = invite();
    other.groupName = "Other " + std::to_string(i);
    arrives(eve, other, eve);
  }
  // Ann's one and 20 of Eve's 31: a flood from one inviter is limited and doesn't push out what
  // another has sent.
  EXPECT_EQ(waiting().size(), 21u);

  ASSERT_TRUE(bob->invitations.joining->acceptInvitation(waiting()[0].rowId, ""));
  carry();
  EXPECT_TRUE(ann->db.isMemberInGroup(groupId, bob.pin));
  // Once he is in, no invitation to a group of this name is left waiting, whoever sent it.
  EXPECT_EQ(std::ranges::count(waiting(), name, &data::GroupInvitation::groupName), 0);
}

TEST_F(Invitee, NeedNotAcceptTwice) {
  arrives(ann.pin, invite(), ann.pin);
  ASSERT_TRUE(bob->invitations.joining->acceptInvitation(waiting().at(0).rowId, ""));
  // Arrives after he has accepted but before anything was carried, so the join is still under way
  // and must go on undisturbed.
  arrives(ann.pin, invite(), ann.pin);
  carry();
  EXPECT_TRUE(bob->db.getGroup(name) && !group(bob).availability());
  EXPECT_TRUE(waiting().empty());
}

TEST_F(Invitee, NeedNotAnswerTwiceWhenTheRelayRepeatsItself) {
  const auto asked = invite("colour");
  arrives(ann.pin, asked, ann.pin);
  ASSERT_TRUE(bob->invitations.joining->acceptInvitation(waiting().at(0).rowId, "colour"));
  // The very same invitation once more. It must not set him back to being asked for the password.
  arrives(ann.pin, asked, ann.pin);
  carry();
  EXPECT_TRUE(bob->db.getGroup(name) && !group(bob).availability());
  EXPECT_TRUE(waiting().empty());
}

TEST_F(Invitee, JoinsByTheFirstAnswerAndStaysWhateverComesLater) {
  for (auto* inviter : {&ann, &cat}) {
    auto& from = *inviter;
    from->keyManager.deleteMemberKey(groupId, bob.pin, 1);
    arrives(from.pin,
            from->invitations.sent->sendInvitationByPin(group(from), bob.pin, "", {}).value(),
            from.pin);
  }
  // Both are accepted before anything is carried, which leaves two joins in bob.sent: Ann's first,
  // Cat's last.
  for (const auto& each : waiting())
    ASSERT_TRUE(bob->invitations.joining->acceptInvitation(each.rowId, ""));
  ASSERT_EQ(bob.sent.size(), 2u);
  // Held back while the join with Ann is completed. Cat learns of the new member from the group,
  // not from this packet.
  const Packet late = bob.sent.back();  // cat's phone is off
  bob.sent.pop_back();
  carry();
  ASSERT_TRUE(bob->db.getGroup(name) && !group(bob).availability());
  ASSERT_TRUE(cat->db.isMemberInGroup(groupId, bob.pin));

  // Now Cat gets a join for an invitation that is older than his membership. She has to refuse it
  // without removing him, which is what prv_hasJoinedSince is for.
  cat.receive(bob.pin.text(), late);
  carry();
  EXPECT_TRUE(bob->db.getGroup(name));
  for (auto* other : {&ann, &cat}) EXPECT_TRUE((*other)->db.isMemberInGroup(groupId, bob.pin));
}

// Its join is still on the phone.
TEST_F(Invitee, IsNotRemovedForACodeThatHadToWait) {
  for (auto* other : {&ann, &cat}) (*other)->keyManager.deleteMemberKey(groupId, bob.pin, 1);
  const auto code = cat->invitations.sent->getCodeInvitation(group(cat)).value();
  const auto scanned = bob->invitations.received->onInvitationReceived(
      invite::createOutgoingInvitationData(code), true);
  ASSERT_TRUE(bob->invitations.joining->acceptInvitation(scanned.rowId, ""));
  // The join to Cat is reported as not sent, so Bob's program still has it. Taking bob.sent away
  // keeps carry from delivering it after all.
  bob.report(std::exchange(bob.sent, {}).at(0), yul::hvx::DeliveryInfo::Status::Error,
             yul::hvx::DeliveryInfo::Error::NotSent);
  arrives(ann.pin, invite(), ann.pin);
  ASSERT_TRUE(bob->invitations.joining->acceptInvitation(waiting().back().rowId, ""));
  carry();
  ASSERT_TRUE(cat->db.isMemberInGroup(groupId, bob.pin));

  // A lost and renewed connection gives Bob's program the occasion to send what had to wait. By
  // then he is in through Ann, and he has to remain so on both phones.
  for (const bool connected : {false, true}) bob->core.onTransportConnected(connected);
  carry();
  EXPECT_TRUE(bob->db.getGroup(name));
  EXPECT_TRUE(cat->db.isMemberInGroup(groupId, bob.pin));
}

// Cat's program is of an older version: it folds answers in its own way, its joins say less, and
// its records don't name the account of who made them.
struct OlderProgram : testing::TestWithParam<bool>, Circle {
  // The parameter says whether the group is protected.
  OlderProgram() : Circle(GetParam()) {
    // The same password record goes into all three databases directly, so joins later can use one
    // answer everywhere.
    for (auto* engine : {&ann, &bob, &cat})
      (*engine)->db.createRecord(groupId, tables::admin, {keys::passphrase, answer});
    ann.ask(R"({"groupConversationStart":{"groupUri":")" + group(ann).uri() +
            R"(","name":"Talk"}})");
    carry();
  }

  Packet underway(TestEngine& from, const Packet& packet) override {
    // Only what Cat sends is altered; what she receives comes as the others wrote it.
    if (&from != &cat) return packet;
    Packet older = packet;
    if (packet.type == unsent::kgxk) {
      auto message = parse(packet.data).value();
      // Marked as not current, the join is serialized again in the shorter form of older programs.
      if (auto* join = std::get_if<JoinMessage>(&message.inner)) join->isCurrent = false;
      // Other key messages pass through here too and are only read and written again.
      older.data = bytesOf(message.inner, name);
    } else if (cat->db.getGroup(name)) {
      // These packets have to be opened, changed and packed again, which is done only while Cat
      // has the group.
      auto datums = open(cat, packet);
      for (auto& datum : datums) {
        if (auto* change = std::get_if<msg::kgxd::RecordMessage>(&datum))
          change->record.creatorRegistrationId = 0;
      }
      older.data = pack(cat, datums).data;
    }
    return older;
  }
  void leave(TestEngine& who) {
    who.ask(R"({"groupLeave":{"groupUri":")" + group(who).uri() + R"("}})");
    carry();
    // Ann is the one asked, so the leaving must really have been carried to her.
    EXPECT_FALSE(ann->db.isMemberInGroup(groupId, who.pin));
  }
  void join(TestEngine& inviter, TestEngine& joiner) {
    auto sent = inviter->invitations.sent
                    ->sendInvitationByPin(group(inviter), joiner.pin, "", {"q", answer})
                    .value();
    if (&inviter == &cat) {
      // Makes Cat use her legacy pair even where the current one would be chosen. It is stored
      // before the invitation is built, so that what she offers and what she calculates with later
      // agree.
      sent.localSpekeKeys = sent.localLegacySpekeKeys;
      inviter->db.updateGroupInvitation(sent);
    }
    joiner->proxy.handleInboundMessage(
        unsent::cmime, {inviter.pin.text(), {}},
        cmime::buildMessageFromPager(joiner.pin, inviter.pin, "s", "Hi",
                                     invite::createOutgoingInvitationData(sent)));
    auto received = joiner->db.getGroupInvitationByGroupName(name, false).value();
    // Cat as the joiner treats the invitation in the old way. This must be saved before
    // acceptInvitation, which gets only the row id.
    received.isLegacy = &joiner == &cat;
    joiner->db.updateGroupInvitation(received);
    EXPECT_TRUE(joiner->invitations.joining->acceptInvitation(received.rowId, answer));
    carry();
  }
  void write(TestEngine& from, const std::string& text) {
    std::vector<data::GroupConversation> conversations;
    from->conversations.listConversations(group(from).id(), conversations);
    from.ask(R"({"groupMessageSend":{"conversationMessagesUri":")" + conversations.at(0).uri() +
             R"(","message":")" + text + R"("}})");
    carry();
    // The writer is checked along with the readers. The text is looked for among all that is in
    // shown, so give each call a text that wasn't used before.
    for (auto* to : {&ann, &bob, &cat})
      EXPECT_THAT(to->shown, testing::Contains(testing::HasSubstr(text))) << to->pin;
  }

  const std::string answer = "Apple-Pie 1";
};
// Runs each test twice, for a plain and for a protected group, where the join also has to hand
// over the group key.
INSTANTIATE_TEST_SUITE_P(Group, OlderProgram, testing::Bool(),
                         [](auto& info) { return info.param ? "Protected" : "Plain"; });

TEST_P(OlderProgram, JoinsWritesReadsAndLeaves) {
  // Everybody starts as a member, so Cat must leave before she can join. Writing in both
  // directions then shows that each side can read the other.
  leave(cat);
  join(ann, cat);
  write(cat, "from the older");
  write(bob, "to the older");
  leave(cat);
}

TEST_P(OlderProgram, Invites) {
  leave(bob);
  // The other way round: the older program is the inviter, and Bob's current one has to get along
  // with its answers.
  join(cat, bob);
  write(bob, "here again");
  write(cat, "welcome");
}

}  // namespace
