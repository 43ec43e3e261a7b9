/*
 * These tests drive sticker pack storage against a test database and check what is left in rows,
 * in folders on disk and in return values. Tests build JSON definitions of a chosen size, store
 * them through the fixture and then change, download, order or remove what was stored. The order
 * of steps inside a test matters, since later expectations build on rows, attempt counts and
 * display orders left by earlier ones. The last test turns to the sticker state, which is computed
 * from a counter and from the requests for packs that are still waiting.
 */
#include "store/messages/stickers/sticker_pack.h"

#include <gmock/gmock.h>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/stickers/sticker_download.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/query.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using yul::db::db_error;
using Type = StickerDownload::Type;

// googletest makes a new fixture object for each test, so the database member is new as well and
// no rows pass from one test to the next.
class Stickers : public testing::Test {
 protected:
  // A definition with as many stickers and images in each.
  static JsonReader definition(int stickers, int images, const std::string& url = "url",
                               const std::string& id = "pack'") {
    // The inner block ends the life of the writers before the text is parsed. No call closes the
    // arrays and objects by hand, so the text must not be read earlier.
    std::string json;
    {
      yul::json::Object pack(json);
      // The default id "pack'" holds a single quote, so a statement that pasted it in unescaped
      // would break.
      pack.add("id", id).add("language", "en").add("resolution", "hd").add("name", "Cats");
      pack.add("iconUrl", url);
      auto list = pack.addArray("stickers");
      for (int i = 0; i < stickers; ++i) {
        auto sticker = list.addObject();
        // Ids count from 0 inside their parent: two packs can both have a sticker "0", and two
        // stickers an image "0". The thumbnail URL ignores the url argument, so a test can change
        // the icons while the thumbnails stay the same.
        sticker.add("id", std::to_string(i)).add("name", "S").add("hidden", false);
        sticker.add("iconUrl", url).add("thumbnailUrl", "fixed");
        auto inside = sticker.addArray("images");
        for (int j = 0; j < images; ++j) {
          inside.addObject().add("id", std::to_string(j)).add("url", url).add("description", "");
        }
      }
    }
    return JsonReader(json);
  }
  // An empty timeOwned says nothing about ownership; it doesn't take away a time that was stored
  // before.
  StickerPack store(const JsonReader& definition, std::optional<std::int64_t> timeOwned = {}) {
    return StickerPack::createOrUpdate(db, definition, timeOwned);
  }
  // The text reads packs, stickers, images: one pack of 50 stickers with 10 images each gives "1
  // 50 500".
  std::string counts() {
    return db.value(
        "select (select count(*) from StickerPacks) || ' ' || (select count(*) from Stickers)"
        " || ' ' || (select count(*) from StickerImages)");
  }
  bool hasFolder(std::int64_t pack) {
    return std::filesystem::exists(StickerPack::directoryOf(db, pack) / "icons");
  }

  testing_support::TestDb db;
};

// The limits are tested from both sides: 50 stickers with 10 images each are accepted, while 51
// stickers or 11 images are refused, as is a sticker that has nothing but an id. The good case has
// to stay last, because the bad ones expect empty tables.
TEST_F(Stickers, ADefinitionIsStoredWholeOrNotAtAll) {
  const struct {
    JsonReader definition;
    bool isGood;
  } cases[] = {
      {definition(51, 0), false},
      {definition(1, 11), false},
      {JsonReader(R"({"id":"x","language":"","resolution":"","name":"","iconUrl":"",
                      "stickers":[{"id":"1"}]})"),
       false},
      {definition(50, 10), true},
  };
  for (const auto& [definition, isGood] : cases) {
    if (isGood) {
      EXPECT_TRUE(hasFolder(store(definition).id));
    } else {
      EXPECT_ANY_THROW(store(definition));
      EXPECT_EQ(counts(), "0 0 0");
      // A refused definition returns no pack to ask about, so the test looks for id 1, which
      // SQLite gives to the first row of an empty table.
      EXPECT_FALSE(hasFolder(1));
    }
  }
  EXPECT_EQ(counts(), "1 50 500");
  EXPECT_TRUE(StickerPack::exists(db, "pack'"));

  // Going from 50 stickers with 10 images to 49 with 9 needs deletions in both tables. The trigger
  // makes them fail in one table per round, and the whole update has to be undone, including the
  // new icon URL. Dropping the trigger frees its name for the second round.
  for (const std::string table : {"Stickers", "StickerImages"}) {  // what it lacks has to go
    db.run("create trigger T before delete on " + table + " begin select raise(abort, ''); end");
    EXPECT_THROW(store(definition(49, 9, "new")), db_error);
    db.run("drop trigger T");
    EXPECT_EQ(counts(), "1 50 500");
    EXPECT_EQ(db.value("select IconUrl from StickerPacks"), "url");
  }
}

