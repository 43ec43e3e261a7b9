/*
 * Plays conversations between the phones of a group and checks what each of them shows, keeps and
 * finds again. Most tests write on one phone, wait for the text on another, and then compare
 * lists, counters and the latest message on both sides. A message goes by two names here: in
 * groupMessage its messageId is the key that write returns, while in groupChat messageId is its
 * place in the conversation, counted from 1, and messageKey is that key. Each phone has its own
 * uri for a conversation, so chatOf is asked per phone.
 */
#include <fstream>

#include "programs/server/services/goods.h"
#include "programs/server/services/profiles.h"
#include "runtime/text/files.h"
#include "testing/group_chat_story.h"
#include "testing/pictures.h"
#include "testing/services_story.h"

namespace testing_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using GroupChat = GroupChatStory;
// GroupChat and GroupWriting are two names for one fixture. The tests of the first run once for
// each of kinds(), those of the second are TEST_F, run once and have no GetParam to call.
INSTANTIATE_TEST_SUITE_P(, GroupChat, GroupChat::kinds(), GroupChat::nameOf);

TEST_P(GroupChat, TextsAndWhatIsMoreThanTextReachAll) {
  const Group team = meet({ann, bob, cat}, GetParam());
  const std::string chat = chatOf(ann, team);
  const std::string kinds[] = {
      R"("type":"Text")",
      R"("type":"Quote","quote":{"source":"Bob","text":"a quoted secret","timestamp":"1700000000"})",
      R"("type":"SharedUrl","sharedUrl":{"url":"https://a.example","caption":"c","size":12,
         "contentType":"text/html","filename":"f","thumbnails":[{"url":"t","x":3,"y":4}]})"};
  for (const std::string& kind : kinds) {
    // The members of a kind are both what is sent and what the receivers must show, so nothing may
    // be lost or renamed on the way.
    const std::string key = write(ann, chat, "a plain secret", ',' + kind);
    for (Phone* phone : {&bob, &cat})
      phone->groups.seesIn("groupMessage", R"({"incoming":true,"messageId":"$",$})", key,
                           Raw{kind});
  }
  // A system message is sent with its systemType nested in "system" but is shown with it directly
  // in the message.
  write(bob, chatOf(bob, team), "click", R"(,"type":"System","system":{"systemType":"Screencap"})");
  const Json notice = gets(cat, "click");
  EXPECT_TRUE(notice.matches(fill(R"({"type":"System","systemType":"Screencap","senderUri":"$"})",
                                  memberOf(cat, team, bob))))
      << notice;
  // Three kinds and the notice make four messages.
  cat.groups.seesIn("groupConversation",
                    R"({"numMessages":"4","latestMessage":"click","isUpdated":true})");

  // After the restart the list has to come from what Cat has stored, in the old order and with the
  // nested members whole.
  cat.restart();
  const auto kept = cat.groups.list("groupMessage", chatOf(cat, team));
  EXPECT_THAT(each("type", kept), ElementsAre("Text", "Quote", "SharedUrl", "System"));
  EXPECT_TRUE(kept.at(2).matches('{' + kinds[2] + '}'));
  for (const char* text : {"a plain secret", "a quoted secret"})
    expectKeptSecret(text, {ann, bob, cat});
}

