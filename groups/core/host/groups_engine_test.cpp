#include "testing/groups_engine.h"

#include <gmock/gmock.h>

#include "groups/core/group/group.h"
#include "groups/core/ui/removed_element.h"
#include "runtime/io/async_loop.h"
#include "testing/story.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::Story;

// What all parts of the engine stand on.
namespace kgx {
namespace {

struct GroupsEngineTest : testing::Test {
  GroupsEngineTest() { engine.shown.clear(); }

  yul::io::AsyncLoop loop;
  testing_support::TestEngine engine{loop, "2a000001", 1001, "core.maxGroups=3\n"};
};

TEST_F(GroupsEngineTest, AnswersWhatItUnderstandsOnly) {
  for (const char* request : {"", "{}", R"({"groupFly":{}})", R"({"requestListAll":{}})",
                              R"({"requestListAll":{"type":"groupChat"}})",
                              R"({"requestListAdd":{"type":"global","elements":[]}})"}) {
    engine.ask(request);
  }
  engine.ask(
      R"({"requestListElements":{"type":"global","cookie":"c","elements":[1,{"name":"maxGroupsAllowed"}]}})");
  EXPECT_THAT(engine.shown,
              ElementsAre(R"({"listElements":{"type":"global","cookie":"c"}})",
                          R"({"listChunk":{"type":"global","elements":[{"name":"maxGroupsAllowed",)"
                          R"("value":{"groupCount":3}}],"last":true}})"));
}

TEST_F(GroupsEngineTest, CutsLongListsAndLeavesOutWhatNeverFits) {
  std::vector<data::RemovedElement<data::Group>> elements;
  for (const std::size_t size : {20000, 40000, 20000, 10})
    elements.push_back({"uri", std::string(size, 'x')});
  engine->ui.sendList(core::ListKind::listRemove, elements, "7", {.cookie = "unwanted"});
  const std::string head =
      R"({"listRemove":{"type":"group","id":"7","elements":[{"uri":")" + std::string(20000, 'x');
  EXPECT_THAT(engine.shown, ElementsAre(head + R"("}]}})", head + R"("},{"uri":"xxxxxxxxxx"}]}})"));
}

TEST_F(GroupsEngineTest, AChangeIsNewerThanTheStoredRecordWhateverTheClockSays) {
  const auto group = engine->db.createGroupAndGenerateUniqueName("Team", "").value();
  database::Record theirs(keys::passphrase, "old");
  theirs.time = forever / 2;
  theirs.setAuthor(Pin("b"), 1002);
  ASSERT_TRUE(engine->db.createRecord(group.id(), tables::admin, theirs));

  auto queue = engine->syncSender.createSyncQueue(group);
  queue.add(tables::admin, {keys::passphrase, "new"});
  queue.add(tables::settings, {keys::isProtected, ""});
  queue.process();
  const auto stored = engine->db.getRecord(group.id(), tables::admin, keys::passphrase).value();
  EXPECT_EQ(stored.time, theirs.time + 1);
  EXPECT_EQ(stored.pinAuthor, "2a000001");
  EXPECT_EQ(stored.pinCreator, Pin("b"));
  engine->ui.sendList(core::ListKind::listChange, group);
  EXPECT_THAT(engine.shown, ElementsAre(HasSubstr(R"("isProtected":true,"passphrase":"new")")));

  queue.addKey(tables::admin, keys::passphrase);
  queue.process();
  EXPECT_EQ(group.getPassphrase(), "");
}

TEST_F(Story, GroupsAreReadyWhenTheAccountIsSetUp) {
  startAsStrangers({ann});
  testing_support::eventually("groups are ready", [&] {
    return ann.groups.global("serviceReady").matches(R"({"uri":true})");
  });
}

}  // namespace
}  // namespace kgx
