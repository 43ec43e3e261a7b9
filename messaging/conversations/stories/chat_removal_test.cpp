/*
 * Plays chats between simulated phones and checks what stays in their lists and database tables
 * once a message, a history or a whole chat is taken away by deletion, recall, clearing,
 * shredding, limits or expiry. A test starts its phones, sends JSON requests through say, waits
 * for the resulting notices and then looks into the tables, so a wait left out would let it look
 * too early. Stopping a chat has two outcomes: without backups its rows go, and with backups they
 * stay hidden, which is why keepBackups has to run before stop where hiding is meant.
 */
#include "testing/chat_story.h"

namespace {

using namespace testing_support;

struct Removing : ChatStory {
  // A chat in which Ann has also written "my words" about "their quote", as message 2.
  Chat talkAndQuote(Phone& other) {
    // talk has already put "hello" into the chat as message 1, so the quote becomes message 2.
    // chat.own is the chat's address on the first phone, chat.other that on the second.
    const auto chat = talk(ann, other);
    quote(ann, chat.own, "my words", "their quote");
    // Without this wait a test could recall or delete the text before the other phone holds it.
    gets(other, "my words");
    return chat;
  }
  static void quote(Phone& phone, const std::string& chat, const char* text, const char* quoted) {
    phone.say(R"({"textMessageWithContext":{"to":"$","text":"$","type":"Quote",
                  "Quote":{"text":"$"}}})",
              chat, text, quoted);
  }
  // tablesWith names the tables in which a text is found, so the empty result covers message and
  // quote wherever a copy might be left, not just the two tables one would think of.
  static void hasNoneOfIt(Phone& phone) {
    EXPECT_EQ(tablesWith(phone, "my words"), Texts{});
    EXPECT_EQ(tablesWith(phone, "their quote"), Texts{});
  }
  static void isGone(Phone& phone, const std::string& chat) {
    phone.seesRemoved("conversation", R"({"conversationUri":"$"})", chat);
  }
  // A file name in dataBackup turns backups on. The same request with an empty name ends them, as
  // WithBackupsAChatIsOnlyHidden does.
  static void keepBackups(Phone& phone) {
    phone.say(R"({"requestListChange":{"type":"global",
                  "elements":[{"name":"dataBackup","value":{"backupFile":"b.bak"}}]}})");
  }
};

TEST_F(Removing, ADeletedMessageLeavesItsPlace) {
  startAsContacts({ann, bob});
  const auto chat = talkAndQuote(bob);
  ann.say(R"({"deleteMessage":{"conversationUri":"$","id":"2"}})", chat.own);
  ann.seesRemoved("textMessageContext", "{}");
  // The message keeps its id and its place, and a single space stands for the text.
  ann.seesIn("message", R"({"id":"2","deleted":true,"message":" "})");
  hasNoneOfIt(ann);
  EXPECT_EQ(contents(ann), (Texts{"hello", " "}));
  // A deletion concerns one phone: Bob still has the quote, which a recall would have taken from
  // him too.
  EXPECT_EQ(tablesWith(bob, "their quote"), Texts{"TextMessageContext"});
}

TEST_F(Removing, ARecalledMessageGoesOnBothSidesButNotItsQuotes) {
  startAsContacts({ann, bob});
  const auto chat = talkAndQuote(bob);
  // Passing through "Pending" is part of what is checked. The value returned is the final result,
  // which comes after the other phone has answered or the request has failed.
  const auto recall = [&](const char* id) {
    ann.say(R"({"recallMessage":{"conversationUri":"$","id":"$"}})", chat.own, id);
    ann.seesIn("message", R"({"id":"$","recallStatus":"Pending"})", id);
    return ann.sees(R"({"messageRecallResult":{"id":"$"}})", id)["recallStatus"];
  };
  EXPECT_EQ(recall("2"), "Recalled");
  bob.seesIn("message", R"({"id":"2","recallStatus":"Recalled","message":" "})");
  for (Phone* phone : {&ann, &bob}) hasNoneOfIt(*phone);

  // Bob's core has ended half-way through the first of two requests.
  quote(ann, chat.own, "my words", "their quote");
  gets(bob, "my words");
  // This leaves message 3 with its text blanked but its quote still stored. A repeated recall
  // therefore has to remove the quote even where the message already counts as recalled.
  restartWith(bob, "update TextMessages set RecallState = 2, Content = ' ' where Ordinal = 3");
  EXPECT_EQ(recall("3"), "Recalled");
  hasNoneOfIt(bob);

  // Here "hello" is quoted in a message of Bob's own. Recalling message 1 takes the original,
  // while the quote stays because it belongs to his text.
  quote(bob, chat.other, "you said", "hello");
  gets(ann, "you said");
  EXPECT_EQ(recall("1"), "Recalled");
  EXPECT_EQ(tablesWith(bob, "hello"), Texts{"TextMessageContext"});

  const auto id = write(ann, chat.own, "too late");
  // The recall has to find no chat at Bob's, so it is sent after his chat is gone, and Ann is told
  // that it failed.
  stop(bob, chatOf(gets(bob, "too late")));
  isGone(bob, chat.other);
  EXPECT_EQ(recall(id.c_str()), "Failed");
}

