/*
 * Stories of messages between phones, from the first text to receipts, failures, broadcasts, timed
 * texts, places, stickers and typing. A test speaks to the phones in the JSON of their user
 * interface, then checks what their lists, databases and logs and the server's packets show.
 * Messages are numbered within their chat from "1", and many checks count on that, so an extra
 * message early in a test shifts the ids that follow. Settings and scripted server behaviour have
 * to be in place before the step they are meant to influence.
 */
#include <csignal>

#include "protocol/contacts/notifications.h"
#include "testing/chat_story.h"

namespace {

using namespace testing_support;

using Writing = ChatStory;

TEST_F(Writing, ATextIsSentDeliveredAndRead) {
  startAsContacts({ann, bob});
  const auto chat = startChat(ann, bob);
  ann.say(R"({"textMessage":{"to":["$"],"text":"hello"}})", chat);
  ann.seesIn("message", R"({"id":"1","status":"Sending","message":"hello"})");
  reaches(ann, "1", "Sent");
  reaches(ann, "1", "Delivered");
  const Json text = gets(bob, "hello");
  bob.sees(R"({"listAdd":{"type":"conversation"}})");
  bob.seesIn("participant", R"({"userUri":"$"})", userOf(bob, ann));
  // The flag goes up with the arrival and must come down again once Bob has read the only new
  // text.
  bob.seesGlobal("hasNewMessage", "true");
  read(bob, text);
  bob.seesGlobal("hasNewMessage", "false");
  reaches(ann, "1", "Read");
}

TEST_F(Writing, AnAnswerSaysThatAllBeforeWasRead) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  // The test never has Bob read anything explicitly: his answer alone has to move Ann's text to
  // Read.
  write(bob, chat.other, "hi", R"("priority":"High")");
  EXPECT_EQ(gets(ann, "hi")["priority"], "High");
  reaches(ann, "1", "Read");
  ann.say(R"({"getMessageStatus":{"conversationUri":"$","messageId":"1","cookie":"c"}})", chat.own);
  // The cookie comes back unchanged, which lets the asker match the reply to its question.
  ann.sees(R"({"getMessageStatusResult":{"cookie":"c",
               "statusDetails":[{"userUri":"$","status":"Read"}]}})",
           userOf(ann, bob));
}

TEST_F(Writing, ToAStrangerUntilHeBlocksTheWriter) {
  startAsStrangers({ann, bob});
  const auto chat = talk(ann, bob);
  // Bob has no contact entry for Ann, so the name he sees has to have come with her message.
  EXPECT_EQ(bob.element("user", fill(R"({"uri":"$"})", userOf(bob, ann)))["displayName"], "Ann");
  write(bob, chat.other, "who is it?");
  gets(ann, "who is it?");

  bob.say(R"({"addUserBlockedItem":{"regId":1001,"pin":"$","types":["IncomingMessage"]}})",
          ann.pin);
  // The block must be in force before Ann writes again, or her text could still get through.
  bob.seesIn("userBlockedItem", "{}");
  reaches(ann, write(ann, chat.own, "me"), "Failed");
  EXPECT_EQ(contents(bob), Texts{});
}

TEST_F(Writing, InAnOldChatWithAStrangerAsksWhereHeIsNow) {
  startAsStrangers({ann, bob});
  // Bob opens this talk, so own is his URI and Ann's is chat.other.
  const auto chat = talk(bob, ann);
  ann.seesIn("user", R"({"pin":"$","regId":"1002"})", bob.pin);
  server.forget();
  // 86400 seconds are one day, so to Ann the chat looks a day older than it is.
  restartWith(ann, "update Conversations set Timestamp = Timestamp - 86400");
  // The answer gives registration 1002, which is Bob's, a new pin. The check below waits for that
  // pin in Ann's user list.
  server.script("POST */pins", server::jsonReply(R"({"checkPeriod":90000,
      "result":[{"regId":7,"pin":"2f000007"},{"regId":1002,"pin":"2e000005"}]})"),
                server.always);
  // The first text may come before Ann has a token, and then no look-up is made. So she writes
  // again until the server has seen one.
  eventually("the look-up, which needs a token", [&] {
    write(ann, chat.other, "still there?");
    return !server.calls("POST */pins").empty();
  });
  ann.seesIn("user", R"({"pin":"2e000005"})");
  // The checkPeriod of the answer is kept in the database, not just used once.
  EXPECT_EQ(ann.sql("select PinCheckInterval from UserManagerConfig"), Texts{"90000"});
}

