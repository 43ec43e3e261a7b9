/*
 * Lets several phones talk through the test relay and checks what channels add to ordinary chats:
 * a reader's chat with the owner, invitations and shared posts. Most tests start with
 * beginChatting, which brings Bob's first text to Ann and so creates the chat on her side. After
 * that they disturb one thing, such as the owner's address, the relay or a phone's database, and
 * look at both ends. Each phone has its own URI for the same chat: chat is Bob's, and Ann's is
 * what beginChatting returns. Waits between the steps keep the order, since phones, relay and
 * service run on their own.
 */
#include "programs/server/services/messaging/messaging.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/text_message.h"
#include "testing/channel_story.h"

// What channels send over the relay: chats with their owners, invitations, shared posts.
namespace testing_support {
namespace {

namespace im = yul::yul_im;

struct ChannelChat : ChannelStory {
  // Bob's, with the owner of C1.
  void startOwnersChat() {
    // The owner's URI is read from the channel in Bob's list, so the phones must have begun and
    // the channel must have arrived.
    owner = bob.element("channel", fill(R"({"uri":"$"})", news))["ownerUri"];
    bob.say(R"({"startChannelChat":{"conversationUri":"$","invitee":{"userUri":"$"}}})", chat,
            owner);
    bob.seesIn("conversation", R"({"conversationUri":"$","isChannel":true,"isEnabled":true})",
               chat);
    bob.seesIn("participant", R"({"userUri":"$"})", owner);
  }
  // Gives its URI on Ann's phone.
  std::string beginChatting() {
    beginWithChannel({ann, bob, cat});
    startOwnersChat();
    write(bob, chat, "hello");
    // Ann has no chat until a text comes in, so her conversation is looked up only after this.
    ann.seesIn("message", R"({"incoming":true,"message":"hello"})");
    return ann.seesIn("conversation", R"({"isChannelOwner":true,"channelUri":"$"})",
                      news)["conversationUri"];
  }
  void invite(std::initializer_list<const Phone*> phones) {
    std::vector<std::string> to;
    // Users are named as Ann's phone knows them, each as a quoted JSON string.
    for (const Phone* phone : phones) to.push_back('"' + userOf(ann, *phone) + '"');
    ann.say(R"({"channelInvitationSend":{"channelUri":"$","to":$,"inviteMessage":"come"}})", news,
            server::arrayOf(to));
  }
  // Goes straight to the relay without the sender's phone taking part, so a test can send what the
  // phone itself would not.
  void send(const Phone& from, const Phone& to, const im::MessageTle& message) {
    server.use<server::Messaging>()->send(to.pin, message, from);
  }

  const std::string chat = "kmxpim://conversation/c2";
  std::string owner;
};

TEST_F(ChannelChat, AReaderChatsWithTheOwnerAndLeaves) {
  const auto annsChat = beginChatting();
  // The states are awaited in the order they come in: on its way, arrived, and read once Ann's
  // phone says so.
  bob.seesIn("message", R"({"status":"Pending"})");
  bob.seesIn("message", R"({"status":"Delivered"})");
  // "hello" is the first message of Ann's chat, hence id 1.
  ann.say(R"({"messageStatus":{"conversationUri":"$","id":"1","status":"Read"}})", annsChat);
  bob.seesIn("message", R"({"status":"Read"})");

  constexpr auto typing = R"({"typingNotification":{"conversationUri":"$","typing":true}})";
  bob.say(typing, chat);
  ann.seesIn("typingUser", R"({"conversationUri":"$"})", annsChat);
  ann.say(typing, annsChat);
  bob.seesIn("typingUser", R"({"userUri":"$"})", owner);
  write(ann, annsChat, "welcome");
  bob.seesIn("message", R"({"incoming":true,"message":"welcome","senderUri":"$"})", owner);

  stop(bob, chat);
  ann.seesIn("message", R"({"type":"ChannelParticipantLeft"})");
  // With the chat gone, Bob's phone must not keep the owner as a user either.
  EXPECT_THAT(bob.sql("select 1 from Users where ChannelOwnerPin is not null"), IsEmpty());
}

TEST_F(ChannelChat, ATextWhoseChatWasRemovedBeforeItWentStaysWithTheOwner) {
  beginWithChannel({ann, bob});
  startOwnersChat();
  bob.say(R"({"requestListChange":{"type":"global","elements":[
                {"name":"dataBackup","value":{"backupFile":"b.bak"}}]}})");
  // The text can't go before the owner's address is known, and the relay holds back the request
  // for it.
  treat(Type::ChannelAddressRequest, {server::Fate::Hold});
  write(bob, chat, "hello");
  // Without this wait the chat could be gone before the request was even sent, and another case
  // would be tested.
  awaitSent(bob, Type::ChannelAddressRequest);
  stop(bob, chat);  // with a backup it is only hidden
  bob.seesRemoved("conversation", R"({"conversationUri":"$"})", chat);
  server.release();
  // The released request brings the address, and the text goes out although Bob no longer sees the
  // chat.
  const auto text = gets(ann, "hello");
  ann.restart();
  // Ann keeps the chat over a restart, with no second one beside it.
  EXPECT_THAT(each("conversationUri", ann.list("conversation")), ElementsAre(chatOf(text)));
}

