/*
 * Takes the conversations of a group through their whole life: starting, deleting, clearing and
 * expiry of their messages. Each test acts on one phone and then looks at both, because some
 * actions, such as deleting a conversation, hold for everybody and others, such as clearing it,
 * for one device. Uris differ between phones, so a conversation is found on the other one by its
 * name.
 */
#include "testing/group_chat_story.h"

namespace testing_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct GroupConversations : GroupChatStory {
  // A request such as "Clear".
  static void ask(Phone& phone, const std::string& action, const std::string& chat,
                  const std::string& more = {}) {
    // The action completes the request's name, and `more` follows the uri directly, so it needs
    // its own leading comma. "Clear" with ,"before":"1" becomes groupConversationClear with two
    // members.
    phone.groups.say(R"({"groupConversation$":{"conversationUri":"$"$}})", action, chat, Raw{more});
  }
  static std::string seesChat(Phone& phone, const std::string& name) {
    return phone.groups.seesIn("groupConversation", R"({"name":"$"})", name)["uri"];
  }
  static std::string startChat(Phone& phone, const Group& group, const std::string& name) {
    phone.groups.say(R"({"groupConversationStart":{"groupUri":"$","name":"$"}})",
                     uriOf(phone, group), name);
    return seesChat(phone, name);
  }
  // As if these had been written two days earlier.
  static void age(Phone& phone, const std::string& texts) {
    // The database is changed only while the phone is stopped. Time is in milliseconds: 2 * 86400
    // * 1000 = 172800000. `texts` goes into the SQL as it is, so its items carry their own quotes.
    phone.stop();
    rows(phone, "update Chats set Time = Time - 172800000 where Message in (" + texts + ")");
    phone.start();
  }
};
INSTANTIATE_TEST_SUITE_P(, GroupConversations, GroupChatStory::kinds(), GroupChatStory::nameOf);

TEST_P(GroupConversations, AnybodyStartsOneAndOnlyAnAdminDeletesIt) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string general = chatOf(ann, team), theirs = startChat(bob, team, "Trip & co");
  const std::string ours = seesChat(ann, "Trip & co");
  // The first conversation can be deleted only while there is a second one; further down the same
  // member turns false.
  ann.groups.seesIn("groupConversation", R"({"uri":"$","canDelete":true})", general);
  write(bob, theirs, "when?");
  gets(ann, "when?");
  EXPECT_THAT(textsOn(ann, general), IsEmpty());

  ask(bob, "Delete", theirs);
  bob.awaitLog("only admins can delete conversations");
  ann.groups.forget();
  ask(ann, "Delete", ours);
  ann.groups.seesRemoved("groupConversation", R"({"uri":"$"})", ours);
  ann.groups.seesIn("groupConversation", R"({"uri":"$","canDelete":false})", general);
  bob.groups.seesRemoved("groupConversation", R"({"uri":"$"})", theirs);
  for (Phone* phone : {&ann, &bob}) {
    // The only text was written in the deleted conversation, so no row may be left in Chats, nor a
    // table named after it.
    EXPECT_THAT(rows(*phone,
                     "select Key from Chats union all "
                     "select Name from KGXTableIndex where Name like '%Trip%'"),
                IsEmpty());
  }
  ask(ann, "Delete", general);
  ann.awaitLog("not allowed to delete conversation");
}

TEST_F(GroupConversations, WhatWasWrittenAfterTheDeletionKeepsItAlive) {
  const Group team = meet({ann, bob});
  const std::string ours = startChat(ann, team, "Trip"), theirs = seesChat(bob, "Trip");
  write(ann, ours, "old");
  gets(bob, "old");
  // With the relay down neither hears of the other: Ann's deletion and Bob's new text cross.
  server.stopRelay();
  ask(ann, "Delete", ours);
  ann.groups.seesRemoved("groupConversation", R"({"uri":"$"})", ours);
  write(bob, theirs, "new");
  ann.groups.forget();
  server.startRelay();
  gets(ann, "new");
  // The conversation is looked up anew by its name, since Ann had removed it. It comes back
  // without the text from before the deletion.
  EXPECT_THAT(textsOn(ann, seesChat(ann, "Trip")), ElementsAre("new"));
  eventually("the old text to go", [&] { return textsOn(bob, theirs) == Texts{"new"}; });
}

TEST_P(GroupConversations, ClearingHidesMessagesOnOneDeviceForGood) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string ours = chatOf(ann, team), theirs = chatOf(bob, team);
  const std::string key = write(ann, ours, "old");
  gets(bob, "old");
  // "old" is message 1 and nothing comes before it, so this clears nothing.
  ask(bob, "Clear", theirs, R"(,"before":"1")");
  EXPECT_THAT(textsOn(bob, theirs), ElementsAre("old"));
  ask(bob, "Clear", theirs);
  bob.groups.seesIn("groupConversation",
                    R"({"numMessages":"0","latestMessage":"","isUpdated":false})");
  // The recall concerns a message that Bob has cleared, and must not bring it back to him as
  // "gone".
  recall(ann, ours, key);
  write(ann, ours, "new");
  gets(bob, "new");
  EXPECT_THAT(textsOn(bob, theirs), ElementsAre("new"));
  EXPECT_THAT(textsOn(ann, ours), ElementsAre("gone", "new"));
}

TEST_P(GroupConversations, MessagesExpireWhenTheAdminSaysAndLeaveANotice) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string ours = chatOf(ann, team), theirs = chatOf(bob, team);
  for (const char* text : {"one", "two", "three"}) write(ann, ours, text), gets(bob, text);
  // Bob's third text is aged as well, so that the same setting leaves a different rest on each
  // phone.
  age(ann, "'one', 'two'");
  age(bob, "'one', 'two', 'three'");

  ask(bob, "OptionsEdit", theirs, R"(,"keepMessagesFor":"Forever")");  // for himself
  bob.groups.seesIn("groupConversation", R"({"keepMessagesFor":"Forever"})");
  ask(ann, "OptionsEdit", ours, R"(,"keepMessagesFor":"1 day")");
  // One notice replaces both expired texts, at the place of the second. With "three" that makes
  // two messages.
  ann.groups.seesIn("groupChat", R"({"messageId":"2","systemType":"Expired"})");
  ann.groups.seesIn("groupConversation", R"({"keepMessagesFor":"1 day","numMessages":"2"})");
  EXPECT_THAT(textsOn(ann, ours), ElementsAre("", "three"));
  // The admin's choice overrides Bob's own. All three of his texts are too old, so only the notice
  // is left, and it doesn't count as unread.
  bob.groups.seesIn("groupConversation",
                    R"({"keepMessagesFor":"1 day","numMessages":"1","isUpdated":false})");
  EXPECT_THAT(each("systemType", bob.groups.list("groupMessage", theirs)), ElementsAre("Expired"));

  ask(bob, "OptionsEdit", theirs, R"(,"keepMessagesFor":"1 Month")");  // is no such time
  EXPECT_EQ(
      bob.groups.element("groupConversation", fill(R"({"uri":"$"})", theirs))["keepMessagesFor"],
      "1 day");
}

}  // namespace
}  // namespace testing_support
