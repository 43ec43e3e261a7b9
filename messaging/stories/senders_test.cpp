/*
 * Delivers messages to ann through a simulated server under a chosen sender and checks which ones
 * she obeys. The fixture stores bob as her contact and starts only ann, so bob, cat and dan serve
 * mostly as sender addresses: a contact and two strangers. A send without an account comes from
 * the server itself. A refused message brings no packet to wait for, so the tests wait for its log
 * line, and then look at her database, her UI lists or the packets she sent to see that nothing
 * else happened.
 */
#include "programs/server/services/messaging/keys.h"
#include "protocol/account/platform_control.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/chats/file_transfer.h"
#include "protocol/contacts/app_box.h"
#include "protocol/contacts/notifications.h"
#include "protocol/groups/shared_group.h"
#include "testing/account_story.h"

// Who may send what, and what the server may tell a phone to do.
namespace {

using namespace testing_support;
using namespace yul::yul_im;
namespace keys = server::keys;
using testing::ElementsAre;
using testing::IsEmpty;

struct Senders : AccountStory {
  Senders() {
    // Set before the start so that it holds from ann's first run. The test that waits for a second
    // ClientStatus relies on it.
    ann.options.settings.core["server.clientStatusSendDelay"] = "1";
    ann.setUp({bob});
    start({ann});
  }