TEST_F(Writing, ToSomebodyWhoIsOffline) {
  startAsContacts({ann, bob});
  bob.stop();
  const auto id = write(ann, startChat(ann, bob), "later");
  // Sent has to be reached before the process is frozen by SIGSTOP. From then on Ann can't take in
  // any report, although Bob receives the text and answers it.
  reaches(ann, id, "Sent");
  ::kill(ann.pid(), SIGSTOP);  // and she dies before she hears that he has it
  bob.start();
  write(bob, chatOf(gets(bob, "later")), "thanks");
  // Bob's answer has to have left him while Ann is still frozen, so that the delivery falls wholly
  // into the time she misses.
  awaitSent(bob, Type::TextMessage);
  // A stopped process can still be killed. Her next start has only what was stored before, and
  // must still arrive at Delivered.
  ann.kill();
  ann.start();
  reaches(ann, id, "Delivered");
}

TEST_F(Writing, WithoutANetworkQueuesInOrderAcrossAStopAndAKill) {
  // Five texts don't fit into a window of two, so the order has to hold from one window to the
  // next.
  ann.options.settings.core["hvx.YUL_IM.maxWindowSize"] = "2";
  startAsContacts({ann, bob});
  const auto chat = startChat(ann, bob);
  server.stopRelay();
  const Texts texts{"1", "2", "3", "4", "5"};
  // In a new chat the texts "1" to "5" also get the ids "1" to "5", which is why the loop below
  // can use the same list as ids.
  for (const auto& text : texts) write(ann, chat, text);
  reaches(ann, "5", "Pending");
  // The queue has to survive both ways of ending: first an orderly restart, then a kill.
  ann.restart();
  ann.settle();
  ann.kill();
  ann.start();
  server.startRelay();
  for (const auto& id : texts) reaches(ann, id, "Delivered");
  EXPECT_EQ(contents(bob), texts);
}

TEST_F(Writing, GoesBeforeFilesAndTheReceiptsOfWhatWasRead) {
  // With a window of one, a single packet without an answer keeps back all that follow. The long
  // timeout prevents the window from opening by itself during the test.
  bob.options.settings.core = {{"hvx.YUL_IM.maxWindowSize", "1"},
                               {"hvx.YUL_IM.windowTimeout", "60000"}};
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  // The receipt for "1" leaves and is held, which fills Bob's window. The receipts for "2" and
  // "3", the file and the text then queue up behind it.
  treat(Type::ReadReceipt, {server::Fate::Hold});
  for (const char* text : {"1", "2", "3"}) {
    write(ann, chat.own, text);
    read(bob, gets(bob, text));
  }
  bob.say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})",
          bob.home() / "platform.cfg", chat.other);
  // The file has to be in the queue before the text is written, or the text would have nothing to
  // overtake.
  bob.seesIn("message", R"({"type":"FileTransfer"})");
  write(bob, chat.other, "yes");
  server.behave();
  awaitSent(bob, Type::ReadReceipt, 3);
  const auto packets = server.packets();
  const auto waits = [](const auto& packet) {
    return carries(packet, Type::ReadReceipt) || carries(packet, Type::FileTransferBlob);
  };
  const auto text = std::ranges::find_if(packets, [&](const auto& packet) {
    return packet.from == bob.pin && carries(packet, Type::TextMessage);
  });
  // Counted from Bob's text onwards: two receipts and the file make 3, as the first receipt went
  // out before. Without such a text the search ends at packets.end(), the count is 0 and the check
  // fails.
  EXPECT_EQ(std::count_if(text, packets.end(), waits), 3);
}

TEST_F(Writing, AFailedTextGoesAgainWithItsQuote) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  treat(Type::TextMessage, {server::Fate::Refuse, 1});
  ann.say(R"({"textMessageWithContext":{"to":"$","text":"so?","type":"Quote",
              "Quote":{"text":"to be"}}})",
          chat.own);
  // The text from talk has the id "1", so this one is "2".
  reaches(ann, "2", "Failed");
  server.behave();
  ann.say(R"({"resendTextMessage":{"conversationUri":"$","id":"2"}})", chat.own);
  reaches(ann, "2", "Delivered");
  // The quote is looked up through the id in Bob's message, which shows that resending sent the
  // context along and not just the text.
  const Json context = bob.element("textMessageContext",
                                   fill(R"({"id":"$"})", gets(bob, "so?")["textMessageContextId"]));
  EXPECT_EQ(context["quote"]["text"], "to be");
}

