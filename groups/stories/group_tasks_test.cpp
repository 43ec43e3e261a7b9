/*
 * Checks the shared task lists of a group: tasks that are created, edited, deleted, restored,
 * copied and moved, and the remarks made about a list. One phone makes a request, and the stories
 * wait until another phone shows its effect. List and contact URIs belong to one phone, so each
 * phone is asked with its own, while a task's id is the same on all of them. Some stories hold
 * packets on the server to make changes arrive in an awkward order.
 */
#include <utility>

#include "testing/group_chat_story.h"

namespace testing_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct GroupTasks : GroupChatStory {
  // The members are a piece of JSON without its braces. Raw marks them to go in as they stand, so
  // that callers can ask for several fields at once.
  static Json seesTask(Phone& phone, const std::string& members) {
    return phone.groups.seesIn("groupListItem", "{$}", Raw{members});
  }
  static Texts tasksOn(Phone& phone, const std::string& list) {
    return each("itemName", phone.groups.list("groupListItem", list));
  }
  static void discuss(Phone& phone, const std::string& list, const std::string& text) {
    phone.groups.say(R"({"groupListDiscuss":{"groupListUri":"$","message":"$"}})", list, text);
  }
};
INSTANTIATE_TEST_SUITE_P(, GroupTasks, GroupChatStory::kinds(), GroupChatStory::nameOf);

TEST_P(GroupTasks, ATaskIsCreatedCompletedDeletedAndRestored) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string ours = startList(ann, team, "Shop - 1/2"), theirs = seesList(bob, "Shop - 1/2");
  const std::string details = R"("status":"Deferred","priority":"High","category":"food",
      "assignedToString":"B","makeHighPriority":"1 week before","dueDate":"2000000000")";
  const std::string id =
      addTask(ann, ours, "secret milk",
              details + fill(R"(,"assignedToContactUri":"$")", memberOf(ann, team, bob)));
  const Json task = seesTask(bob, details + R"(,"itemName":"secret milk","isUpdated":true)");
  // Ann's phone and Bob's each name a contact by their own URI, so the creator must appear here as
  // Bob's contact for Ann.
  EXPECT_EQ(task["creatorUri"], memberOf(bob, team, ann));
  EXPECT_EQ(bob.groups.element("groupListItem", fill(R"({"itemId":"$"})", id), theirs)["category"],
            "food");
  // The assignee was given as Ann's URI for Bob. Looking up the one Bob received must lead to his
  // own PIN.
  const auto assignee = fill(R"({"uri":"$"})", task["assignedToContactUri"]);
  EXPECT_EQ(bob.groups.element("groupContact", assignee)["pin"], bob.pin);
  bob.groups.seesIn("groupList", R"({"latestItemId":"$","isListUpdated":true})", id);
  bob.groups.seesIn("groupUpdates", R"({"updateType":"ListItemNew","itemId":"$"})", id);

  // The status is spelt with a small letter, so the whole edit is refused: Ann still sees the
  // category "food" below, not "drink".
  onTask(bob, "Edit", theirs, id, R"(,"status":"completed","category":"drink")");  // no status
  onTask(bob, "Edit", theirs, id, R"(,"status":"Completed")");
  // isUpdated marks what others have changed, so it is false on the phone that made the edit.
  seesTask(bob, R"("status":"Completed","isUpdated":false)");
  EXPECT_EQ(seesTask(ann, R"("status":"Completed","category":"food")")["completedByUri"],
            memberOf(ann, team, bob));
  // Going back to Pending also clears who completed the task, and the empty strings clear the due
  // date and the assignee.
  onTask(ann, "Edit", ours, id, R"(,"status":"Pending","dueDate":"","assignedToContactUri":"")");
  seesTask(bob, R"("status":"Pending","completedByUri":"","dueDate":"","assignedToContactUri":"")");

  // With removeDeletedItem false the task stays, marked as deleted, and can be restored; with
  // true, further down, it is gone from the list.
  onTask(ann, "Delete", ours, id, R"(,"removeDeletedItem":false)");
  seesTask(bob, R"("isDeleted":true,"isUpdated":false)");
  // Ann was shown the task undeleted and updated before, so without this the next wait could be
  // met by the past.
  ann.groups.forget();
  onTask(bob, "Restore", theirs, id);
  seesTask(ann, R"("isDeleted":false,"isUpdated":true)");
  onTask(ann, "Delete", ours, id, R"(,"removeDeletedItem":true)");
  bob.groups.seesRemoved("groupListItem", R"({"itemId":"$"})", id);
  EXPECT_THAT(tasksOn(bob, theirs), IsEmpty());

  const auto done = fill(R"({"itemId":"$"})",
                         addTask(ann, ours, "done", R"("status":"Completed","priority":"Low")"));
  seesTask(bob, R"("itemName":"done")");
  EXPECT_EQ(bob.groups.element("groupListItem", done, theirs)["lastEditorUri"],
            memberOf(bob, team, ann));
  expectKeptSecret("secret milk", {ann, bob});
}

