/*
 * Stories of private chats between two phones, with a third as the outsider: requested, accepted
 * or declined, used, and ended by a user, by a second request or by silence. The fixture's helpers
 * build on one another: a request is sent, awaited on both sides, then accepted and awaited again.
 * Each phone knows the chat by its own URI, so a test has to use the one that belongs to the phone
 * it speaks through. The phones must be started as contacts before a chat is asked for.
 */
#include "protocol/chats/chat_messages.h"
#include "protocol/chats/conference_messages.h"
#include "testing/chat_story.h"

namespace {

using namespace std::chrono_literals;
using namespace testing_support;
using namespace yul::yul_im;

struct InPrivate : ChatStory {
  std::string request(Phone& phone, const Phone& invitee) {
    // The counter keeps the URIs of one test apart: p1, p2 and so on. It starts again with each
    // test, since each gets a fixture of its own.
    const std::string uri = "kmxpim://conversation/p" + std::to_string(++count);
    phone.say(
        R"({"startChat":{"conversationUri":"$","invitee":{"pin":"$"},"requestPrivate":true}})", uri,
        invitee.pin);
    return uri;
  }
  static std::string is(Phone& phone, const char* state) {
    return phone.seesIn("conversation", R"({"privateData":{"state":"$"}})", state)["privateUri"];
  }
  Chat ask() {
    request(ann, bob);
    // A braced list is evaluated from left to right, so Ann's URI becomes own and Bob's becomes
    // other.
    const Chat chat{is(ann, "Requested"), is(bob, "Requested")};
    bob.seesIn("participant", R"({"conversationUri":"$","userUri":"$"})", chat.other,
               userOf(bob, ann));
    return chat;
  }
  Chat establish() {
    const auto chat = ask();
    bob.say(R"({"conversationAccept":{"conversationUri":"$"}})", chat.other);
    is(ann, "Established");
    is(bob, "Established");
    return chat;
  }
  static void ends(Phone& phone, const char* reason) {
    const Json chat = phone.seesIn(
        "conversation", R"({"privateData":{"state":"Stopped","stopReason":"$"}})", reason);
    // The URI comes from the stopped entry itself, so the removal that is awaited is that of the
    // same chat.
    phone.seesRemoved("conversation", R"({"conversationUri":"$"})", chat["privateUri"]);
  }
  // Lets so many seconds have passed since the last that happened.
  static void age(Phone& phone, int seconds) {
    // There is no where clause, so this shifts every conversation the phone has.
    restartWith(phone, "update Conversations set MessageTimestamp = strftime('%s') - " +
                           std::to_string(seconds));
  }
  int count = 0;
};

TEST_F(InPrivate, NothingStaysWhenOneEndsIt) {
  startAsContacts({ann, bob});
  const auto chat = establish();
  const auto id = write(ann, chat.own, "between us");
  read(bob, gets(bob, "between us"));
  reaches(ann, id, "Read");
  stop(bob, chat.other);
  ends(bob, "LocalEnded");
  ends(ann, "RemoteEnded");
  for (Phone* phone : {&ann, &bob}) EXPECT_EQ(tablesWith(*phone, "between us"), Texts{});
}

TEST_F(InPrivate, ARequestIsDeclinedOrTakenBack) {
  startAsContacts({ann, bob});
  stop(bob, ask().other);
  for (Phone* phone : {&ann, &bob}) ends(*phone, "Declined");

  const auto chat = ask();
  // The id has to be read before the chat is stopped, because the late request below needs it when
  // the entry is gone.
  const auto id = externalIdOf(ann, chat.own);
  stop(ann, chat.own);
  for (Phone* phone : {&ann, &bob}) ends(*phone, "Cancelled");
  inject(bob, PrivateChatControl(id, PrivateChatControl::State::Requested, {}, {}), ann);  // late
  EXPECT_THAT(bob.list("conversation"), testing::IsEmpty());
}

TEST_F(InPrivate, ThereIsOneAtATime) {
  startAsContacts({ann, bob, cat});
  establish();
  request(cat, bob);
  ends(cat, "Busy");
  request(ann, cat);
  EXPECT_EQ(ann.list("conversation").size(), 1u);
  // The URI is written out because request takes a Phone, and nobody here has the pin "d". The
  // helper has used p1 to p3 by now, so p9 is free.
  ann.say(R"({"startChat":{"conversationUri":"kmxpim://conversation/p9","invitee":{"pin":"d"},
                           "requestPrivate":true}})");
  ann.seesRemoved("user", "{}");  // whom she doesn't get to know this way
}

TEST_F(InPrivate, RequestsThatCrossAgreeOnOneChat) {
  startAsContacts({ann, bob});
  // With both requests held, each phone has sent its own before it can hear of the other's.
  treat(Type::PrivateChatControl, {server::Fate::Hold});
  const Chat chat{request(ann, bob), request(bob, ann)};
  for (Phone* phone : {&ann, &bob}) awaitSent(*phone, Type::PrivateChatControl);
  server.behave();
  // Nobody sends conversationAccept here: two requests that cross count as consent.
  for (Phone* phone : {&ann, &bob}) is(*phone, "Established");
  write(ann, chat.own, "jinx");
  EXPECT_EQ(chatOf(gets(bob, "jinx")), chat.other);
}

TEST_F(InPrivate, AnUnansweredRequestRunsOutOnEitherSide) {
  ann.sleep(0s);
  startAsContacts({ann, bob});
  ask();
  // Only Bob's side is aged, yet both must report NoResponse. In the second round Ann's side runs
  // out first, and Bob is told Cancelled instead.
  age(bob, 28);
  for (Phone* phone : {&ann, &bob}) ends(*phone, "NoResponse");
  ask();
  ann.sleep(1min);  // in a moment, so that it can't run out for Bob first
  ann.pass();
  ends(ann, "NoResponse");
  ends(bob, "Cancelled");
}

TEST_F(InPrivate, AMinuteOfSilenceEndsIt) {
  ann.sleep(0s);
  startAsContacts({ann, bob});
  const auto chat = establish();
  age(ann, 10);
  bob.say(R"({"typingNotification":{"conversationUri":"$","typing":true}})", chat.other);
  // Time may only move on once Bob's typing has had its effect on Ann's side.
  ann.awaitLog("ConversationManager: Restarted ");
  ann.sleep(1min);
  ann.pass();
  for (Phone* phone : {&ann, &bob}) ends(*phone, "Inactivity");
}

TEST_F(InPrivate, AThirdWhoKnowsItsIdCanNeitherJoinNorWriteNorEndIt) {
  startAsContacts({ann, bob, cat});
  const auto id = externalIdOf(ann, establish().own);
  inject(ann, ConfInvite(id, "", {}, {}, {}, {}, {}, {}, {}, nullptr), cat);
  inject(ann, ConfJoin(id, cat.pin, {}, {}, {}, {}, nullptr), cat);
  inject(ann, ConfLeave(id, {}, nullptr), cat);
  inject(ann, wireText(1, "let me in", id), cat);
  awaitSent(ann, Type::PrivateChatControl, 2);
  inject(ann, PrivateChatControl(id, PrivateChatControl::State::Stopped, {}, {}), cat);
  EXPECT_EQ(contents(ann), Texts{});
  // Cat is missing, so she has not joined, and Ann and Bob are still there, so her Stopped has not
  // ended the chat. The rows are sorted by pin, so the expected order relies on Ann's pin being
  // the smaller.
  EXPECT_EQ(ann.sql("select Pin from Participants natural join Users order by 1"),
            (Texts{ann.pin, bob.pin}));
}

}  // namespace