TEST_F(Writing, APingASubjectALocationAndASticker) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  // Changes the subject, then sends a ping, and reads the subject on Bob's side once a ping is
  // there. The second use, with an empty subject, makes sure that a subject can also be taken
  // away.
  const auto name = [&](const char* subject) {
    ann.say(R"({"requestListChange":{"type":"conversation",
                "elements":[{"conversationUri":"$","subject":"$"}]}})",
            chat.own, subject);
    ann.say(R"({"pingMessage":{"to":["$"]}})", userOf(ann, bob));
    bob.seesIn("message", R"({"type":"Ping"})");
    return bob.element("conversation", fill(R"({"conversationUri":"$"})", chat.other))["subject"];
  };
  EXPECT_EQ(name("lunch"), "lunch");
  EXPECT_EQ(name(""), "");

  ann.say(R"({"requestListAdd":{"type":"location","elements":[
              {"uiId":"u","latitude":"43.5","longitude":"-80.5","name":"Home"}]}})");
  ann.say(R"({"locationSend":{"uiId":"u","to":["$"]}})", chat.own);
  bob.seesIn("location", R"({"latitude":"43.5","longitude":"-80.5","name":"Home"})");
  bob.seesIn("message", R"({"type":"Location"})");
  // The text from talk is 1 and the two pings are 2 and 3, so the location is 4 and the sticker
  // further down is 5.
  reaches(ann, "4", "Delivered");
  // The packet is picked out by its content, because its bytes are needed to deliver the very same
  // location a second time.
  const auto sent = server.awaitPacket([](const server::Packet& packet) {
    using Notification = yul::yul_im::NotificationDataBlob;
    return server::carries(packet, Type::NotificationDataBlob) &&
           server::messageIn<Notification>(packet)->sharedLocation;
  });
  // The repeated packet gets the timestamp that Bob stored for the first one, so that the two
  // agree in sender, content and time.
  const auto time = std::stoi(bob.sql("select Timestamp from TextMessages where Type = 13").at(0));
  server.deliver(
      bob.pin,
      {.from = ann.pin, .contentType = sent.contentType, .data = sent.data, .timestamp = time});
  bob.awaitLog("Discarding duplicate location");

  Texts stickers;
  eventually("Ann's stickers", [&] {
    ann.pass();
    // The assignment inside the condition keeps the last result, so stickers[0] exists once the
    // wait is over.
    return !(stickers = ann.sql("select StickerId from Stickers")).empty();
  });
  ann.say(R"({"stickerMessage":{"stickerId":"$","alternativeText":"x","to":["$"]}})", stickers[0],
          chat.own);
  bob.seesIn("message", R"({"id":"5","stickerId":"*"})");
  // Neither a location nor a sticker may leave a stored context: a sticker's is built from the
  // sticker itself whenever it is needed.
  EXPECT_THAT(ann.sql("select * from TextMessageContext"), testing::IsEmpty());
}

TEST_F(Writing, ARequestForTheLocationGivesWayToTheNextAndToTheAnswer) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  const auto send = [](Phone& phone, const std::string& to, const char* type) {
    // The type is filled in twice: as the value of "type" and as the name of the member that holds
    // the content, since that is where the receiver of this request looks for it.
    phone.say(R"({"textMessageWithContext":{"to":"$","text":"x","type":"$","$":{}}})", to, type,
              type);
  };
  send(ann, chat.own, "RealtimeLocationRequest");
  send(ann, chat.own, "RealtimeLocationRequest");
  // The text from talk is 1 and the requests are 2 and 3. The second request deletes the first on
  // both phones.
  for (Phone* phone : {&ann, &bob}) phone->seesIn("message", R"({"id":"2","deleted":true})");
  send(bob, chat.other, "RealtimeLocation");
  // Bob's answer, number 4, ends the request that was still open.
  bob.seesIn("message", R"({"id":"3","deleted":true})");
  ann.seesIn("message", R"({"id":"4"})");
  ann.say(R"({"requestNewestTextMessages":{"cookie":"c","conversationUri":"$",
              "contextType":"RealtimeLocation"}})",
          chat.own);
  ann.sees(R"({"listElements":{"type":"message","cookie":"c"}})");
  ann.seesIn("message", R"({"id":"4"})");
}