TEST_F(GroupTasks, TasksAreCopiedAndMoved) {
  const Group team = meet({ann, bob});
  const std::string shop = startList(ann, team, "Shop"), later = startList(ann, team, "Later");
  const std::string id = addTask(ann, shop, "milk");
  // Two copies and a move put three tasks into "Later" and leave "Shop" empty. The move comes last
  // because it takes away the task the copies are made from.
  for (const char* action : {"Copy", "Copy", "Move"}) {
    ann.groups.say(R"({"groupListItem$":
                       {"itemId":"$","groupListUriSource":"$","groupListUriDestination":"$"}})",
                   action, id, shop, later);
  }
  bob.groups.seesRemoved("groupListItem", R"({"itemId":"$"})", id);
  EXPECT_THAT(tasksOn(bob, seesList(bob, "Later")), ElementsAre("milk", "milk", "milk"));
  EXPECT_THAT(tasksOn(ann, shop), IsEmpty());
  EXPECT_EQ(ann.groups.element("groupList", fill(R"({"uri":"$"})", shop),
                               uriOf(ann, team))["latestItemId"],
            "");
}

TEST_P(GroupTasks, AListIsDiscussedPassedOnAndDeleted) {
  startAsStrangers({ann, bob, cat});
  const Group team = gather({ann, bob}, GetParam());
  bool isFirst = true;
  server.intercept({server::Fate::Hold}, [&](const server::Packet& packet) {
    // The exchange is reached only by Ann's packets of this type, so just the first of them is
    // held: the one with the list. Her remarks pass it.
    return packet.from == ann.pin && packet.contentType == "KGXD" && std::exchange(isFirst, false);
  });
  const std::string ours = startList(ann, team, "Shop");
  // The blank remark is not sent, which is why Bob logs two unknown lists and not three. The
  // spaces around the second are cut off, as the comparison on Cat's phone shows.
  for (const char* text : {" \t", " a secret remark ", "another"}) discuss(ann, ours, text);
  bob.awaitLog("Unable to find group task list", 2);
  server.behave();  // the list comes after what is said of it
  const std::string theirs = seesList(bob, "Shop"), milk = addTask(bob, theirs, "milk");
  const Json comment = bob.groups.seesIn(
      "groupListComment", R"({"message":"another","senderUri":"$"})", memberOf(bob, team, ann));
  const auto byKey = fill(R"({"messageId":"$"})", comment["messageId"]);
  EXPECT_EQ(bob.groups.element("groupListComment", byKey, theirs)["message"], "another");
  bob.groups.seesIn("groupList", R"({"isListCommentsUpdated":true})");

  join(ann, team, cat);
  seesTask(cat, R"("itemName":"milk")");
  const std::string list = seesList(cat, "Shop");
  eventually("the comments", [&] {
    return each("message", cat.groups.list("groupListComment", list)) ==
           Texts{"a secret remark", "another"};
  });
  awaitAcquainted(team, {ann, bob, cat});
  // Bob's deletion of the task is held back, so the deletion of the whole list by Cat overtakes
  // it.
  server.intercept({server::Fate::Hold},
                   [&](const server::Packet& packet) { return packet.from == bob.pin; });
  onTask(bob, "Delete", theirs, milk, R"(,"removeDeletedItem":true)");
  cat.groups.say(R"({"groupListDelete":{"groupListUri":"$"}})", list);
  for (Phone* phone : {&ann, &bob, &cat}) {
    phone->groups.seesRemoved("groupList", R"({"name":"Shop"})");
    EXPECT_THAT(phone->groups.list("groupList", uriOf(*phone, team)), IsEmpty());
  }
  server.behave();  // the end of a task doesn't bring back its list
  // Sent behind the held packets: once Ann has this list, she has been sent the late deletion too,
  // and the one list she has must be "Later".
  startList(bob, team, "Later");
  seesList(ann, "Later");
  EXPECT_EQ(ann.groups.list("groupList", uriOf(ann, team)).size(), 1u);
  // A new list under the old name must not inherit the remarks of the deleted one.
  EXPECT_THAT(bob.groups.list("groupListComment", startList(bob, team, "Shop")), IsEmpty());
  expectKeptSecret("a secret remark", {ann, bob, cat});
}

}  // namespace
}  // namespace testing_support