TEST_F(Stickers, ANewDefinitionKeepsWhatIsStillTrue) {
  auto pack = store(definition(3, 2));
  EXPECT_TRUE(pack.isNew && !pack.isNewlyOwned);
  std::int64_t sticker;
  // Sticker "1" is picked because it outlives the next definition, which has stickers "0" and "1"
  // and drops "2".
  ASSERT_TRUE(Sticker::loadByExternalIds(db, "pack'", "1", sticker));
  EXPECT_TRUE(StickerDownload::recordAttempt(db, Type::StickerPackIcon, pack.id, "url", true, 5));
  EXPECT_TRUE(StickerDownload::recordAttempt(db, Type::StickerIcon, sticker, "url", true, 5));
  EXPECT_TRUE(
      StickerDownload::recordAttempt(db, Type::StickerThumbnail, sticker, "fixed", true, 5));

  // The pack exists already but gets its first owning time, so it is newly owned without being
  // new. Two stickers with one image each leave the counts at "1 2 2".
  pack = store(definition(2, 1), 70);
  EXPECT_TRUE(!pack.isNew && pack.isNewlyOwned);
  EXPECT_EQ(pack.displayOrder, 1u);
  EXPECT_EQ(pack.downloadAttemptsCount, std::nullopt);  // the icon is there
  EXPECT_EQ(counts(), "1 2 2");

  // The pack icon and sticker icons get a new URL, so their attempt counts go from empty, meaning
  // fetched, back to 0. The thumbnail URL is still "fixed", so its count stays empty. The owning
  // time of 70 survives, although this call gives none.
  pack = store(definition(2, 1, "other"));
  EXPECT_EQ(pack.timeOwned, 70);
  EXPECT_FALSE(pack.isNewlyOwned);
  EXPECT_EQ(pack.downloadAttemptsCount, 0);
  const Sticker stored(db, sticker);
  EXPECT_EQ(stored.downloadAttemptsCount, 0);
  EXPECT_EQ(stored.thumbnailDownloadCount, std::nullopt);
  // An answer for the old URL comes too late.
  EXPECT_FALSE(StickerDownload::recordAttempt(db, Type::StickerIcon, sticker, "url", true, 6));
  EXPECT_EQ(Sticker(db, sticker).downloadAttemptsCount, 0);
}

