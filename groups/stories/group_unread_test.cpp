/*
 * Stories in which one phone changes something in a group and another phone's unread marks must
 * follow. A story sets up the group, lets Ann act, waits with seesIn or seesGlobal until Bob's
 * phone shows the result, and then has Bob send groupClearSplat messages. The marks exist at two
 * levels, on the group and in the device-wide unseenUpdates, and expectMarks compares both in one
 * call. The TEST_P stories run for each kind of group, the TEST_F stories once.
 */
#include "testing/picture_story.h"

namespace testing_support {
namespace {

// Ann does something, and Bob reads it.
struct Unread : PictureStory {
  // Clears the general update mark after the meeting, so that the exact counts a story expects in
  // "updates" come from its own events. GetParam() works only inside a TEST_P, so the TEST_F
  // stories call meet() themselves.
  void begin() {
    team = meet({ann, bob}, GetParam());
    bob.groups.say(R"({"groupClearSplatUpdate":{}})");
  }
  // Each pattern is the inside of an object.
  void expectMarks(const char* ofGroup, const char* ofDevice) {
    const Json group = groupOn(bob, team), device = bob.groups.global("unseenUpdates");
    // The braces are added here: a caller's "updates":0 is matched as {"updates":0}. A pattern
    // names just the fields that matter to the story at that point.
    EXPECT_TRUE(group.matches(fill("{$}", Raw{ofGroup}))) << group;
    EXPECT_TRUE(device.matches(fill("{$}", Raw{ofDevice}))) << device;
  }
  void clearSection(const char* section) {
    // URIs belong to a phone: what Bob sends needs the group's URI as his phone has it, not Ann's.
    bob.groups.say(R"({"groupClearSplatGroup":{"groupUri":"$","splat":"$"}})", uriOf(bob, team),
                   section);
  }
  void write(const char* text) {
    ann.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"$"}})",
                   chatOf(ann, team), text);
    // Waits for the text to reach Bob; marks read before that would say nothing about it.
    bob.groups.seesIn("groupConversation", R"({"latestMessage":"$"})", text);
  }

  Group team;
};
INSTANTIATE_TEST_SUITE_P(, Unread, Unread::kinds(), Unread::nameOf);

// Leaves a text and an appointment unread, then clears them one by one. The group's own mark has
// to hold until its last section is clear, while the count of updates follows the single event.
TEST_P(Unread, TheGroupIsReadWhenAllItsSectionsAre) {
  begin();
  write("hello");
  // The start, in seconds since 1970, lies in the year 2096, so the appointment is still upcoming
  // whenever this runs.
  ann.groups.say(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"$",
                     "elements":[{"start":4000000000,"end":4000003600,"subject":"x"}]}})",
                 uriOf(ann, team));
  const Json event = bob.groups.seesIn("groupEventsUpcoming", R"({"isUnread":true})");
  // After a restart the marks can't come from memory, so this also checks that they were stored.
  bob.restart();
  expectMarks(R"("isGroupUpdated":true,"isChatsUpdated":true,"isCalendarUpdated":true)",
              R"("groups":true,"chats":true,"events":true,"updates":1)");
  // Ann wrote the text herself, so it is not unread for her.
  EXPECT_EQ(groupOn(ann, team)["isChatsUpdated"], "false");

  bob.groups.forget();
  bob.groups.say(R"({"groupClearSplatConversation":{"conversationUri":"$"}})", chatOf(bob, team));
  bob.groups.seesIn("groupConversation", R"({"isUpdated":false})");
  // The chats are read but the calendar is not, which is enough to keep the group marked.
  expectMarks(R"("isGroupUpdated":true,"isChatsUpdated":false)", R"("chats":false,"events":true)");
  clearSection("Calendar");
  // Clearing the section takes away its marks but leaves "updates" at 1, because the event itself
  // is still unread. Clearing that event brings the count to 0.
  expectMarks(R"("isGroupUpdated":false,"isCalendarUpdated":false)",
              R"("events":false,"updates":1)");
  bob.groups.say(R"({"groupClearSplatEventUpcoming":{"groupUri":"$","eventUpcomingUri":"$"}})",
                 uriOf(bob, team), event["uri"]);
  bob.groups.seesIn("groupEventsUpcoming", R"({"isUnread":false})");
  expectMarks("", R"("updates":0)");

  write("again");
  // Clears the device's mark for chats and the group's mark in the list. Neither may touch the
  // group's own chats section, which stays updated until the conversation is read.
  bob.groups.say(R"({"groupClearSplat":{"chats":true}})");
  bob.groups.say(R"({"groupClearSplatGroupList":{"groupUri":"$"}})", uriOf(bob, team));
  expectMarks(R"("isGroupUpdated":false,"isChatsUpdated":true)", R"("chats":false)");
}