TEST_F(Removing, ARecallThatDoesntArriveFailsAndCanBeRepeated) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  const auto recall = [&] {
    ann.say(R"({"recallMessage":{"conversationUri":"$","id":"1"}})", chat.own);
    return ann.sees(R"({"messageRecallResult":{"id":"1"}})")["recallStatus"];
  };
  treat(Type::MessageRecallRequest, {server::Fate::Refuse, 1});
  EXPECT_EQ(recall(), "Failed");

  // Forgetting comes first, so that awaitSent finds this request and not the refused one before
  // it. The reports below need the id of the request that was lost.
  server.forget(), treat(Type::MessageRecallRequest, {server::Fate::Lose});
  ann.say(R"({"recallMessage":{"conversationUri":"$","id":"1"}})", chat.own);
  const auto id = awaitSent(ann, Type::MessageRecallRequest).id;
  for (const int status : {1, 0}) {  // the relay has it, but Bob's phone doesn't take it
    server.report(ann.pin, {.id = id, .contentType = "YUL_IM", .status = status, .error = 1});
  }
  EXPECT_EQ(ann.sees(R"({"messageRecallResult":{"id":"1"}})")["recallStatus"], "Failed");

  server.behave();
  EXPECT_EQ(recall(), "Recalled");
}

TEST_F(Removing, APlaceStaysAsLongAsOneChatShowsIt) {
  startAsContacts({ann, bob, cat});
  // Dan isn't among the phones started. Ann's side of the third chat is enough here.
  const auto one = startChat(ann, bob), other = startChat(ann, cat), third = startChat(ann, dan);
  ann.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35"}]}})");
  ann.say(R"({"locationSend":{"uiId":"here","to":["$","$","$"]}})", one, other, third);
  for (int sent = 0; sent < 3; ++sent) ann.seesIn("message", R"({"type":"Location"})");
  ann.say(R"({"deleteMessage":{"conversationUri":"$","id":"1"}})", one);
  ann.say(R"({"clearMessageHistory":{"conversationUris":["$"]}})", third);
  ann.settle();
  // The three messages share location 1. Deleting one and clearing the chat of another leaves this
  // one pointing to it, so the location has to stay until the last chat goes.
  EXPECT_EQ(ann.element("message", R"({"id":"1"})", other)["locationId"], "1");
  EXPECT_EQ(ann.list("location").size(), 1u);
  stop(ann, other);
  ann.seesRemoved("location", R"({"id":"1"})");
}