TEST_F(ChannelChat, WhomTheOwnerHasBlockedDoesntReachHim) {
  beginChatting();
  ann.say(R"({"contactRemove":{"uri":"$","ignore":true}})", userOf(ann, bob));
  ann.seesIn("userBlockedItem", R"({"type":"IncomingMessage"})");
  // The text is written first, as an argument, and its id picks the message that has to fail.
  bob.seesIn("message", R"({"id":"$","status":"Failed"})", write(bob, chat, "abuse"));
  EXPECT_THAT(contents(ann), ElementsAre("hello"));
}

TEST_F(ChannelChat, AfterTheOwnerHasLeftHisAddressIsAskedForAgain) {
  // The argument runs first: the chat is begun, then Ann leaves it.
  stop(ann, beginChatting());
  // Bob has to have taken in that Ann left; a text written earlier might still go by the old
  // state.
  bob.awaitLog("allows starting chat and local user is a subscriber");
  // "hello" was Pending too, so what was seen before is cleared for the waits below.
  bob.forget(), ann.forget();
  write(bob, chat, "still there?");
  bob.seesIn("message", R"({"status":"Pending"})");
  ann.seesIn("message", R"({"incoming":true,"message":"still there?"})");

  // There is one chat with a channel, under whatever name it is started.
  bob.say(
      R"({"startChannelChat":{"conversationUri":"kmxpim://conversation/c3","invitee":{"userUri":"$"}}})",
      owner);
  // Starting the chat again under c3 takes the place of c2 instead of adding a second chat.
  bob.seesRemoved("conversation", R"({"conversationUri":"$"})", chat);
  EXPECT_THAT(each("conversationUri", bob.list("conversation")),
              ElementsAre("kmxpim://conversation/c3"));
}

TEST_F(ChannelChat, TheOwnersFilesAndLocationsFail) {
  const auto annsChat = beginChatting();
  ann.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35"}]}})");
  ann.say(R"({"locationSend":{"uiId":"here","to":["$"]}})", annsChat);
  // The id is 2 because "hello" came first.
  ann.seesIn("message", R"({"id":"2","status":"Failed"})");
  // Any file that exists will do, so the test sends its own source.
  ann.say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})", __FILE__, annsChat);
  ann.seesIn("fileTransfer", R"({"status":"Aborted","abortReason":"RemoteUnsupported"})");
}

TEST_F(ChannelChat, TheChatGoesWithTheChannel) {
  const auto annsChat = beginChatting();
  ann.say(R"({"channelRemoveOwned":{"channelUri":"$"}})", news);
  ann.seesRemoved("conversation", R"({"conversationUri":"$"})", annsChat);
  // Ann never read "hello", so the mark for new messages has to go together with the chat.
  ann.seesGlobal("hasNewMessage", "false");
  bob.seesRemoved("conversation", R"({"conversationUri":"$"})", chat);
  // The texts must be gone from both databases, not just from the lists.
  for (Phone* phone : {&ann, &bob}) {
    expectNothingLeft(*phone);
    EXPECT_THAT(phone->sql("select 1 from TextMessages"), IsEmpty());
  }
}