TEST_P(GroupChat, OnlyTheAuthorRecallsAnybodyDeletesHisCopyAndNothingIsShownAgain) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string ours = chatOf(ann, team), theirs = chatOf(bob, team);
  const auto latest = [&](Phone& phone, const std::string& chat) {
    return phone.groups.element("groupConversation", fill(R"({"uri":"$"})", chat))["latestMessage"]
        .str();
  };
  const std::string first = write(ann, ours, "first");
  const std::string quote =
      write(ann, ours, "see you", R"(,"type":"Quote","quote":{"text":"a quoted secret"})");
  gets(bob, "see you");
  // Bob is no author of this one. The refusal shows only in his log, so that is what the test
  // waits for.
  recall(bob, theirs, first);
  bob.awaitLog("Unable to recall other member's records");

  recall(ann, ours, first);  // which doesn't make it the latest
  ann.groups.seesIn("groupChat", R"({"messageId":"1","messageKey":"$"})", first);
  bob.groups.seesIn("groupMessage", R"({"messageId":"$","state":"Recalled"})", first);
  // Settling first gives a wrong update the time to arrive; without it the two checks below could
  // pass too early.
  bob.settle();
  EXPECT_EQ(latest(bob, theirs), "see you");
  EXPECT_EQ(latest(ann, ours), "see you");

  // A deleted message keeps its place but loses its text, and its type falls back from Quote to
  // Text.
  constexpr char deleted[] = R"({"messageId":"$","state":"Deleted","type":"Text","message":""})";
  bob.groups.say(R"({"groupMessageDelete":{"conversationUri":"$","messageKey":"$"}})", theirs,
                 quote);
  bob.groups.seesIn("groupMessage", deleted, quote);
  bob.groups.seesIn("groupConversation", R"({"latestMessage":""})");
  EXPECT_TRUE(bob.groups.list("groupMessage", theirs).at(1).matches(fill(deleted, quote)));
  EXPECT_EQ(latest(bob, theirs), "");
  // The deletion was Bob's alone, so Ann's copy, the second in her list, carries no state at all.
  EXPECT_FALSE(ann.groups.list("groupMessage", ours).at(1).has("state"));

  // This recall does hit the latest message, so the conversation's latest text changes with it. It
  // also reaches the copy that Bob had deleted, which turns from Deleted to Recalled.
  recall(ann, ours, quote);
  ann.groups.seesIn("groupMessage", R"({"messageId":"$","state":"Recalled","type":"Text"})", quote);
  ann.groups.seesIn("groupConversation", R"({"latestMessage":"gone"})");
  EXPECT_EQ(latest(ann, ours), "gone");
  bob.groups.seesIn("groupMessage", R"({"messageId":"$","state":"Recalled"})", quote);
  // Recalled messages stay in the list with "gone" as their text, so both places are still taken.
  EXPECT_THAT(textsOn(ann, ours), ElementsAre("gone", "gone"));
  EXPECT_THAT(textsOn(bob, theirs), ElementsAre("gone", "gone"));
}

TEST_P(GroupChat, APictureTravelsInItsMessageAndGoesWithIt) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string chat = chatOf(ann, team);
  const auto source = ann.home() / "view.jpg";
  // The stream is a temporary and is closed at the end of this statement, so the file is complete
  // before the request names it.
  std::ofstream(source) << makeJpeg(samplePixels(400, 300));
  ann.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"a picture",
                     "type":"Picture","picture":{"caption":"view","picturePath":"$"}}})",
                 chat, source);
  constexpr char picture[] = R"({"type":"Picture","picture":{"caption":"view"}})";
  const Json sent = ann.groups.seesIn("groupMessage", picture);
  const Json got = bob.groups.seesIn("groupMessage", picture);
  // The receiver's text is the sender's with a second line behind it.
  EXPECT_THAT(got["message"].str(), testing::MatchesRegex("a picture\r\n.*/update"));
  const std::string paths[] = {sent["picture"]["picturePath"], got["picture"]["picturePath"]};
  std::string ours, theirs;
  yul::string::readFile(paths[0], ours);
  yul::string::readFile(paths[1], theirs);
  // Two empty strings would be equal too, hence the second condition that the picture decodes to
  // some width. Comparing inside EXPECT_TRUE keeps the bytes out of a failure's output.
  EXPECT_TRUE(ours == theirs && referencePixels(theirs).width);

  recall(ann, chat, sent["messageId"]);
  bob.groups.seesIn("groupMessage", R"({"state":"Recalled"})");
  // Bob's recall has been awaited, Ann's own clearing up has not, so she settles before the files
  // are looked for.
  ann.settle();
  for (const auto& path : paths) EXPECT_FALSE(std::filesystem::exists(path)) << path;
}

using GroupWriting = GroupChatStory;