TEST_F(Unread, TheCalendarIsReadWithItsLastEvent) {
  team = meet({ann, bob});
  std::vector<std::string> events;
  for (const char* subject : {"one", "two"}) {
    ann.groups.say(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"$",
                       "elements":[{"start":4000000000,"end":4000003600,"subject":"$"}]}})",
                   uriOf(ann, team), subject);
    events.push_back(bob.groups.seesIn("groupEventsUpcoming", R"({"subject":"$","isUnread":true})",
                                       subject)["uri"]);
  }
  // The check stands before each clearing, so in the second round it shows that one unread event
  // out of two still holds the mark.
  for (const auto& event : events) {
    expectMarks(R"("isCalendarUpdated":true)", R"("events":true)");
    bob.groups.say(R"({"groupClearSplatEventUpcoming":{"groupUri":"$","eventUpcomingUri":"$"}})",
                   uriOf(bob, team), event);
  }
  expectMarks(R"("isCalendarUpdated":false)", R"("events":false)");
}

TEST_P(Unread, APictureStaysSoWhileItsCommentsDo) {
  begin();
  const Json own = share(ann, team, takePhoto(ann), "x");
  // The comment is added through Ann's URI of the picture; Bob clears the marks through the one in
  // got.
  ann.groups.say(R"({"groupPictureCommentAdd":{"pictureUri":"$","message":"y"}})", own["uri"]);
  const Json got = bob.groups.seesIn("groupPicture", R"({"isPictureCommentsUpdated":true})");
  bob.groups.say(R"({"groupClearSplatPicture":{"pictureUri":"$"}})", got["uri"]);
  // Still 2 although the picture was just cleared: its unread comment holds it. Once the comments
  // are cleared too, the count drops straight to 0.
  expectMarks(R"("isPicturesUpdated":true)", R"("pictures":true,"updates":2)");

  bob.groups.say(R"({"groupClearSplatPictureComments":{"pictureUri":"$"}})", got["uri"]);
  bob.groups.seesIn("groupPicture",
                    R"({"isPictureUpdated":false,"isPictureCommentsUpdated":false})");
  expectMarks(R"("isGroupUpdated":false,"isPicturesUpdated":false)",
              R"("pictures":false,"updates":0)");

  // A picture deleted before Bob has looked at it must not leave a mark that he has no way to
  // clear.
  const Json regretted = share(ann, team, takePhoto(ann), "z");
  ann.groups.say(R"({"groupPictureDelete":{"pictureUri":"$","localOnly":false}})",
                 regretted["uri"]);
  bob.groups.seesRemoved("groupPicture", "{}");
  expectMarks(R"("isPicturesUpdated":false)", R"("pictures":false,"updates":0)");
}

