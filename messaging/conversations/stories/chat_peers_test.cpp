/*
 * Feeds a phone messages that a peer could forge, repeat or send out of order, and checks what it
 * stores and shows. Most are injected directly with a chosen sender, so no second phone has to
 * cooperate. Since a rejected message shows nothing, the stories compare table contents, and
 * several first wait for a visible reaction so that the check doesn't come too early.
 */
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/chats/file_transfer.h"
#include "testing/chat_story.h"

namespace {

using namespace testing_support;
using namespace yul::yul_im;

// What peers may send, and what they may not.
struct Peers : ChatStory {
  void startAnnAlone() {
    ann.setUp({bob, cat});
    ann.start();
  }
};

TEST_F(Peers, NobodyTouchesWhatOthersWroteOrGot) {
  ann.setUp({bob, cat});
  bob.setUp({ann, cat});
  start({ann, bob});
  const auto chat = talk(ann, bob);
  const auto convId = externalIdOf(ann, chat.own);
  const auto id = std::stoi(ann.sql("select ExternalId from TextMessages").at(0));
  // The comma makes the write happen first; the value is the token read after it. The id above was
  // read while "hello" was the only text.
  const auto token = (write(ann, chat.own, "timed", R"("ephemeral":{"viewTime":5})"),
                      ann.sql("select Token from EphemeralMetaData").at(0));
  reaches(ann, "2", "Delivered");

  inject(bob, ConversationStatus(ConversationStatus::Status::Shred, convId, {}), cat);
  for (Phone* phone : {&ann, &bob}) {  // who knows a chat's id may speak in it
    // This one is accepted, as the third row below shows, while the recall by the same sender must
    // change nothing.
    inject(*phone, wireText(9, "me too", convId), cat);
    inject(*phone, MessageRecallRequest(id, convId, {}), cat);
  }
  // Bob got this text but didn't write it, so he can't recall it. His response answers no request
  // of Ann's.
  inject(ann, MessageRecallRequest(id, convId, {}), bob);
  inject(ann, MessageRecallResponse(id, convId, true), bob);
  inject(ann, ReadReceipt(id, convId), cat);
  List<ReadReceiptInfo> entries;
  entries.push_back(std::make_unique<ReadReceiptInfo>(ann.registrationId, std::vector{id}));
  inject(ann, ReadReceipt2(convId, std::move(entries)), cat);
  inject(ann, EphemeralMessageUpdate(token, true, true), cat);

  for (Phone* phone : {&ann, &bob}) {
    // The unchanged State shows that Cat's receipts didn't count, and the NULLs show that no
    // recall took hold.
    EXPECT_EQ(phone->sql("select Content, State, RecallState from TextMessages order by Ordinal"),
              (Texts{"hello|4|NULL", "timed|4|NULL", "me too|4|NULL"}));
  }
}

TEST_F(Peers, ATextThatComesTwiceIsStoredOnce) {
  startAnnAlone();
  // Each id comes twice, so four messages make two rows. Id 1 from Cat in another chat is a text
  // of its own, which makes three.
  for (const auto id : {1, -1, 1, -1}) {
    auto text = wireText(id, "again", "CHAT");
    text.context = std::make_unique<TextMessageContext>(TextMessageContextType::Quote, "no JSON");
    inject(ann, text, bob);
  }
  inject(ann, wireText(1, "other", "CATS"), cat);
  EXPECT_EQ(contents(ann), (Texts{"again", "again", "other"}));
  // The context "no JSON" isn't stored as it came: both rows hold an empty object.
  EXPECT_EQ(ann.sql("select Message from TextMessageContext"), (Texts{"{}", "{}"}));
}

TEST_F(Peers, WhatIsDroppedLeavesNoTrace) {
  ann.sleep(std::chrono::seconds(0));
  startAnnAlone();
  const auto everything = [&] {
    return ann.sql("select (select count(*) from Users), (select count(*) from Conversations)");
  };
  // Dan isn't among Ann's contacts, so a message of his that is wrongly taken in would raise one
  // of these counts.
  const auto before = everything();
  inject(ann, wireText(1, "like a contact", "CHAT"), dan);
  // The verification going out proves that Ann has dealt with the text, so the final count isn't
  // taken too early for it.
  awaitSent(ann, Type::ContactVerification);

  auto text = wireText(2, "x", "CHAT");
  text.isOuterCircle = true;
  text.context = std::make_unique<TextMessageContext>(TextMessageContextType::Sticker, "{}");
  inject(ann, text, dan);
  text.context.reset();
  // The first value doesn't have the form of PIN, colon, name and comma; the second does.
  for (const auto* members : {"no list", "2e000005:Eve,"}) {
    text.participants = members;
    inject(ann, text, dan);
  }
  ann.sleep(std::chrono::minutes(2)), ann.settle();
  awaitSent(ann, Type::ConfLeave);
  inject(ann, ConfInvite("K", "", {}, {}, "a key in the clear", {}, {}, {}, {}, nullptr), dan);
  inject(ann, ConfInvite("PRV:K", "2e000005:Eve,", {}, {}, {}, {}, {}, {}, {}, nullptr), dan);
  inject(ann, ConfJoin("K", "no PIN", {}, {}, {}, {}, nullptr), dan);
  EXPECT_EQ(everything(), before);
}

// A file doesn't tell whether its chat is a conference.
TEST_F(Peers, AFileThatComesBeforeAnInvitationLeavesTheChatOfTwoAlone) {
  startAnnAlone();
  const auto chat = startChat(ann, bob);
  const FileTransferBlob file("a/b", 9, 1, 0, FileTransferBlob::Type::Request, {}, {}, "K", {},
                              nullptr, {}, {}, {}, {});
  inject(ann, file, bob);
  // The file alone gives the chat of two the external id K, which the invitation below then uses
  // for a conference.
  EXPECT_EQ(externalIdOf(ann, chat), "K");
  inject(ann, ConfInvite("K", bob.pin + ":Bob,", {}, {}, {}, {}, {}, {}, {}, nullptr), cat);
  const auto conference = chatOf(ann.seesIn("message", R"({"type":"ConfWeJoined"})"));
  EXPECT_EQ(externalIdOf(ann, conference), "K");
  // Two conversations now share K, so the external id alone doesn't tell them apart.
  EXPECT_NE(conference, chat);
  ann.seesIn("conversation", R"({"conversationUri":"$","isConference":false})", chat);
}

TEST_F(Peers, AnUnprotectedWordGivesNobodyASigningKey) {
  startAnnAlone();
  inject(ann, ConfJoin("K", bob.pin, {}, {}, "forged key", {}, nullptr), dan);
  // The join itself is taken, and waiting for it makes sure that the message was processed before
  // the tables are searched for its key.
  ann.seesIn("message", R"({"type":"ConfUserJoined"})");
  EXPECT_EQ(tablesWith(ann, "forged key"), Texts{});
}

TEST_F(Peers, TheRelaySaysWhenOneWasLastSeen) {
  startAnnAlone();
  // The text is lost on the way, so the report below is what makes it fail.
  treat(Type::TextMessage, {server::Fate::Lose});
  const auto id = write(ann, startChat(ann, bob), "there?");
  constexpr int stale = 16;
  // The id ties the report to the text just sent. Destinations and times go together by position:
  // Bob is third and gets 1700000000, and the first entry, which is no PIN, mustn't spoil the
  // rest.
  server.report(ann.pin, {.id = awaitSent(ann, Type::TextMessage).id,
                          .contentType = "YUL_IM",
                          .error = stale,
                          .destinations = {"no PIN", cat.pin, bob.pin},
                          .lastActive = {1, 2, 1700000000}});
  reaches(ann, id, "Failed");
  EXPECT_EQ(ann.seesIn("user", R"({"lastConnectedTime":"*"})")["uri"], userOf(ann, bob));
}

}  // namespace