TEST_F(GroupWriting, AStickerIsShownOnceItsPackHasCome) {
  server.use<server::Goods>()->packs["cats"] = {"purr", "hiss"};
  server.use<server::Profiles>()->profiles[ann.registrationId].stickerPacks = {"cats"};
  const Group team = meet({ann, bob});
  // Ann must have the pack herself before she can send from it. The same id in localStickerPack
  // and stickerPack ties the two reports together.
  passWithToken(ann);
  ann.seesIn("localStickerPack", R"({"id":"$"})",
             ann.seesIn("stickerPack", R"({"externalId":"cats"})")["id"]);
  const auto send = [&](const char* name) {
    ann.say(R"({"requestListMatching":{"type":"sticker","criteria":{}}})");
    ann.groups.say(R"({"groupStickerSend":
                       {"conversationMessagesUri":"$","stickerId":"$","alternativeText":"x"}})",
                   chatOf(ann, team), ann.seesIn("sticker", R"({"externalId":"$"})", name)["id"]);
    return bob.groups.seesIn("groupMessage", R"({"type":"Sticker"})");
  };
  // From here the server's pack lacks "hiss", and the answer to whoever fetches it is held back.
  // Ann already has both stickers and can send both, while Bob has to show the messages before he
  // has the pack.
  server.use<server::Goods>()->packs["cats"] = {"purr"};
  server.hold("GET /goods/stickerpacks/cats");
  const Json purr = send("purr");
  EXPECT_FALSE(purr.has("stickerId"));
  send("hiss");
  textsOn(bob, chatOf(bob, team));  // which gives them their places
  server.release();
  // The message was shown without a stickerId and has to be reported again with one as soon as the
  // pack arrives.
  bob.groups.seesIn("groupChat", R"({"messageId":"1","stickerId":"*"})");
  const Json id = bob.groups.seesIn("groupMessage", R"({"messageId":"$","stickerId":"*"})",
                                    purr["messageId"])["stickerId"];
  EXPECT_EQ(bob.element("sticker", fill(R"({"id":"$"})", id))["externalId"], "purr");

  // The pack has come without the other one, and isn't asked for again.
  const auto listed = bob.groups.list("groupMessage", chatOf(bob, team));
  EXPECT_EQ(listed.at(0)["stickerId"], id.str());
  EXPECT_FALSE(listed.at(1).has("stickerId"));
  // The inner find gives the position from which the outer one searches, so an earlier line about
  // a missing sticker doesn't count.
  const std::string log = bob.log();
  EXPECT_EQ(log.find("Requested sticker does not exist", log.find("unable to fetch internal")),
            log.npos);
}

TEST_F(GroupWriting, NoMessageOfABurstIsLostAndNonsenseIsRefused) {
  const Group team = meet({ann, bob});
  const std::string chat = chatOf(ann, team);
  const auto send = [&](const std::string& members) {
    ann.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$",$}})", chat, Raw{members});
  };
  // Each is refused for its own reason: an empty text, an unknown type, a quote without its
  // contents, a notice that phones write themselves when messages expire, an unknown sticker and a
  // missing picture file. None may take a place in the conversation, so the first number below
  // becomes message 1.
  for (const char* nonsense :
       {R"("message":"")", R"("message":"x","type":"Photo")", R"("message":"x","type":"Quote")",
        R"("message":"x","type":"System","system":{"systemType":"Expired"})",
        R"("message":"x","type":"Sticker","sticker":{"stickerId":"987"})",
        R"("message":"x","type":"Picture","picture":{"picturePath":"/nowhere.jpg"})"}) {
    send(nonsense);
  }
  // emplace_back returns the new element, so each text is sent and noted as expected in one go.
  Texts texts;
  for (int i = 0; i < 20; ++i)
    send(fill(R"("message":"$")", texts.emplace_back(std::to_string(i))));
  // One character more than fits: the text is cut to 2000 rather than refused, which makes it the
  // 21st message.
  send(fill(R"("message":"$")", std::string(2001, 'x')));
  gets(bob, texts.emplace_back(2000, 'x'));
  EXPECT_EQ(textsOn(ann, chat), texts);
  EXPECT_EQ(textsOn(bob, chatOf(bob, team)), texts);

  const std::string tag = chat.substr(chat.rfind('/') + 1);
  // Places count from 1 and the texts from 0, so places 2 and 3 hold "1" and "2". The answer is in
  // the order of the conversation, not of the request, and the place "x" is passed over.
  const auto page = ann.groups.elements(
      "groupChat", fill(R"({"conv":"$","messageId":"3"},{"conv":"$","messageId":"x"},
                           {"conv":"$","messageId":"2"})",
                        tag, tag, tag));
  EXPECT_THAT(each("message", page), ElementsAre("1", "2"));
  const auto byKey = fill(R"({"messageId":"$"})", page.at(0)["messageKey"]);
  EXPECT_EQ(ann.groups.element("groupMessage", byKey, chat)["message"], "1");
  EXPECT_EQ(ann.groups.element("groupConversation", fill(R"({"uri":"$"})", chat))["numMessages"],
            "21");
}