TEST_F(Removing, TheHistoryOfOneChatOrOfAll) {
  startAsContacts({ann, bob, cat});
  const auto chat = talkAndQuote(bob);
  const auto other = talk(cat, ann);
  // The first two addresses lead to no chat. They must not keep the third from being cleared.
  ann.say(R"({"clearMessageHistory":{"conversationUris":["x","kmxpim://conversation/none","$"]}})",
          chat.own);
  isGone(ann, "kmxpim://conversation/none");
  // The count falls to 0 but the last id stays 2, so a cleared chat differs from a removed one,
  // whose ids start again at 1.
  ann.seesIn("conversation", R"({"conversationUri":"$","messageCount":"0","lastMessageId":"2"})",
             chat.own);
  hasNoneOfIt(ann);
  EXPECT_EQ(contents(ann), Texts{"hello"});
  // Cat's "hello" is still unread, so clearing Bob's chat must not reset the flag.
  EXPECT_EQ(ann.global("hasNewMessage"), "true");

  quote(ann, other.other, "my words", "their quote");
  // With backups on, stop leaves the rows of Cat's chat in the tables. The request without
  // addresses must reach these hidden rows as well.
  keepBackups(ann);
  stop(ann, other.other);
  ann.say(R"({"clearMessageHistory":{}})");
  ann.seesGlobal("hasNewMessage", "false");
  hasNoneOfIt(ann);
  // The hidden chat is gone altogether, while the visible one is emptied and keeps its entry.
  EXPECT_EQ(ann.sql("select UriId from Conversations"), Texts{nameOf(chat.own)});
}

TEST_F(Removing, AChatWithAllThatIsInIt) {
  startAsStrangers({ann, bob});
  const auto chat = talkAndQuote(bob);
  // Taken before the chat is stopped, because Bob's phone drops the stranger along with it.
  const auto stranger = userOf(bob, ann);
  stop(bob, chat.other);
  isGone(bob, chat.other);
  bob.seesRemoved("user", R"({"uri":"$"})", stranger);
  bob.seesRemoved("pinToUser", "{}");
  bob.seesGlobal("hasNewMessage", "false");
  hasNoneOfIt(bob);
  write(ann, chat.own, "again");
  EXPECT_EQ(gets(bob, "again")["id"], "1");
}

TEST_F(Removing, WithBackupsAChatIsOnlyHidden) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  keepBackups(bob);
  stop(bob, chat.other);
  isGone(bob, chat.other);
  bob.seesGlobal("hasNewMessage", "false");
  for (const auto* list : {"conversation", "participant"}) {
    EXPECT_THAT(bob.list(list), testing::IsEmpty());
  }
  bob.forget();
  write(ann, chat.own, "again");
  const auto shown = chatOf(gets(bob, "again"));
  // The count of 2 is the old "hello" plus "again": the new text has brought the hidden chat back
  // instead of starting another.
  bob.sees(R"({"listAdd":{"elements":[{"conversationUri":"$","messageCount":"2"}]}})", shown);

  // With the end of backups goes what was only kept for them.
  stop(bob, shown);
  bob.settle();
  EXPECT_EQ(contents(bob).size(), 2u);
  bob.say(R"({"requestListChange":{"type":"global",
              "elements":[{"name":"dataBackup","value":{"backupFile":""}}]}})");
  bob.settle();
  EXPECT_EQ(contents(bob), Texts{});
}

TEST_F(Removing, ATextThatWaitsInAHiddenChatFails) {
  startAsContacts({ann});
  keepBackups(ann);
  const auto chat = startChat(ann, bob);
  // With the relay down the text cannot leave, so it is still waiting when its chat is hidden.
  server.stopRelay();
  write(ann, chat, "too late");
  stop(ann, chat);
  isGone(ann, chat);
  ann.restart();
  ann.settle();
  EXPECT_EQ(ann.sql("select Content, State from TextMessages"), Texts{"too late|1"});
}

TEST_F(Removing, ShreddingTakesOnesOwnWordsFromTheOther) {
  startAsContacts({ann, bob});
  const auto chat = talkAndQuote(bob);
  write(bob, chat.other, "mine");
  gets(ann, "mine");
  keepBackups(ann);
  // The first attempt is refused. The log line is awaited before the server behaves, so that the
  // shredding really has to be repeated.
  treat(Type::ConversationStatus, {server::Fate::Refuse, 6});
  stop(ann, chat.own, "Shred");
  isGone(ann, chat.own);
  ann.awaitLog("Error HvxTimeout");
  server.behave();
  ann.pass();
  bob.seesRemoved("textMessageContext", "{}");
  for (const int id : {1, 2}) {
    bob.seesIn("message", R"({"id":"$","message":" ","deleted":true})", id);
  }
  bob.seesIn("message", R"({"type":"Shred","incoming":true})");
  for (Phone* phone : {&ann, &bob}) hasNoneOfIt(*phone);
  // Ann's two texts are blanked, Bob's "mine" is untouched, and the empty one is the notice of the
  // shredding. On Ann's phone nothing is left even though backups are on.
  EXPECT_EQ(contents(bob), (Texts{" ", " ", "mine", ""}));
}