TEST_F(ChannelChat, NobodyElseSpeaksAsTheOwnerUnlessTheServiceSaysSo) {
  beginChatting();
  // The id by which the messages name the chat. The forged text carries the right one, so only its
  // sender gives it away.
  const auto id = bob.sql("select ExternalId from Conversations where ChannelId is not null").at(0);
  const auto text = [&](std::int32_t messageId, const char* content) {
    return im::TextMessage(messageId, content, "Ann", id, {}, {}, {}, {}, {}, "C1", nullptr, {}, {},
                           nullptr);
  };
  // Everything in the text says Ann and C1, but it comes from Cat's pin.
  send(cat, bob, text(7, "forged"));
  bob.awaitLog("Not the channel's owner");
  // The same message id twice: Bob shows the text once.
  send(ann, bob, text(8, "twice")), send(ann, bob, text(8, "twice"));
  bob.awaitLog("Discarding duplicate incoming message");
  // The count covers Bob's log from the start: two such lines here, three after "too early". Each
  // wait comes before the next text is sent.
  bob.awaitLog("PendingAddress TextMessages", 2);

  service()->channels.at("C1").owner = cat.ecoId;  // as with a new handset
  // Bob still has the former owner's address, so this text is dropped. It does lead him to look
  // again, and the next one from Cat is accepted.
  send(cat, bob, text(9, "too early"));
  bob.awaitLog("PendingAddress TextMessages", 3);
  send(cat, bob, text(10, "moved"));
  bob.seesIn("message", R"({"message":"moved"})");
  // Neither "forged" nor "too early" is kept for later.
  EXPECT_THAT(contents(bob), ElementsAre("hello", "twice", "moved"));
}

TEST_F(ChannelChat, AMessageThatFailsFindsTheOwnersNewHandsetTheNextTime) {
  beginChatting();
  ann.stop();
  // The same account and registration as Ann's but another pin, as after a change of handset. She
  // is set up by hand because she isn't one of the fixture's phones.
  Phone newAnn(server, {"2a000011", ann.registrationId, ann.ecoId, "Ann"});
  newAnn.options.country = "CA";
  newAnn.setUp(), newAnn.start();
  // The new phone has to know the channel before Bob's text can reach it as the owner's.
  newAnn.seesIn("channel", R"({"uri":"$","displayName":"News"})", news);

  constexpr std::int32_t badDestination = 5;
  // Refuses packets to the old pin only; a count above 0 means that it is among the destinations.
  server.intercept({server::Fate::Refuse, badDestination}, [&](const server::Packet& packet) {
    return std::ranges::count(packet.destinations, ann.pin);
  });
  const auto id = write(bob, chat, "still there?");
  bob.seesIn("message", R"({"id":"$","status":"Failed"})", id);
  // The new address has to be there before the text is sent again, or it would go to the old pin
  // once more.
  bob.awaitLog("PendingAddress TextMessages", 2);
  // Sent again under the same id, not as a new message.
  bob.say(R"({"resendTextMessage":{"conversationUri":"$","id":"$"}})", chat, id);
  const auto text = gets(newAnn, "still there?");
  // The new phone never had this chat, so its URI is taken from the text that arrived.
  write(newAnn, chatOf(text), "always");
  gets(bob, "always");
}

