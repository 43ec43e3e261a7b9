/*
 * Drives a whole engine by the JSON requests of a user interface, and checks what it shows, what
 * it stores and what it sends to the server. Tests ask, or call the engine's parts directly, then
 * compare engine.shown or read the database with SQL. The backup tests also take frames out of
 * engine.toServer, and restart the engine to see which requests outlive it. Steps within a test
 * build on the state left by those before.
 */
#include "testing/groups_engine.h"

#include <gmock/gmock.h>

#include "groups/core/ui/removed_element.h"
#include "groups/media/appointments/upcoming_events.h"
#include "groups/storage/records/group.h"
#include "runtime/io/async_loop.h"
#include "testing/sqlite.h"
#include "testing/story.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::Story;

// What all parts of the engine stand on.
namespace kgx {
namespace {

// The loop is declared before the engine, which is built on it and must be destroyed first.
// Clearing engine.shown drops what starting up has shown, so that a test can compare the whole
// list.
struct GroupsEngineTest : testing::Test {
  GroupsEngineTest() { engine.shown.clear(); }
  std::vector<std::string> rows(const char* statement) {
    return testing_support::column(engine->db.database(), statement);
  }

  yul::io::AsyncLoop loop;
  testing_support::TestEngine engine{loop, "2a000001", 1001, "core.maxGroups=3\n"};
};

TEST_F(GroupsEngineTest, AnswersWhatItUnderstandsOnly) {
  // None of these may be answered; the two messages expected below both belong to the last
  // request.
  for (const char* request : {"", "{}", R"({"groupFly":{}})", R"({"requestListAll":{}})",
                              R"({"requestListAll":{"type":"groupChat"}})",
                              R"({"requestListAdd":{"type":"global","elements":[]}})"}) {
    engine.ask(request);
  }
  // The 1 is no object and is passed over, while the element after it is still answered:
  // core.maxGroups=3 comes back as groupCount 3.
  engine.ask(
      R"({"requestListElements":{"type":"global","cookie":"c","elements":[1,{"name":"maxGroupsAllowed"}]}})");
  EXPECT_THAT(engine.shown,
              ElementsAre(R"({"listElements":{"type":"global","cookie":"c"}})",
                          R"({"listChunk":{"type":"global","elements":[{"name":"maxGroupsAllowed",)"
                          R"("value":{"groupCount":3}}],"last":true}})"));
}

TEST_F(GroupsEngineTest, CutsLongListsButNoElement) {
  std::vector<data::RemovedElement<data::Group>> elements;
  // 20000 and 40000 do not share a message, nor do 40000 and 20000, but the last 20000 and 10 do.
  // The element of 40000 still goes out whole.
  for (const std::size_t size : {20000, 40000, 20000, 10})
    elements.push_back({"uri", std::string(size, 'x')});
  engine->ui.sendList(core::ListKind::listRemove, elements, "7", {.cookie = "unwanted"});
  const std::string head =
      R"({"listRemove":{"type":"group","id":"7","elements":[{"uri":")" + std::string(20000, 'x');
  EXPECT_THAT(engine.shown,
              ElementsAre(head + R"("}]}})", head + std::string(20000, 'x') + R"("}]}})",
                          head + R"("},{"uri":"xxxxxxxxxx"}]}})"));
}

TEST_F(GroupsEngineTest, AChangeIsNewerThanTheStoredRecordWhateverTheClockSays) {
  const auto group = engine->db.createGroupAndGenerateUniqueName("Team", "").value();
  database::Record theirs(keys::passphrase, "old");
  // Far ahead of the clock: a change stamped with the present would look older than the record it
  // replaces. The queue has to go one past the stored time instead.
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
  // One message in all: neither storing the records nor processing the queue has shown anything by
  // itself.
  engine->ui.sendList(core::ListKind::listChange, group);
  EXPECT_THAT(engine.shown, ElementsAre(HasSubstr(R"("isProtected":true,"passphrase":"new")")));

  // A key queued without a record empties the passphrase, and the group object made at the start
  // answers the new state.
  queue.addKey(tables::admin, keys::passphrase);
  queue.process();
  EXPECT_EQ(group.getPassphrase(), "");
}

TEST_F(GroupsEngineTest, MapsUrisWhileItIsAskedTo) {
  // Mapping is still off, so this one must not turn up in the list below.
  engine->uris.add({1, "pictureUri", "unmapped"});
  engine.ask(R"({"groupUriMapping":{"enable":true}})");
  for (const char* uri : {"first", "second"}) engine->uris.add({7, "pictureUri", uri});
  engine.ask(R"({"requestListAll":{"type":"groupUri"}})");
  ASSERT_EQ(engine.shown.size(), 4u);
  // The brackets are part of the match: the list has this one entry, the second URI having
  // replaced the first for id 7.
  EXPECT_THAT(engine.shown.back(), HasSubstr(R"([{"id":"7","pictureUri":"second"}])"));
  engine.ask(R"({"groupUriMapping":{"enable":false}})");
  EXPECT_THAT(engine.shown.back(), HasSubstr(R"("groupUri","elements":[],)"));
}

