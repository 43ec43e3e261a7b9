/*
 * Takes a group through its life on several phones: creation, changes to its properties, icon and
 * profiles, the list of what happened, and deletion. A request goes in as JSON on one phone, and
 * the test then waits for the effect on that phone and on the others, because changes take time to
 * travel. Once the awaited state is there, the database, the picture files or the log are checked
 * for what must have been kept or must be gone. Uris are looked up for each phone separately.
 */
#include <fstream>

#include "testing/group_story.h"
#include "testing/pictures.h"

namespace testing_support {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

// Tests of GroupLife run once for each kind. OneGroup is the same class under another name, so its
// tests form a suite of their own, run once and must not call GetParam().
struct GroupLife : EitherGroupStory {
  // members is a piece of JSON without braces, inserted raw after the uri. It must not be empty,
  // because a comma precedes it.
  static void change(Phone& phone, const Group& group, const std::string& members) {
    phone.groups.say(R"({"requestListChange":{"type":"group","elements":[{"uri":"$",$}]}})",
                     uriOf(phone, group), Raw{members});
  }
  static void changeIcon(Phone& phone, const Group& group, const fs::path& picture) {
    phone.groups.say(R"({"groupCustomIconChange":{"groupUri":"$","customIcon":"$"}})",
                     uriOf(phone, group), picture);
  }
  static void awaitGroup(Phone& phone, const Group& group, const std::string& pattern) {
    eventually(phone.displayName + "'s group to be " + pattern,
               [&] { return groupOn(phone, group).matches(pattern); });
  }
  static fs::path pictureOn(Phone& phone, std::uint32_t width = 64) {
    const fs::path file = phone.home() / "picture.jpg";
    // The unnamed stream closes at the end of the statement, so the JPEG is complete on disk
    // before its path is returned. A second call on the same phone overwrites the file.
    std::ofstream(file, std::ios::binary) << makeJpeg(samplePixels(width, 48));
    return file;
  }
  static fs::path awaitIcon(Phone& phone, const Group& group) {
    std::string icon;
    eventually("an icon", [&] { return !(icon = groupOn(phone, group)["customIcon"]).empty(); });
    return icon;
  }
  static std::string bytesOf(const fs::path& file) {
    // A file that can't be opened gives an empty string, not an error.
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
};
using OneGroup = GroupLife;
INSTANTIATE_TEST_SUITE_P(, GroupLife, GroupLife::kinds(), GroupLife::nameOf);

TEST_F(OneGroup, IsCreatedAsAskedAndOutlivesARestart) {
  startAsStrangers({ann});
  const fs::path picture = pictureOn(ann);
  const Group team = createGroup(
      ann, Protected, "Team",
      fill(R"("description":"Us","icon":"15","allowNonAdminToInvite":false,"customIcon":"$",
              "deleteCustomIcon":true,"showThisGroupsPicturesInTheMessageApp":false,
              "localizedGeneralDiscussionConversationName":"Alle")",
           picture));
  ann.groups.seesIn("groupMember", R"({"uri":"kgxpim://groupContact/+1","isAdmin":true})");
  ann.groups.seesIn("groupConversation", R"({"generalDiscussion":true})");
  ann.restart();
  // Read after the restart, so this is what was stored. The icon number 15 is kept as 0 beside a
  // custom icon, and the group has its own copy of the picture: deleteCustomIcon had the original
  // removed.
  const Json group = groupOn(ann, team);
  EXPECT_TRUE(group.matches(R"({"description":"Us","icon":"0","isAdmin":true,"isProtected":true,
      "passphrase":"APPLE GRAPE","allowNonAdminToInvite":false,
      "showThisGroupsChatMessagesInTheMessageApp":true,
      "showThisGroupsPicturesInTheMessageApp":false})"))
      << group;
  EXPECT_TRUE(fs::exists(group["customIcon"].str()));
  EXPECT_FALSE(fs::exists(picture));
  EXPECT_THAT(rows(ann, "select Name from Conversations"), ElementsAre("\u200BAlle"));
  EXPECT_THAT(ann.log(), Not(testing::HasSubstr(passphrase)));
}

TEST_F(OneGroup, ThatIsRefusedLeavesNothing) {
  ann.options.settings.groups["core.maxGroups"] = "1";
  startAsStrangers({ann});
  ann.groups.seesGlobal("serviceReady", R"({"uri":true})");
  // The wrong passphrases differ from the good APPLE GRAPE only by case, one added letter or a
  // final newline. The \n stands in a raw string, so it is the JSON parser that turns it into one.
  for (const char* body : {R"("name":"")", R"("name":"T","isProtected":true)",
                           R"("name":"T","isProtected":true,"passphrase":"apple grape")",
                           R"("name":"T","isProtected":true,"passphrase":"APPLE GRAPES")",
                           R"("name":"T","isProtected":true,"passphrase":"APPLE GRAPE\n")"}) {
    ann.groups.say(R"({"groupCreateNew":{$}})", Raw{body});
    EXPECT_THAT(rows(ann, "select Id from Groups"), IsEmpty()) << body;
  }
  createGroup(ann);
  ann.groups.say(R"({"groupCreateNew":{"name":"Second"}})");
  EXPECT_THAT(rows(ann, "select DisplayName from Groups"), ElementsAre("Team"));
}

TEST_P(GroupLife, AnAdminsChangesReachAllAndAMembersStayWithHim) {
  const Group team = meet({ann, bob, cat}, GetParam());
  // Bob is no admin: his new name is dropped, but the icon and the ignore setting hold on his own
  // phone.
  change(bob, team, R"("name":"Mine","icon":"3","ignoreUpdatesForThisGroup":true)");
  awaitGroup(bob, team, R"({"name":"Team","icon":"3","ignoreUpdatesForThisGroup":true})");

  change(ann, team, R"("name":"Crew","description":"Us","icon":"14","allowNonAdminToInvite":false,
                       "showThisGroupsChatMessagesInTheMessageApp":false)");
  const std::string changed =
      R"({"name":"Crew","description":"Us","icon":"14","allowNonAdminToInvite":false})";
  for (Phone* phone : {&ann, &bob, &cat}) awaitGroup(*phone, team, changed);
  cat.groups.seesIn("group", changed);
  // Ann's icon 14 replaces even Bob's own 3, but the settings for showing and ignoring are
  // personal: neither Bob's nor Ann's reach Cat.
  EXPECT_TRUE(groupOn(cat, team).matches(
      R"({"ignoreUpdatesForThisGroup":false,"showThisGroupsChatMessagesInTheMessageApp":true})"));
}

TEST_P(GroupLife, ACustomIconTravelsAndGoesAgain) {
  const Group team = meet({ann, bob}, GetParam());
  changeIcon(ann, team, pictureOn(ann));
  const fs::path anns = awaitIcon(ann, team), bobs = awaitIcon(bob, team);
  EXPECT_EQ(bytesOf(bobs), bytesOf(anns));
  // Two missing files would also compare as equal, both empty, so the icon must decode to a real
  // width as well.
  EXPECT_GT(referencePixels(bytesOf(bobs)).width, 0u);

  changeIcon(ann, team, ann.home() / "no such picture");
  // A path that leads nowhere changes nothing, whereas the empty path below removes the icon and
  // its files on both phones.
  EXPECT_EQ(groupOn(ann, team)["customIcon"], anns.native());

  changeIcon(ann, team, "");
  for (Phone* phone : {&ann, &bob}) awaitGroup(*phone, team, R"({"customIcon":""})");
  EXPECT_FALSE(fs::exists(anns) || fs::exists(bobs));
}

TEST_P(GroupLife, MembersSeeEachOthersProfiles) {
  const Group team = meet({ann, bob, cat}, GetParam());
  bob.say(R"({"profileChange":{"displayName":"Robert"}})");
  bob.say(R"({"requestChangeAvatar":{"file":"$","type":"image/jpeg"}})", pictureOn(bob));
  for (Phone* phone : {&ann, &bob, &cat}) {
    const Json contact = phone->groups.seesIn(
        "groupContact", R"({"pin":"$","displayName":"Robert","avatar":"*","regId":"1002"})",
        bob.pin);
    EXPECT_GT(referencePixels(bytesOf(contact["avatar"].str())).width, 0u);
  }

  const auto key = fill(R"({"uri":"$"})", memberOf(ann, team, bob));
  bob.say(R"({"requestChangeAvatar":{"file":"","type":"image/jpeg"}})");
  bob.groups.seesIn("groupContact", R"({"pin":"$","avatar":""})", bob.pin);
  eventually("Bob's avatar to go", [&] {
    const Json contact = ann.groups.element("groupContact", key);
    return !contact.has("avatar") || contact["avatar"] == "";
  });
}

TEST_F(OneGroup, KeepsAListOfWhatHappened) {
  const Group team = meet({ann, bob});
  const std::string uri = uriOf(ann, team);
  ASSERT_EQ(ann.groups.list("groupUpdates", uri).size(), 1u);
  EXPECT_TRUE(ann.groups.list("groupUpdates", "0")
                  .at(0)
                  .matches(R"({"updateType":"SomebodyNewJoinsTheGroup","contactName":"Bob"})"));

  bob.groups.say(R"({"groupListStartNew":{"groupUri":"$","name":"Shop"}})", uriOf(bob, team));
  const std::string list = bob.groups.seesIn("groupList", R"({"name":"Shop"})")["uri"];
  // Waits for each update to reach Ann before the next item is made, so their order is certain.
  const auto add = [&](int item) {
    bob.groups.say(R"({"groupListItemCreateNew":
        {"groupListUri":"$","itemName":"item $","status":"Pending","priority":"Normal"}})",
                   list, item);
    return ann.groups.seesIn("groupUpdates", R"({"updateType":"ListItemNew","name":"Shop",
        "itemName":"item $","contactName":"Bob","isUnread":true})",
                             item);
  };
  const auto key = fill(R"({"updateId":"$"})", add(1)["updateId"]);
  ann.groups.say(R"({"groupClearSplatUpdate":$})", Raw{key});
  EXPECT_EQ(ann.groups.element("groupUpdates", key, uri)["isUnread"], "false");

  for (int item = 2; item < 70; ++item) add(item);
  ann.groups.seesRemoved("groupUpdates", key);
  const auto kept = ann.groups.list("groupUpdates", uri);
  // After 69 items the oldest updates, item 1's among them, have been dropped: between 45 and 49
  // remain, newest first.
  EXPECT_THAT(kept.size(), testing::AllOf(testing::Ge(45u), testing::Le(49u)));
  EXPECT_EQ(kept.at(0)["itemName"], "item 69");
}

