/*
 * Tests PictureTransfer against a real database that is set up anew for each test. The first test
 * follows the offer of a large picture from request to withdrawal, the second covers groups and
 * the criteria of loadMatching, and the third checks what removeIfCompleted takes and what it
 * leaves. Pictures are made through the fixture's add, which creates the small transfer first. Ids
 * start at 1, and some of the statements and criteria below count on that.
 */
#include "store/messages/transfers/picture_transfer.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "runtime/json/reader.h"
#include "store/query.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using yul::db::db_error;
using State = FileTransfer::State;

// Holds two users, each in a conversation of their own, so that filters by conversation or pin
// have something to leave out.
class Pictures : public testing::Test {
 protected:
  Pictures() {
    db.run(
        "insert into Users (UserId, Pin) values (1, '2a000001'), (2, '2b000002');"
        "insert into Conversations (ConversationId, UriId, ExternalId, Timestamp) values"
        " (1, 'c', 'C', 0), (2, 'd', 'D', 0);"
        "insert into Participants values (1, 1, 1, 0, 0, 0), (2, 2, 2, 0, 0, 0),"
        " (3, 1, 0, 0, 0, 0);");
  }
  PictureTransfer add(bool incoming, State::type state, const PictureTransfer::New& fields,
                      std::int64_t conversation = 1) {
    // The pin has to be that of the user who is in the chosen conversation.
    const Pin pin(conversation == 1 ? "2a000001" : "2b000002");
    const auto small = FileTransfer::create(db, conversation, pin, incoming, "image/png", "",
                                            {.path = "/p", .state = state, .totalSize = 10});
    return PictureTransfer::add(db, small.id, fields);
  }
  // The same naming by transfer id that PictureTransfer uses for its files.
  std::filesystem::path file(std::int64_t id) { return db.folder() / "files" / std::to_string(id); }

  testing_support::TestDb db;
};

TEST_F(Pictures, AreOfferedInFullSize) {
  // The quote in the uri would break a statement that it was pasted into. The size 2147483648 is
  // one more than a signed 32-bit number can hold.
  auto sent = add(false, State::Done, {.largeUri = "u'", .largeAdvertisedSize = 1u << 31});
  EXPECT_EQ(PictureTransfer::loadByLargeUri(db, "u'").id, sent.id);
  EXPECT_TRUE(sent.isHigherQualityAvailable());
  const auto* large = sent.requestHigherQuality(db);
  ASSERT_TRUE(large);
  EXPECT_EQ(large->totalSize, 1u << 31);
  EXPECT_EQ(large->state, State::Offered);
  EXPECT_EQ(PictureTransfer(db, sent.id).large->id, large->id);
  // The large transfer is now Offered, so it can't be asked for a second time.
  EXPECT_FALSE(sent.requestHigherQuality(db));

  auto open = add(false, State::Progressing, {.largeUri = "v", .largeAdvertisedSize = 1});
  // The small picture is still on its way, which rules out the large one even though it is
  // offered.
  EXPECT_FALSE(open.requestHigherQuality(db));
  EXPECT_TRUE(open.withdrawLargeOffer(db));
  EXPECT_FALSE(open.withdrawLargeOffer(db));
  EXPECT_THROW(PictureTransfer::loadByLargeUri(db, "v"), not_found);

  auto received = add(true, State::Done, {.largeUri = "w", .largeAdvertisedSize = 1});
  // Received pictures have a LargeUri but no LargeUriOutKey, and the lookup needs both.
  EXPECT_THROW(PictureTransfer::loadByLargeUri(db, "w"), not_found);
  EXPECT_FALSE(received.withdrawLargeOffer(db));
  EXPECT_TRUE(received.smallPath.empty());
}

TEST_F(Pictures, AGroupSharesTheFileOfItsFirst) {
  const auto first = add(false, State::Done, {.groupId = -1});
  EXPECT_EQ(first.groupId, first.id);
  // In the other conversation, to show that a group may span chats and still share one file.
  const auto second = add(false, State::Done, {.groupId = first.id}, 2);
  EXPECT_EQ(second.smallPath, file(first.small.id));
  EXPECT_EQ(second.smallPath, first.smallPath);
  EXPECT_THROW(add(false, State::Done, {.groupId = 99}), db_error);

  const auto alone = add(true, State::Done, {});
  const auto matching = [&](const char* criteria) {
    const JsonReader json(criteria);
    std::vector<PictureTransfer> pictures;
    EXPECT_TRUE(PictureTransfer::loadMatching({.db = db, .criteria = &json}, pictures));
    std::vector<std::int64_t> ids;
    for (const auto& picture : pictures) ids.push_back(picture.id);
    return ids;
  };
  // Without criteria this goes through loadAll.
  EXPECT_THAT(matching("{}"), ElementsAre(first.id, second.id, alone.id));
  // The number is the id of the first picture in a fresh database.
  EXPECT_THAT(matching(R"({"groupId":"1"})"), ElementsAre(first.id, second.id));
  // The picture without a group counts as a leader, too.
  EXPECT_THAT(matching(R"({"groupLeaderOnly":true})"), ElementsAre(first.id, alone.id));
  EXPECT_THAT(matching(R"({"conversationUri":"kmxpim://conversation/d"})"), ElementsAre(second.id));
}

TEST_F(Pictures, GoWhenNothingShowsThemAnyMore) {
  const auto shown = add(true, State::Done, {.groupId = -1});
  // No message shows this one itself. It is kept by the message that shows the first of its group.
  const auto ofGroup = add(true, State::Done, {.groupId = shown.id});
  const auto running = add(true, State::Progressing, {});
  const auto done = add(true, State::Done, {}), aborted = add(true, State::Aborted, {}, 2);
  // The message refers to picture 1, which is shown. User 2 loses the place in the chat, so only
  // the aborted transfer still refers to that user.
  db.run(
      "insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State, Timestamp,"
      " Content, PictureTransferId, Flags) values (1, 1, 1, 4, 4, 0, '', 1, 1);"
      "delete from Participants where UserId = 2");
  std::filesystem::create_directories(db.folder() / "files");
  std::ofstream(file(done.small.id)) << "bytes";

  std::vector<std::int64_t> removed;
  std::vector<RemovedUser> users;
  // Clears removed before each call but lets users add up over all of them.
  const auto remove = [&](auto... filters) {
    removed.clear();
    PictureTransfer::removeIfCompleted(db, removed, users, (db.folder() / "files").string(),
                                       filters...);
    return removed;
  };
  EXPECT_THAT(remove(std::nullopt, std::nullopt, 2), ElementsAre(aborted.id));
  EXPECT_THAT(db.scans(), IsEmpty());
  EXPECT_THAT(remove(std::nullopt, Pin("2c")), IsEmpty());
  // User 2 comes from the first call. The second found nothing and added nobody.
  EXPECT_THAT(users, ElementsAre(UserUri(2)));
  EXPECT_THAT(remove(), ElementsAre(done.id));
  EXPECT_FALSE(std::filesystem::exists(file(done.small.id)));
  EXPECT_THROW(FileTransfer(db, done.small.id), not_found);
  // Left are shown, ofGroup and running.
  EXPECT_EQ(db.column("select PictureTransferId from PictureTransfers").size(), 3u);

  db.run("delete from TextMessages");
  // The id of the first picture also selects the others of its group, now that no message holds
  // them.
  EXPECT_THAT(remove(shown.id), ElementsAre(shown.id, ofGroup.id));
  EXPECT_NO_THROW(PictureTransfer(db, running.id));
}

}  // namespace
}  // namespace kmx::data