TEST_F(Stickers, WhatFailedLeastIsFetchedFirst) {
  // A new database already holds a request for a pack, which would show up among the downloads
  // expected below.
  db.run("delete from StickerPacksNeeded");
  const auto pack = store(definition(1, 0)).id;
  // Both requests name pack "p", one of them for a single sticker. They lead to one JSON download,
  // not two.
  const StickerPackNeeded first(db, {.externalStickerPackId = "p"});
  const StickerPackNeeded second(db, {.externalStickerPackId = "p", .externalStickerId = "s"});
  const auto pending = [&](std::int64_t now, std::uint32_t limit) {
    std::vector<StickerDownload> downloads;
    // The last argument is the wait after a failed attempt: one that failed at 150 is due again at
    // 250.
    EXPECT_TRUE(StickerDownload::loadPending(db, downloads, now, limit, 100));
    std::vector<Type::type> types;
    for (const auto& download : downloads) types.push_back(download.type);
    return types;
  };
  EXPECT_THAT(pending(200, 9), ElementsAre(Type::StickerPackIcon, Type::StickerIcon,
                                           Type::StickerThumbnail, Type::StickerPackJson));
  // The limit cuts the list after it has been ordered, so the first two entries are the same as
  // before.
  EXPECT_THAT(pending(200, 2), ElementsAre(Type::StickerPackIcon, Type::StickerIcon));
  // At 200 just 50 of the 100 units have passed since this failure, so the pack icon is missing
  // from the list.
  StickerDownload::recordAttempt(db, Type::StickerPackIcon, pack, "url", false, 150);
  EXPECT_THAT(pending(200, 9),
              ElementsAre(Type::StickerIcon, Type::StickerThumbnail, Type::StickerPackJson));
  // At 250 the wait is exactly over. At 149 the attempt lies in the future, which must not block
  // the download until then. Either way the icon comes last, behind those that haven't failed.
  for (const int now : {250, 149}) {  // also when the clock was ahead at the attempt
    EXPECT_THAT(pending(now, 9), ElementsAre(Type::StickerIcon, Type::StickerThumbnail,
                                             Type::StickerPackJson, Type::StickerPackIcon));
  }

  // A successful attempt doesn't remove the requests; both are still loaded until removeForPack
  // deletes them. After that an attempt for the same id finds no row and gives false.
  EXPECT_TRUE(StickerDownload::recordAttempt(db, Type::StickerPackJson, first.id, "p", true, 1));
  std::vector<StickerPackNeeded> requests;
  EXPECT_TRUE(StickerPackNeeded::loadForPack(db, requests, "p"));
  EXPECT_EQ(requests.size(), 2u);
  EXPECT_TRUE(StickerPackNeeded::removeForPack(db, "p"));
  EXPECT_FALSE(StickerDownload::recordAttempt(db, Type::StickerPackJson, first.id, "p", true, 1));
  // A type outside the enumeration is an error and throws, unlike a row that is gone, which gives
  // false.
  EXPECT_THROW(StickerDownload::recordAttempt(db, Type::type(9), 1, "", true, 1), db_error);
}

TEST_F(Stickers, TheUserOrdersHisPacks) {
  EXPECT_EQ(StickerPack::nextDisplayOrder(db), 1u);
  const auto owned = store(definition(0, 0), 1), other = store(definition(0, 0, "", "b"));
  // The members are pasted in right after the id, so a text that isn't empty has to begin with a
  // comma.
  const auto change = [&](const StickerPack& pack, const std::string& members) {
    return StickerPack::changeFromUi(
        db, JsonReader(R"({"id":")" + std::to_string(pack.id) + '"' + members + '}'));
  };
  // A change that names nothing to change gives false, and so does one to a pack that the user
  // doesn't own, as with the other pack below.
  EXPECT_FALSE(change(owned, ""));
  // This order is 2^63 + 1, more than a signed 64-bit number can hold. The next one, 2^63 + 2,
  // shows that orders are handled as unsigned; a negative one throws.
  EXPECT_TRUE(change(owned, R"(,"hidden":true,"displayOrder":"9223372036854775809")"));
  EXPECT_FALSE(change(other, R"(,"hidden":true)"));
  EXPECT_ANY_THROW(change(owned, R"(,"displayOrder":"-1")"));
  EXPECT_EQ(StickerPack::nextDisplayOrder(db), 9223372036854775810u);
  // At the largest unsigned 64-bit value the next order stays where it is, since adding one would
  // wrap to 0.
  EXPECT_TRUE(change(owned, R"(,"displayOrder":"18446744073709551615")"));
  EXPECT_EQ(StickerPack::nextDisplayOrder(db), 18446744073709551615u);

  std::vector<StickerPack> packs;
  // Criteria left unset don't filter, so empty criteria match both packs. The vector is emptied
  // first because the same one serves several calls.
  const auto matching = [&](const StickerPack::Criteria& criteria) {
    packs.clear();
    EXPECT_TRUE(StickerPack::loadMatching(db, packs, criteria));
    std::vector<std::string> ids;
    for (const auto& pack : packs) ids.push_back(pack.externalId);
    return ids;
  };
  EXPECT_THAT(matching({}), UnorderedElementsAre("pack'", "b"));
  EXPECT_THAT(matching({.isOwner = true}), ElementsAre("pack'"));
  EXPECT_THAT(matching({.isOwner = false, .externalId = "b"}), ElementsAre("b"));
  // Pack "b" isn't hidden, since the change above was refused for a pack that isn't owned.
  EXPECT_THAT(matching({.externalId = "b", .hidden = true}), IsEmpty());
  std::vector<std::int64_t> ids;
  EXPECT_TRUE(LocalStickerPack::loadIds(db, ids));
  EXPECT_THAT(ids, ElementsAre(owned.id));
}