TEST_F(ChannelChat, AMessageFailsWithoutAnAddressOrOutsideTheOfficeHours) {
  // The hours name all seven days but are disabled, so the channel is open at no time.
  beginWithChannel({ann, bob}, R"({"officeHoursTimeZone":"UTC","officeHours":[
      {"daysOfWeek":"0,1,2,3,4,5,6","start":"00:00","end":"23:59","disabled":true}]})");
  service()->channels.at("C1").owner = "nobody";
  // Refused on Bob's phone, which knows the hours, before any conversation exists.
  bob.say(R"({"startChannelChat":{"conversationUri":"$","invitee":{"userUri":"$"}}})", chat,
          bob.element("channel", fill(R"({"uri":"$"})", news))["ownerUri"]);
  bob.awaitLog("Error handling JSON startChannelChat");

  // An empty list means always available. Only Bob is told, so Ann's phone goes on with the old
  // hours.
  service()->change("C1", R"({"officeHours":[]})");
  service()->push(bob.ecoId, "Channel", service()->details("C1"));
  bob.seesIn("channel", R"({"officeHoursAlwaysAvailable":true,"displayName":"*"})");
  startOwnersChat();
  write(bob, chat, "anybody?");
  // The chat can start now, but "nobody" has no address to send to.
  bob.seesIn("message", R"({"id":"1","status":"Failed"})");

  // Ann's phone still has the hours.
  service()->channels.at("C1").owner = ann.ecoId;
  write(bob, chat, "now?");
  bob.seesIn("message", R"({"id":"2","status":"Failed"})");
  // Now the address is found, yet Ann's phone turns the text away without even making a chat.
  EXPECT_THAT(ann.list("conversation"), IsEmpty());
}

TEST_F(ChannelChat, ItIsDisabledByABlockAndEndsWhenTheChannelStopsChatting) {
  beginWithChannel({bob});
  startOwnersChat();
  // A block only disables the chat; lifting it makes the same one usable again.
  service()->push(bob.ecoId, "Channel", R"({"id":"C1","blocked":true})");
  bob.seesIn("conversation", R"({"isEnabled":false,"disableReason":"ChannelSubscriberBlocked"})");
  service()->push(bob.ecoId, "Channel", R"({"id":"C1","blocked":false})");
  bob.seesIn("conversation", R"({"isEnabled":true})");

  // The same end is told twice. The names differ so that the wait for "b" shows that both pushes
  // were handled.
  for (const char* name : {"a", "b"}) {
    service()->push(
        bob.ecoId, "Channel",
        fill(
            R"({"id":"C1","displayName":"$","chatEnabled":false,"lastModifiedTime":2000000000000})",
            name));
  }
  bob.seesIn("channel", R"({"displayName":"b"})");
  EXPECT_TRUE(bob.element("conversation", fill(R"({"conversationUri":"$"})", chat))
                  .matches(R"({"isEnabled":false})"));
  // The time is the service's, turned from milliseconds into seconds: 2000000000000 gives
  // 2000000000.
  bob.seesIn("message", R"({"type":"ChannelParticipantLeft","timestamp":"2000000000"})");
  // Nothing was written in this chat, so the one message is the note about leaving, and the second
  // push adds no other.
  EXPECT_THAT(contents(bob), SizeIs(1));
}