TEST_F(Writing, ABroadcastToNewAndOldClients) {
  // One contact to a batch, so Bob and Cat get a packet each.
  ann.options.settings.core["hvx.YUL_IM.maxBroadcastContacts"] = "1";
  ann.setUp({bob, cat, dan});
  // Dan plays the old client, which gets a message of its own instead of a place in a batch.
  ann.sql("update Users set ClientVersion = 516 where Pin = '" + dan.pin + "'");
  for (Phone* phone : {&bob, &cat, &dan}) phone->setUp({ann});
  start({ann, bob, cat});
  const auto chat = startChat(ann, bob);
  // Bob is named twice and "x" is no user URI. Both extras are dropped, which leaves three
  // recipients and thus the three packets awaited below.
  ann.say(R"({"textMessage":{"broadcast":true,"text":"party","to":["$","$","$","$","x"]}})",
          userOf(ann, bob), userOf(ann, cat), userOf(ann, bob), userOf(ann, dan));
  awaitSent(ann, Type::TextMessage, 3);
  // Dan was left out of the start, so his message has to wait for him at the server.
  dan.start();
  for (Phone* phone : {&bob, &cat, &dan}) EXPECT_EQ(gets(*phone, "party")["type"], "Broadcast");
  EXPECT_EQ(contents(bob), Texts{"party"});
  // Only the chat with Bob remains. None was made for Cat, and the one that Dan's message needed
  // is gone again.
  EXPECT_EQ(ann.sql("select count(*) from Conversations"), Texts{"1"});
  // Reports on a broadcast don't reach the entry in the chat, so it still says Sending after Bob
  // has the text.
  EXPECT_EQ(ann.element("message", R"({"id":"1"})", chat)["status"], "Sending");
}

TEST_F(Writing, ATimedBroadcastLeavesOutWhoCantHideIt) {
  ann.setUp({bob, cat, dan});
  // Clearing the bit 512 takes from Cat the ability to show timed messages. Dan is made an old
  // client, and still has to get the text in timed form.
  ann.sql("update Users set ClientCapabilities = ClientCapabilities & ~512 where Pin = '" +
          cat.pin + "'; update Users set ClientVersion = 516 where Pin = '" + dan.pin + "'");
  for (Phone* phone : {&bob, &dan}) phone->setUp({ann});
  start({ann, bob, dan});
  // An entry is only added to a chat that exists, so Ann needs one with Cat for the failure to
  // show up in.
  const auto cats = startChat(ann, cat);
  ann.say(R"({"textMessage":{"broadcast":true,"text":"psst","ephemeral":{"viewTime":5},)"
          R"("to":["$","$","$"]}})",
          userOf(ann, bob), userOf(ann, cat), userOf(ann, dan));
  for (Phone* phone : {&bob, &dan}) {
    phone->seesIn("message", R"({"type":"Broadcast","ephemeral":{"message":"psst"}})");
  }
  ann.seesIn("message", R"({"conv":"$","status":"Failed"})", nameOf(cats));
}

TEST_F(Writing, AboutAContactsNews) {
  startAsContacts({ann, bob});
  bob.say(R"({"profileChange":{"personalMessage":"at sea"}})");
  const Json news = ann.seesIn("recentUpdate", R"({"type":"PersonalMessage"})");
  ann.say(
      R"({"textMessageWithContext":{"to":"$","text":"where?","type":"ReferencedKmxRecentUpdate","id":"$"}})",
      startChat(ann, bob), news["id"]);
  EXPECT_EQ(gets(bob, "where?")["type"], "TextWithContext");
  // The context carries the wording of the news itself, so Bob can show it without having the
  // update that Ann refers to.
  EXPECT_EQ(bob.sql("select Type, Message from TextMessageContext"), Texts{"2|at sea"});
}

TEST_F(Writing, TypingShowsUntilTheTextComesOrItRunsOut) {
  // Bob keeps a typing notice for so long that only the text can remove it. Ann's setting is
  // short, so that the notice she gets at the end runs out by itself.
  bob.options.settings.core["typing.expiryTime"] = "3600";
  ann.options.settings.core["typing.expiryTime"] = "1";
  bob.setClock({});
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  const auto type = [](Phone& phone, const std::string& uri) {
    phone.say(R"({"typingNotification":{"conversationUri":"$","typing":true}})", uri);
  };
  type(ann, chat.own);
  const Json typing = bob.seesIn("typingUser", R"({"conversationUri":"$"})", chat.other);
  EXPECT_EQ(bob.list("typingUser").size(), 1u);
  // The request names the real entry and an empty one, and only the real one may come back.
  EXPECT_EQ(bob.elements("typingUser", typing.str() + ",{}").size(), 1u);
  write(ann, chat.own, "done");
  bob.seesRemoved("typingUser", R"({"userUri":"$"})", userOf(bob, ann));

  bob.setClock(std::chrono::minutes(10));
  type(bob, chat.other);
  ann.seesRemoved("typingUser", R"({"conversationUri":"$"})", chat.own);
}