// One list's name is the beginning of the other's, so clearing by a partial match of names would
// show up as a wrong mark on "Shopping".
TEST_P(Unread, AListIsReadWithItsLastItemAndLeavesItsNamesakeAlone) {
  begin();
  std::map<std::string, std::string> lists, items;
  // The first element fixes the pair's type, which the bare braces of the second then take.
  for (const auto& [name, tasks] :
       {std::pair("Shop", std::vector{"milk", "eggs"}), {"Shopping", {"shoes"}}}) {
    ann.groups.say(R"({"groupListStartNew":{"groupUri":"$","name":"$"}})", uriOf(ann, team), name);
    const Json own = ann.groups.seesIn("groupList", R"({"name":"$"})", name);
    lists[name] = bob.groups.seesIn("groupList", R"({"name":"$"})", name)["uri"];
    for (const char* task : tasks) {
      ann.groups.say(R"({"groupListItemCreateNew":
          {"groupListUri":"$","itemName":"$","status":"Pending","priority":"Normal"}})",
                     own["uri"], task);
      // Items are kept by task name alone, so a task may not appear in both lists.
      items[task] = bob.groups.seesIn("groupListItem", R"({"itemName":"$"})", task)["itemId"];
    }
  }
  const auto isUnread = [&](const char* name) {
    return bob.groups.element("groupList", fill(R"({"uri":"$"})", lists[name]),
                              uriOf(bob, team))["isListUpdated"] == "true";
  };

  for (const char* task : {"milk", "eggs"}) {
    EXPECT_TRUE(isUnread("Shop"));
    bob.groups.say(R"({"groupClearSplatListItem":{"listUri":"$","itemId":"$"}})", lists["Shop"],
                   items[task]);
  }
  EXPECT_FALSE(isUnread("Shop"));
  EXPECT_TRUE(isUnread("Shopping"));
  expectMarks(R"("isListsUpdated":true)", R"("lists":true)");
  bob.groups.say(R"({"groupClearSplatList":{"listUri":"$"}})", lists["Shopping"]);
  // Clearing a whole list must clear its items too, without a message for each.
  bob.groups.seesIn("groupListItem", R"({"itemId":"$","isUpdated":false})", items["shoes"]);
  expectMarks(R"("isGroupUpdated":false,"isListsUpdated":false)", R"("lists":false,"updates":0)");
}

TEST_F(Unread, NothingIsOnceTheGroupIsLeft) {
  team = meet({ann, bob});
  ann.groups.say(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"$",
                     "elements":[{"start":4000000000,"end":4000003600,"subject":"x"}]}})",
                 uriOf(ann, team));
  // The mark must have arrived before Bob leaves, or there would be nothing for leaving to take
  // away.
  bob.groups.seesGlobal("unseenUpdates", R"({"events":true,"updates":1})");
  bob.groups.say(R"({"groupLeave":{"groupUri":"$"}})", uriOf(bob, team));
  bob.groups.seesRemoved("group", "{}");
  const Json left = bob.groups.global("unseenUpdates");
  EXPECT_TRUE(left.matches(R"({"groups":false,"events":false,"updates":0})")) << left;
}

TEST_F(Unread, InvitationsAreCountedDown) {
  startAsStrangers({ann, bob});
  std::vector<Json> invitations;
  for (const char* name : {"One", "Two", "Three"})
    invitations.push_back(invite(ann, createGroup(ann, Plain, name), bob));
  bob.groups.seesGlobal("unseenUpdates", R"({"invites":true,"inviteCount":3})");
  bob.groups.forget();
  // Clears the middle one by its id, which takes the count from 3 to 2; the message without an id
  // then clears the two that remain.
  bob.groups.say(R"({"groupClearSplatInvitation":{"invitationId":"$"}})",
                 invitations[1]["invitationId"]);
  bob.groups.seesGlobal("unseenUpdates", R"({"invites":true,"inviteCount":2})");
  bob.groups.say(R"({"groupClearSplatInvitation":{}})");
  bob.groups.seesGlobal("unseenUpdates", R"({"invites":false,"inviteCount":0})");
}

}  // namespace
}  // namespace testing_support