TEST_F(GroupWriting, WhoJoinsLaterIsShownTheHistoryInItsOrder) {
  // Cat is started but left out of the group, so that there is a history before she joins.
  startAsStrangers({ann, bob, cat});
  const Group team = gather({ann, bob});
  const std::string chat = chatOf(ann, team);
  write(ann, chat, "one");
  // Each waits for the other's text before writing, which fixes the order that Cat must see later.
  gets(bob, "one");
  write(bob, chatOf(bob, team), "two", R"(,"type":"Quote","quote":{"text":"one"})");
  gets(ann, "two");
  recall(ann, chat, write(ann, chat, "oops"));
  write(ann, chat, "three");
  const std::string group = uriOf(ann, team);
  ann.groups.say(R"({"groupConversationStart":{"groupUri":"$","name":"Trip"}})", group);
  ann.groups.say(R"({"groupConversationOptionsEdit":
                     {"conversationUri":"$","keepMessagesFor":"1 week"}})",
                 ann.groups.seesIn("groupConversation", R"({"name":"Trip"})")["uri"]);
  startList(ann, team, "Empty");
  const auto now = std::time(nullptr);
  // The past appointment ended about 34.6 days ago (2990000 seconds) and isn't passed on to Cat;
  // the next one begins in two and a half hours.
  ann.groups.say(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"$","elements":[
                     {"start":$,"end":$,"subject":"past"},{"start":$,"end":$,"subject":"next"}]}})",
                 group, now - 3000000, now - 2990000, now + 9000, now + 9900);
  bob.groups.seesIn("groupEventsUpcoming", R"({"subject":"next"})");

  join(ann, team, cat);
  cat.groups.seesIn("groupConversation", R"({"keepMessagesFor":"1 week"})");
  seesList(cat, "Empty");
  cat.groups.seesIn("groupEventsUpcoming", R"({"subject":"next"})");
  EXPECT_THAT(each("subject", cat.groups.list("groupCalendarAppointment", uriOf(cat, team))),
              ElementsAre("next"));
  // Four messages were written, but the recalled "oops" isn't handed to a newcomer.
  eventually("the history", [&] { return rows(cat, "select Key from Chats").size() == 3; });
  cat.groups.seesIn("groupChat", R"({"messageId":"2","message":"two","type":"Quote"})");  // unasked
  // Texts from before her time don't make the conversation unread for Cat.
  cat.groups.seesIn("groupConversation", R"({"latestMessage":"three","isUpdated":false})");
  EXPECT_THAT(textsOn(cat, chatOf(cat, team)), ElementsAre("one", "two", "three"));
}

TEST_F(GroupWriting, WhatWasShownIsUnreadAfterAKillToo) {
  const Group team = meet({ann, bob});
  write(ann, chatOf(ann, team), "hello");
  gets(bob, "hello");
  // Unlike a restart this leaves no orderly stop, so the text, the count and the unread mark must
  // survive without one.
  bob.kill();
  bob.start();
  const Json chat = bob.groups.list("groupConversation", uriOf(bob, team)).at(0);
  EXPECT_TRUE(chat.matches(R"({"latestMessage":"hello","numMessages":"1","isUpdated":true})"))
      << chat;
}

TEST_F(GroupWriting, TypingIsShownUntilTheMessageComes) {
  const Group team = meet({ann, bob});
  const std::string chat = chatOf(ann, team);
  ann.groups.say(R"({"groupConversationTypingStarted":{"conversationUri":"$"}})", chat);
  bob.groups.seesIn("groupConversation", R"({"groupConversationStartedTyping":["$"]})",
                    memberOf(bob, team, ann));
  // Nobody says that the typing has stopped; the arrival of the message itself empties the list.
  write(ann, chat, "done");
  bob.groups.seesIn("groupConversation",
                    R"({"latestMessage":"done","groupConversationStartedTyping":[]})");
}

TEST_F(GroupWriting, SearchFindsGroupsConversationsAndTexts) {
  const Group team = meet({ann});
  const std::string chat = chatOf(ann, team);
  write(ann, chat, "first");
  write(ann, chat, "100% sure, Привет");
  recall(ann, chat, write(ann, chat, "regret"));
  // Listing the texts gives the messages their places, which the search results are compared by.
  textsOn(ann, chat);
  const auto search = [&](const char* text) {
    // The text doubles as the cookie, so each answer is matched to its own question.
    ann.say(R"({"search":{"cookie":"$","text":"$"}})", text, text);
    return ann.sees(R"({"searchResult":{"cookie":"$"}})", text)["elements"].items();
  };
  EXPECT_THAT(each("type", search("tea")), ElementsAre("GroupName"));
  EXPECT_THAT(each("conversationUri", search("discuss")), ElementsAre(chat));
  // The percent sign is searched for as it stands, and case is ignored beyond ASCII too.
  for (const char* text : {"0% s", "ПРИВ"}) {
    EXPECT_THAT(each("messageId", search(text)), ElementsAre("2")) << text;
  }
  // As a wildcard the percent sign would let "1%e" match "100% sure". A recalled message is found
  // neither by its old text nor by the one shown in its place.
  for (const char* text : {"1%e", "regret", "gone"}) EXPECT_THAT(search(text), IsEmpty()) << text;
}

}  // namespace
}  // namespace testing_support