TEST_F(Stickers, PacksGoWithTheirFiles) {
  const auto pack = store(definition(1, 1));
  // The message takes its StickerId from the single row in Stickers, so the pack counts as used
  // from here on.
  db.run(
      "insert into Conversations (ConversationId, Timestamp) values (1, 0);"
      "insert into Participants values (1, 1, 0, 0, 0, 0);"
      "insert into TextMessages (TextMessageId, Ordinal, ConversationId, ParticipantId, Type, "
      "State,"
      " Timestamp, Content, StickerId, Flags) select 1, 1, 1, 1, 19, 5, 0, '', StickerId, 0"
      " from Stickers;");
  std::vector<std::int64_t> shown;
  EXPECT_TRUE(Sticker::stickerIdsOfConversation(db, 1, shown));
  EXPECT_EQ(shown.size(), 1u);
  // The result tells that nothing went wrong, not that the pack was removed: it is still there
  // because a message shows its sticker.
  EXPECT_TRUE(StickerPack::removeIfUnused(db, pack.id));
  EXPECT_TRUE(StickerPack::exists(db, "pack'"));
  {
    // The transaction ends without a commit and is rolled back. The folder has to outlive that, so
    // files may go no sooner than the removal of the rows is final.
    yul::db::Transaction undone(db->database());
    EXPECT_TRUE(StickerPack::remove(db, pack.id));
  }
  EXPECT_TRUE(hasFolder(pack.id));
  EXPECT_TRUE(StickerPack::remove(db, pack.id));
  EXPECT_FALSE(hasFolder(pack.id));
  EXPECT_EQ(counts(), "0 0 0");
  // The message itself stays and loses its reference to the sticker.
  EXPECT_EQ(db.value("select StickerId from TextMessages"), "NULL");

  // No pack has the id 99, so its folder counts as orphaned.
  const auto orphan = StickerPack::directoryOf(db, 99);
  const auto kept = store(definition(0, 0)).id;
  std::filesystem::create_directories(orphan);
  StickerPack::removeOrphanedFiles(db);
  EXPECT_FALSE(std::filesystem::exists(orphan));
  // The layout is spoiled in two ways, with a folder too many and one missing, and
  // updateDirectories has to put both right.
  std::filesystem::create_directories(StickerPack::directoryOf(db, kept) / "images");
  std::filesystem::remove(StickerPack::directoryOf(db, kept) / "thumbnails");
  StickerPack::updateDirectories(db);
  EXPECT_FALSE(std::filesystem::exists(StickerPack::directoryOf(db, kept) / "images"));
  EXPECT_TRUE(std::filesystem::exists(StickerPack::directoryOf(db, kept) / "thumbnails"));
}

TEST_F(Stickers, TheStateTellsWhatIsOutstanding) {
  using State = StickerState::State;
  StickerState state(db);
  EXPECT_EQ(state.state(), State::Bus);  // a new database asks the service
  state.incrementBusDirtyCount();
  // A second object reads the row anew, which proves that the count was stored and not just kept
  // in memory. It started at 1 in the new database, hence 2.
  EXPECT_EQ(StickerState(db).busDirtyCount(), 2u);
  EXPECT_FALSE(state.refresh());
  // Resetting the count leaves the state as it was until refresh computes it again.
  state.resetBusDirtyCount();
  EXPECT_TRUE(state.refresh());
  EXPECT_EQ(state.state(), State::Packs);  // the first pack
  // One attempt is enough to take the request out of the waiting ones, even though its row is
  // still there.
  db.run("update StickerPacksNeeded set DownloadAttemptsCount = 1");
  EXPECT_TRUE(state.refresh());
  EXPECT_EQ(state.state(), State::None);

  EXPECT_FALSE(Sticker::anyThumbnailUrlMissing(db));
  store(definition(1, 0));
  db.run("update Stickers set ThumbnailUrl = ''");
  EXPECT_TRUE(Sticker::anyThumbnailUrlMissing(db));
  EXPECT_TRUE(StickerPack::queueRefreshAll(db));
  std::vector<StickerPackNeeded> requests;
  EXPECT_TRUE(StickerPackNeeded::loadForPack(db, requests, "pack'"));
  ASSERT_EQ(requests.size(), 1u);
  EXPECT_EQ(requests[0].reason, StickerPackNeeded::Reason::Refresh);
}

}  // namespace
}  // namespace kmx::data