TEST_F(GroupsEngineTest, ForgetsEverythingWithTheRegistration) {
  engine.ask(R"({"groupCreateNew":{"name":"Team"}})");
  engine.ask(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"kgxpim://group/1",
                 "elements":[{"start":4000000000,"end":4000003600,"subject":"x"}]}})");
  const auto folder = engine->groups.options.photosDirectory / "1";
  ASSERT_TRUE(exists(folder));
  // Same order as in ProfileSubscriber: first the profile is changed, then the core is told by the
  // bit.
  engine->profile.resetKmxProfileAttributes();
  engine->core.processProfileUpdates(core::ProfileChange::RegistrationId);
  EXPECT_THAT(engine.shown, testing::Contains(HasSubstr(R"({"listRemove":{"type":"group",)")));
  EXPECT_FALSE(exists(folder));
  // False: nothing was left to forget, so the appointment went with its group.
  EXPECT_FALSE(engine->calendar.upcoming->forgetGroup(1));
  // The union is empty only if all three tables are.
  EXPECT_THAT(rows("select 1 from Groups union select 1 from KGXContacts union "
                   "select 1 from UnsentMessages"),
              IsEmpty());

  engine->profile.registrationId = 1004;
  engine->core.processProfileUpdates(core::ProfileChange::RegistrationId);
  engine.ask(R"({"groupCreateNew":{"name":"Anew"}})");
  EXPECT_THAT(rows("select DisplayName from Groups"), ElementsAre("Anew"));
}

// Looks at the group backup from the server's side: sent() picks the requests out of the frames,
// and answer() replies to the last of them.
struct GroupBackupRequests : GroupsEngineTest {
  using Request = yul::yul_im::SharedGroupUpdateRequest;
  using Action = Request::Action;

  // The actions that went out since the last time.
  std::vector<Action::type> sent() {
    std::vector<Action::type> actions;
    for (const auto& frame : std::exchange(engine.toServer, {})) {
      // The first byte tells the kind of message; frames of other kinds are dropped and so stay
      // out of the expected lists.
      const auto* pos = reinterpret_cast<const std::uint8_t*>(frame.data());
      if (*pos != yul::yul_im::Message::SharedGroupUpdateRequest) continue;
      const Request request(pos, pos + frame.size());
      actions.push_back(request.action);
      lastId = request.requestId;
    }
    return actions;
  }
  std::vector<Action::type> sentMuchLater() {
    // Moves the next sending of every stored message into the past, so that the restart finds them
    // due without waiting.
    rows("update UnsentMessages set NextSendTime = 1");
    engine.restart();
    return sent();
  }
  // Matches the request by the id that sent() kept, so sent() must have seen one before.
  void answer() {
    std::string frame;
    yul::yul_im::SharedGroupUpdateResponse(0, engine->backup.makeEntry("g", "Team"), Action::Create,
                                           lastId)
        .write(frame);
    engine->proxy.handleInboundMessage(unsent::yulIm, {}, frame);
  }

  std::optional<std::int32_t> lastId;
};

TEST_F(GroupBackupRequests, GoInTheirOrderUntilAnsweredOrGivenUp) {
  // sent() still sees the attempt, but the engine is told that it failed.
  engine.resultToServer = "QueueFull";
  engine.ask(R"({"groupCreateNew":{"name":"Team"}})");
  EXPECT_THAT(sent(), ElementsAre(Action::Create));
  engine.resultToServer = "Sent";
  engine.restart();
  // The RemoveMember that follows from leaving has to wait behind the Create until that is
  // answered.
  engine.ask(R"({"groupLeave":{"groupUri":"kgxpim://group/1"}})");
  EXPECT_THAT(sent(), ElementsAre(Action::Create));  // which never got away
  EXPECT_THAT(sentMuchLater(), ElementsAre(Action::Create));
  answer();
  // Five sendings without an answer, then the request is given up and the sixth call finds
  // nothing.
  for (int tries = 0; tries < 5; ++tries)
    EXPECT_THAT(sentMuchLater(), ElementsAre(Action::RemoveMember));
  EXPECT_THAT(sentMuchLater(), IsEmpty());

  engine.ask(R"({"groupCreateNew":{"name":"Late"}})");
  sent();
  // An expiry in the past ends a request that has hardly been tried, and its row goes too.
  rows("update UnsentMessages set MessageExpiry = 1");
  EXPECT_THAT(sentMuchLater(), IsEmpty());
  EXPECT_THAT(rows("select 1 from UnsentMessages where MessageSubtype = 'BACKUP'"), IsEmpty());
}

TEST_F(Story, GroupsAreReadyWhenTheAccountIsSetUp) {
  startAsStrangers({ann});
  testing_support::eventually("groups are ready", [&] {
    return ann.groups.global("serviceReady").matches(R"({"uri":true})");
  });
}

}  // namespace
}  // namespace kgx