TEST_P(GroupLife, DeletingEndsItForAllAndSparesOthers) {
  const Group team = meet({ann, bob, cat}, GetParam());
  const Group other = gather({ann, bob}, GetParam(), "Other");
  changeIcon(ann, team, pictureOn(ann));
  bob.groups.say(R"({"groupDelete":{"groupUri":"$"}})", uriOf(bob, team));  // no admin
  bob.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"hi"}})",
                 chatOf(bob, team));
  // The message was sent after Bob's attempt to delete, so its arrival shows that the group is
  // still alive.
  for (Phone* phone : {&ann, &cat}) phone->groups.seesIn("groupMessage", R"({"message":"hi"})");
  std::map<Phone*, fs::path> icons;
  // Noted before the deletion, since the group can't be asked for its icon afterwards.
  for (Phone* phone : {&ann, &bob, &cat}) icons[phone] = awaitIcon(*phone, team);

  ann.groups.say(R"({"groupDelete":{"groupUri":"$"}})", uriOf(ann, team));
  for (const auto& [phone, icon] : icons) {
    phone->groups.seesRemoved("groupConversation", "{}");
    phone->groups.seesRemoved("group", R"({"groupUniqueName":"$"})", team.uniqueName);
    for (const std::string table :
         {"KGXRecords", "KGXTableIndex", "Conversations", "QuestionableGroupMembers"}) {
      // Finds rows whose group is gone. Ann and Bob still have Other, so their tables need not be
      // empty; Cat has no group left, and for her any row at all would count.
      EXPECT_THAT(
          rows(*phone, "select 1 from " + table + " where GroupId not in (select Id from Groups)"),
          IsEmpty())
          << table;
    }
    EXPECT_THAT(rows(*phone, "select 1 from Chats union select 1 from ChatData"), IsEmpty());
    EXPECT_FALSE(fs::exists(icon.parent_path()));
    EXPECT_EQ(phone->groups.list("groupContact").size(), 3u);
  }
  bob.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"still"}})",
                 chatOf(bob, other));
  ann.groups.seesIn("groupMessage", R"({"message":"still"})");
}

}  // namespace
}  // namespace testing_support