TEST_F(Writing, ATimedTextIsGoneOnceViewed) {
  startAsContacts({ann, bob});
  const auto chat = startChat(ann, bob);
  const auto id = write(ann, chat, "for your eyes", R"("ephemeral":{"viewTime":5})");
  const Json metaData = bob.seesIn("ephemeralMetaData", R"({"viewTime":5,"viewed":false})");
  // The plain message is a blank. The words are found only in the ephemeral part, so a view that
  // ignores it gives nothing away.
  bob.seesIn("message", R"({"message":" ","ephemeral":{"message":"for your eyes"}})");
  bob.say(R"({"requestListChange":{"type":"ephemeralMetaData",
              "elements":[{"id":"$","viewed":true}]}})",
          metaData["id"]);
  ann.seesIn("ephemeralMetaData", R"({"viewed":true,"screenshot":false})");
  // This change says viewed false, yet Ann must go on seeing true: what has been viewed doesn't
  // become unviewed, while the screenshot is still added.
  bob.say(R"({"requestListChange":{"type":"ephemeralMetaData",
              "elements":[{"id":"$","viewed":false,"screenshot":true}]}})",
          metaData["id"]);
  ann.seesIn("ephemeralMetaData", R"({"viewed":true,"screenshot":true})");
  reaches(ann, id, "Read");
  // Viewing wipes the words from all of Bob's tables. Ann, who wrote them, keeps them in her
  // message row.
  EXPECT_EQ(tablesWith(bob, "your eyes"), Texts{});
  EXPECT_EQ(tablesWith(ann, "your eyes"), Texts{"TextMessages"});
}

TEST_F(Writing, TheDiallerLeavesCallsAndTextsInTheChat) {
  startAsContacts({ann, bob});
  tell(ann, fill(R"({"callEvent":{"eventType":"Ended","callType":"Voice","incoming":false,
                     "pin":"$","message":"Call ended","duration":61}})",
                 bob.pin));
  const Json call =
      ann.seesIn("callEvent", R"({"eventType":"Ended","userUri":"$"})", userOf(ann, bob));
  // The call appears twice, as a call event and as a message in the chat that points to it through
  // callEventId.
  ann.seesIn("message", R"({"type":"CallEvent","status":"Sent","callEventId":"$"})", call["id"]);
  ann.seesGlobal("callEventCounter", "1");
  tell(ann, fill(R"({"textMessage":{"pin":"$","text":"can't talk"}})", bob.pin));
  // Ann ends the chat right after writing. The text must reach Bob all the same, and the call
  // event must go with the chat.
  stop(ann, chatOf(ann.seesIn("message", R"({"message":"can't talk"})")));
  gets(bob, "can't talk");
  ann.seesRemoved("callEvent", R"({"id":"$"})", call["id"]);
}

TEST_F(Writing, APhoneThatIsInstalledAgainIsHeardAtOnce) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  ann.wipe();
  ann.forget();
  ann.start();
  ann.logIn();
  ann.say(R"({"setupSkip":{}})");
  ann.seesGlobal("setupState", R"({"state":"Success"})");
  // The wipe took Ann's old chat, so she needs a new one. On Bob's side the text still has to land
  // in the chat he already had, which the next check makes sure of.
  reaches(ann, write(ann, startChat(ann, bob), "back again"), "Delivered");
  EXPECT_EQ(chatOf(gets(bob, "back again")), chat.other);
  write(bob, chat.other, "welcome");
  gets(ann, "welcome");
}

TEST_F(Writing, WhatIsWrittenStaysOutOfTheLog) {
  startAsContacts({ann, bob});
  write(ann, startChat(ann, bob), "unspeakable");
  gets(bob, "unspeakable");
  for (Phone* phone : {&ann, &bob}) {
    // Lines written late have to be in the log before it is searched, or the test could pass too
    // early.
    phone->settle();
    EXPECT_EQ(phone->log().find("unspeakable"), std::string::npos);
  }
}

}  // namespace