  // The log line is the proof that the message has been handled. Without it, a check that nothing
  // changed could pass simply because the message had not arrived yet.
  void isDropped(const MessageTle& message, const server::Account& from, const std::string& why) {
    messaging()->send(ann.pin, message, from);
    ann.awaitLog(why);
  }
  static auto order(BlockCommand::type command) {
    return std::make_unique<PlatformControlRequest>(
        7, std::unique_ptr<PluginInfo>(new PluginInfo(1, 0, {}, {}, {}, {}, {}, {}, {}, {})),
        command);
  }
};

// The sender is bob, a contact, so the refusal cannot come from the check for strangers that a
// later test covers.
TEST_F(Senders, NoContactSpeaksForTheServer) {
  List<MessageTle> messages;
  // This one carries the right password proof, which leaves the sender as the only reason to
  // refuse it.
  messages.emplace_back(
      new DeviceSwitched(ann.registrationId, ann.pin, bob.pin, keys::proofOf(keys::readyPassword)));
  messages.emplace_back(
      new DisplayImageUpdate(bob.registrationId, ResultCode::Ok, 0, 1, {}, {}, {}, {}));
  messages.emplace_back(new ChannelAddressUpdate("channel", {}, bob.pin));
  messages.emplace_back(new SharedGroupPinUpdateRequest(1, "group", 1, "pin", 1));
  messages.emplace_back(
      new RegistrationResponse(ResultCode::InvalidCredentials, 1, {}, {}, {}, {}, {}, {}, {}));
  messages.emplace_back(new ContactListUpdate(0, {}, {}, {}, {}, {}, 2, {}, {}, {}, {}, {}, {}));
  messages.push_back(order(BlockCommand::Block));
  for (const auto& message : messages) {
    isDropped(*message, bob,
              fill("Ignoring YUL_IM $ from 2b000002; must be from a server", message->name()));
  }
  server.deliver(ann.pin, {.from = bob.pin, .contentType = "YUL_IM", .data = {0x10, 104, 0}});
  ann.awaitLog("Ignoring YUL_IM SharedGroupRecoveryResponse");
  server.deliver(ann.pin, {.from = bob.pin, .contentType = "A2P", .data = "{}"});
  ann.awaitLog("Dropping A2P push from a user");
  // Neither the switch, the failed registration nor the block has touched her registration.
  EXPECT_EQ(ann.global("setupState")["state"], "Success");
}

// Two halves of one rule: coming from the server is not enough without the right proof, and a
// message that belongs to a user is refused when the server is its sender.
TEST_F(Senders, TheServerSendsAwayOnlyWithThePassword) {
  messaging()->send(ann.pin,
                    DeviceSwitched(ann.registrationId, ann.pin, bob.pin, keys::proofOf("a guess")));
  ann.awaitLog("doesn't matches the hashed device registrationPassword");
  messaging()->send(ann.pin, Like("feed", true));
  ann.awaitLog("must be from a PIN");
  EXPECT_EQ(ann.global("setupState")["state"], "Success");
}

TEST_F(Senders, AStrangerIsNoContact) {
  isDropped(Like("feed", true), cat, "Ignoring YUL_IM Like from non-contact");
  isDropped(ContactKeyExchange(true, "key", 1, {}), cat,
            "Ignoring YUL_IM ContactKeyExchange from non-contact");
  isDropped(RegistrationInfo("password", 5, {}), cat,
            "Ignoring RegistrationInfo message from non-contact");
  isDropped(ServiceRequest(ServiceRequest::RequestCode::PasswordRequest, {}), cat,
            "Failed to update user when processing ServiceRequest");
  const auto isUnknown = "Ignoring ChangeInfoBlob from unknown user";
  isDropped(ChangeInfoBlob(cat.pin, "Bob", bob.pin, {}, {}, {}, {}, {}, {}), cat, isUnknown);
  // The second attempt names ann's own PIN as its subject and pairs cat's PIN with ann's
  // registration id as the sender. It has to end like the first, hence the wait for the same log
  // line a second time.
  messaging()->send(ann.pin, ChangeInfoBlob(cat.pin, "Ann", ann.pin, {}, {}, {}, {}, {}, {}),
                    {cat.pin, ann.registrationId});
  ann.awaitLog(isUnknown, 2);
  // No attempt above may leave a row for cat behind.
  EXPECT_THAT(ann.sql("select Pin from Users"), testing::UnorderedElementsAre(ann.pin, bob.pin));
  EXPECT_EQ(countSent(Message::RegistrationInfo), 0u);

  // The counter-check: the same request from a contact is answered, so the count of zero above is
  // due to the sender and not to a request that never works.
  messaging()->send(ann.pin, ServiceRequest(ServiceRequest::RequestCode::PasswordRequest, {}), bob);
  EXPECT_THAT(awaitSent(Message::RegistrationInfo).destinations, ElementsAre(bob.pin));
}

// Two strangers send 200 messages that call for an answer. Answers to them are limited to 60 a
// minute, and the user's own text must still get out.
TEST_F(Senders, StrangersDontHoldUpWhatTheUserWrites) {
  const auto begin = std::chrono::steady_clock::now();
  const ServiceRequest question(ServiceRequest::RequestCode::PresenceRequest, {});
  const FileTransferBlob offer("a/b", 1, 1, 0, FileTransferBlob::Type::Request, {}, {}, {}, {}, {},
                               {}, {}, {}, {});
  for (int i = 0; i < 100; ++i) {
    messaging()->send(ann.pin, question, cat);
    messaging()->send(ann.pin, offer, dan);
  }
  // The flood has to be with ann before she writes, otherwise her text would have nothing to
  // compete with.
  server.awaitSettled(ann.pin);
  ann.say(R"({"textMessage":{"to":["$"],"text":"hello"}})", startChat(ann, bob));
  awaitSent(Message::TextMessage);
  const auto answers = [&] {
    return std::ranges::count_if(server.packets(), [&](const auto& packet) {
      return packet.destinations == Lines{cat.pin} || packet.destinations == Lines{dan.pin};
    });
  };
  eventually("the first answers", [&] { return answers() >= 60; });  // the text may overtake them
  const auto minutes = (std::chrono::steady_clock::now() - begin) / std::chrono::minutes(1);
  // Whole minutes are counted, plus the one that has begun: after 40 seconds the limit is 60 * (0
  // + 1) = 60, after 70 seconds it is 120. A slow run therefore doesn't fail the test.
  EXPECT_LE(answers(), 60 * (minutes + 1));
}

TEST_F(Senders, WhoIsBlockedHearsNothingOfTheUser) {
  const ServiceRequest question(ServiceRequest::RequestCode::PresenceRequest, {});
  // Asked once before the block, to show that cat does get an answer and that the later silence
  // comes from the block.
  messaging()->send(ann.pin, question, cat);
  EXPECT_THAT(awaitSent(Message::ChangeInfoBlob).destinations, ElementsAre(cat.pin));
  ann.say(R"({"addUserBlockedItem":{"pin":"$","types":["All"]}})", cat.pin);
  ann.settle();
  // cat asks before bob, so when the second answer goes to bob, cat's question has been passed
  // over and isn't merely still waiting.
  for (const Phone* phone : {&cat, &bob}) messaging()->send(ann.pin, question, *phone);
  EXPECT_THAT(awaitSent(Message::ChangeInfoBlob, 2).destinations, ElementsAre(bob.pin));
}

TEST_F(Senders, OnlyAnOldClientEndsAContactWithoutProof) {
  const auto sendBare = [&] {
    server.deliver(ann.pin, {.from = bob.pin, .contentType = "YUL_IM", .data = {0x10, 20, 0}});
  };
  // A proof that is present but wrong and a proof that is missing fail in different places, with
  // different log lines. Both leave the contact in the list.
  isDropped(DeleteContactBlob("bm8gcHJvb2YgYXQgYWxsIQ==", {}), bob,
            "verification of encrypted device PIN failed");
  sendBare();
  ann.awaitLog("encryptedDevicePin is missing");
  EXPECT_EQ(ann.list("contact").size(), 1u);

  ann.stop();
  // Changed while ann is stopped, so that she reads the new version at her next start. The same
  // bare message that was refused above now removes the contact.
  ann.sql("update Users set ClientVersion = 514");
  ann.start();
  sendBare();
  ann.seesRemoved("contact", R"({"uri":"*"})");
}

TEST_F(Senders, ABlockedClientIsSilentUntilItIsUnblocked) {
  messaging()->send(ann.pin, *order(BlockCommand::Block));
  awaitSent(Message::PlatformControlResponse);
  // The block must outlast a restart, so it cannot live in memory alone.
  ann.restart();
  server.forget();
  ann.say(R"({"profileChange":{"personalMessage":"unheard"}})");
  ann.pass();
  ann.awaitLog("Admin blocked; dropping outbound NotificationDataBlob");

  List<PluginInfoCommand> commands;
  commands.emplace_back(new PluginInfoCommand(1, 1, 0, BlockCommand::Unblock));
  messaging()->send(ann.pin, PlatformControlMultiRequest(8, std::move(commands)));
  awaitSent(Message::PlatformControlMultiResponse);
  // What was dropped during the block is not kept and sent after it; only the next change goes
  // out.
  EXPECT_EQ(countSent(Message::NotificationDataBlob), 0u);
  ann.say(R"({"profileChange":{"personalMessage":"heard"}})");
  awaitSent(Message::NotificationDataBlob);
}

TEST_F(Senders, TheClientReportsItselfAgainAndAgain) {
  ann.pass();
  awaitSent(Message::ClientStatus, 2);
}

TEST_F(Senders, ASourceHasOneSystemMessage) {
  const auto push = [&](const char* id, const char* message) {
    server.push(ann.pin, "A2P",
                fill(R"({"content":{"systemMessage":{"source":"news","message":$}},"id":"$"})",
                     Raw{message}, id));
  };
  // The body is required and the title is not: this push stores nothing, while the one with id 2
  // below is accepted without a title.
  push("bad", R"({"title":"no body"})");
  push("1", R"({"title":"Hello","body":"first"})");
  ann.seesIn("systemMessage", R"({"id":"1"})");
  ann.seesGlobal("hasNewSystemMessage", "true");
  // It has the same source as id 1, so it takes that message's place and the list reports id 1 as
  // removed.
  push("2", R"({"body":"second"})");
  ann.seesRemoved("systemMessage", R"({"id":"1"})");

  // Of the three elements, 3 is no object and no message has the id 9. Only id 2 is taken, so the
  // answer lists one element, and with it read the flag for new messages goes out.
  ann.say(
      R"({"requestListChange":{"type":"systemMessage","elements":[3,{"id":"9","read":true},{"id":"2","read":true}]}})");
  EXPECT_EQ(ann.sees(R"({"listChange":{"type":"systemMessage"}})")["elements"].items().size(), 1u);
  ann.seesGlobal("hasNewSystemMessage", "false");
  ann.say(R"({"requestListRemove":{"type":"systemMessage","elements":[{"id":"2"}]}})");
  ann.seesRemoved("systemMessage", R"({"id":"2"})");
  EXPECT_THAT(ann.list("systemMessage"), IsEmpty());
}

}  // namespace