TEST_F(ChannelChat, AnInvitationIsAcceptedBySubscribing) {
  service()->add(ann.ecoId, R"({"private":true})");
  service()->channels.at("C1").subscribers[cat.ecoId] = false;
  begin({ann, bob, cat});
  for (Phone* phone : {&ann, &cat}) phone->seesIn("channel", R"({"isPrivate":true})");
  // Without an invitation a private channel can't be joined.
  subscribe(bob, news);
  bob.sees(R"({"channelSubscribeError":{"error":"GeneralFailure"}})");

  // One that isn't stored doesn't count as delivered.
  restartWith(bob,
              "create trigger fault before insert on ChannelInvitations"
              " begin select raise(abort, 'refused'); end");
  // The trigger makes the insert fail on Bob's phone, and Ann has to learn of it.
  invite({&bob});
  ann.seesIn("message", R"({"status":"Failed"})");
  restartWith(bob, "drop trigger fault");
  // Otherwise the failed invitation, which was sent from here too, could match the wait for
  // Pending and give the wrong id.
  ann.forget();

  invite({&bob});
  const std::string id =
      ann.seesIn("channelInvitation", R"({"incoming":false,"status":"Pending"})")["id"];
  bob.seesIn("channelInvitation", R"({"incoming":true,"channelUri":"$","status":"Pending"})", news);
  // An empty pattern fits any conversation; the invitation has just opened one for Bob.
  const std::string bobsChat = bob.seesIn("conversation", "{}")["conversationUri"];
  bob.seesIn("message", R"({"type":"ChannelInvitation"})");
  bob.say(R"({"messageStatus":{"conversationUri":"$","id":"1","status":"Read"}})", bobsChat);
  ann.seesIn("message", R"({"status":"Read"})");

  // Only who was invited can accept.
  const auto number = std::stoi(ann.sql("select ExternalId from ChannelInvitations").at(0));
  // The number is right but the sender isn't: the invitation went to Bob, so Cat's answer finds
  // none.
  send(cat, ann, im::ChannelInvitationAccepted(number));
  ann.awaitLog("ChannelInvitation not found");
  // There is no separate step to accept: subscribing with this reason does it and tells Ann.
  subscribe(bob, news, "socialInvitation");
  bob.seesIn("channelInvitation", R"({"status":"Accepted"})");
  ann.seesIn("channelInvitation", R"({"id":"$","status":"Accepted"})", id);
  EXPECT_EQ(ann.element("channelInvitation", fill(R"({"id":"$"})", id))["inviteMessage"], "come");
  // The invitation that couldn't be stored has left nothing behind.
  EXPECT_THAT(bob.list("channelInvitation"), SizeIs(1));

  invite({&cat});
  // Cat has been a subscriber from the start, so her invitation counts as accepted at once, on
  // both phones.
  for (Phone* phone : {&ann, &cat}) phone->seesIn("channelInvitation", R"({"status":"Accepted"})");
}

TEST_F(ChannelChat, AnInvitationToManyLeavesClosedChatsClosed) {
  cat.options.country = "RU";
  service()->add(ann.ecoId);
  begin({ann, bob, cat});
  const auto closed = startChat(ann, bob);
  write(ann, closed, "bye");
  // Ann closes the chat only after the text has arrived, so nothing of it is still on its way.
  bob.seesIn("message", R"({"message":"bye"})");
  ann.say(R"({"requestListChange":{"type":"global","elements":[
                {"name":"dataBackup","value":{"backupFile":"b.bak"}}]}})");
  stop(ann, closed);  // with a backup it is only hidden
  ann.seesRemoved("conversation", "{}");
  // The hidden chat is still a row, without a URI. If it weren't, the check at the end would prove
  // nothing.
  ASSERT_THAT(ann.sql("select 1 from Conversations where UriId is null"), SizeIs(1));

  invite({&bob, &cat});
  bob.seesIn("channelInvitation", R"({"incoming":true})");
  cat.awaitLog("Channel invitation is ignored");
  // Only one chat is listed: the hidden one with Bob must not come back beside it.
  EXPECT_THAT(ann.list("conversation"), SizeIs(1));
}

TEST_F(ChannelChat, TheImageOfASharedPostStaysWithItsMessage) {
  const std::string url = Json(server.use<server::ChannelFiles>()->add("photo"))["url"];
  begin({ann, bob});
  ann.say(R"({"textMessageWithContext":{"to":"$","text":"look","type":"SharedChannelPost",
                "SharedChannelPost":{"channelUri":"$","images":[{"url":"$"}]}}})",
          startChat(ann, bob), news, url);
  // Pictures are asked for by URL and by the message's context id, so the same URL can belong to
  // several messages.
  const std::string context =
      bob.seesIn("message", R"({"message":"look"})")["textMessageContextId"];
  const auto image = [&](const std::string& from) -> std::string {
    return bob.element(
        "sharedChannelPostImage",
        fill(R"({"imageId":{"url":"$","textMessageContextId":"$"}})", from, context))["url"];
  };
  // The second request is answered from the copy on the phone, hence the single download below.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(contentsOf(image(url)), "photo");
  EXPECT_THAT(server.calls("GET /channelfiles/*"), SizeIs(1));
  // The post has no such picture, so the URL comes back just as it was asked for.
  EXPECT_EQ(image(server.url("/gone")), server.url("/gone"));
}

}  // namespace
}  // namespace testing_support