TEST_F(Removing, ABlockedChatRefusesTexts) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  stop(bob, chat.other, "Block");
  isGone(bob, chat.other);
  reaches(ann, write(ann, chat.own, "again"), "Failed");
  EXPECT_EQ(contents(bob), Texts{});
}

TEST_F(Removing, OnlyTheSoundOfAMutedChat) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  bob.say(R"({"muteConversation":{"conversationUri":"$","expiryTime":77}})", chat.other);
  bob.seesIn("conversation", R"({"muteExpiryTime":77})");
  write(ann, chat.own, "again");
  bob.seesIn("conversation", R"({"muteExpiryTime":77,"messageCount":"2"})");
  bob.forget();
  bob.say(R"({"muteConversation":{"conversationUri":"$"}})", chat.other);
  // A request without an expiry time ends the muting. The list is asked for anew after forget, so
  // an earlier answer cannot satisfy the check that the field is gone.
  bob.sees(R"({"listElements":{"type":"conversation"}})");
  EXPECT_FALSE(bob.seesIn("conversation", "{}").has("muteExpiryTime"));
}

TEST_F(Removing, TheOldestOfAFullChat) {
  // Set before the start. Of the five messages, "hello", "my words", "3", "4" and "5", a limit of
  // 2 leaves the last two, and the quote and the timer of the others go with them.
  ann.options.settings.core["database.master.config.maxMessages"] = "2";
  startAsContacts({ann, bob});
  const auto chat = talkAndQuote(bob);
  write(ann, chat.own, "3", R"("ephemeral":{"viewTime":5})");
  for (const auto* text : {"4", "5"}) write(ann, chat.own, text);
  ann.seesRemoved("ephemeralMetaData", "{}");
  EXPECT_EQ(contents(ann), (Texts{"4", "5"}));
  hasNoneOfIt(ann);
}

TEST_F(Removing, NothingBeforeItsTimeWhenTheClockIsAhead) {
  ann.setClock({});
  startAsContacts({ann, bob});
  talk(ann, bob);
  ann.stop();
  // The expiry lies two days ahead and the phone's clock is then set three days ahead. By that
  // clock the message is a day overdue, yet it must stay until two days have really gone by.
  ann.sql("update TextMessages set ExpiryTimestamp = strftime('%s') + 2 * 86400");
  ann.setClock(std::chrono::days(3));
  ann.start();
  ann.pass();
  ann.settle();
  EXPECT_EQ(contents(ann), Texts{"hello"});

  ann.sleep(std::chrono::days(2));
  ann.pass();
  ann.seesIn("message", R"({"type":"Expired"})");
}

TEST_F(Removing, WhatHasExpiredWithAllBeforeItAlsoInAHiddenChat) {
  ann.setUp({bob, cat});
  ann.start();
  const auto hidden = startChat(ann, cat), chat = startChat(ann, bob);
  for (const auto& uri : {hidden, chat}) {
    quote(ann, uri, "my words", "their quote");
    for (int i = 2; i <= 26; ++i) write(ann, uri, i < 26 ? "my words" : "stays");
  }
  keepBackups(ann);
  stop(ann, hidden);
  isGone(ann, hidden);
  // One whose sender is missing can't expire, and keeps nobody from it.
  restartWith(ann,
              "update TextMessages set ExpiryTimestamp = 2 * ConversationId + (Ordinal < 25)"
              " where Ordinal < 26;"
              "update TextMessages set ExpiryTimestamp = 1, ParticipantId = 99"
              " where Ordinal = 26 and ConversationId = 1");
  EXPECT_EQ(chatOf(ann.seesIn("message", R"({"id":"25","type":"Expired"})")), chat);
  EXPECT_EQ(contents(ann), (Texts{" ", "stays", " ", "stays"}));
  hasNoneOfIt(ann);
}

}  // namespace
