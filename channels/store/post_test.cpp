/*
 * Checks posts, pending posts and post images against a test database and, for images, files on
 * disk. The fixture sets up channels A and B; tests store posts through it and compare ids, JSON
 * and rows. Triggers that raise errors stand in for a failing database, to show that a failed
 * store or removal loses and reports nothing. One test fills lists with 10,000 items and counts
 * SQLite's steps for each page, so that a query which walks past earlier rows is noticed.
 */
#include "channels/store/post.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <random>

#include "channels/store/channel.h"
#include "channels/store/comment.h"
#include "channels/store/pending_post.h"
#include "channels/store/post_image.h"
#include "ports/ui/list_message.h"
#include "runtime/db/transaction.h"
#include "testing/captured_log.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::element;

// Posts need a stored channel, so both exist before a test body runs. A comes first and so has id
// 1, which the image paths rely on.
struct PostTest : testing::Test {
  PostTest() {
    for (const char* id : {"A", "B"}) {
      Channel(db, false, {.status = Channel::Status::Created, .isSubscriber = true},
              ChannelData::Fields{.externalId = id});
    }
  }
  // Adds to the fixture's `removed`, which goes on growing over calls; a test that checks it
  // afresh has to clear it.
  ChannelPost store(const std::string& channel, const std::string& id, std::uint64_t time,
                    std::optional<std::uint32_t> limit = std::nullopt) {
    return ChannelPost(db, {channel, id, time}, limit, removed);
  }
  // The ids of a channel's posts, the newest in front.
  std::string ids(const std::string& channel) {
    std::vector<ChannelPost> posts;
    EXPECT_TRUE(ChannelPost::loadRange(db, channel, std::nullopt, false, 1000, posts));
    std::string text;
    for (const auto& post : posts) text += post.externalId + (post.isNew ? "* " : " ");
    return text;
  }

  testing_support::TestDb db;
  ChannelPost::Removed removed;
};

TEST_F(PostTest, IsStoredChangedAndRemoved) {
  ChannelPost::Fields fields("A", "p1", 42);
  fields.title = "Title";
  fields.content = "text \"1\"";
  fields.imageJson = R"([{"url":"u"}])";
  fields.timeUpdated = 43;
  fields.likeCount = 1;
  fields.readCount = 2;
  fields.commentCount = 3;
  fields.activeConversationsCount = 4;
  fields.isLiked = true;
  fields.flagIgnoredByOwner = false;
  fields.flagCount = 5;
  fields.statsRefreshTimestamp = 6;
  const ChannelPost stored(db, fields, std::nullopt, removed);
  // isNew, isRead and flagged weren't set above and show the defaults. The counts and times are
  // strings, and isLiked is called hyped.
  const char expected[] =
      R"({"id":"000000000000042 p1","externalId":"p1","channelUri":"kmxpim://channel/ex/A",)"
      R"("title":"Title","content":"text \"1\"","images":[{"url":"u"}],"timePosted":"42",)"
      R"("timeUpdated":"43","likeCount":"1","readCount":"2","commentCount":"3",)"
      R"("activeConversationsCount":"4","isNew":true,"isRead":false,"hyped":true,)"
      R"("flagged":false,"flagIgnoredByOwner":false,"flagCount":"5",)"
      R"("statsRefreshTimestamp":"6"})";
  EXPECT_EQ(element(stored), expected);
  // The same JSON must come from the unstored object and each way of loading, so a column read out
  // of place shows here.
  EXPECT_EQ(element(ChannelPost(fields)), expected);
  EXPECT_EQ(element(ChannelPost(db, "p1")), expected);
  EXPECT_EQ(element(ChannelPost(db, stored.id)), expected);
  EXPECT_EQ(element(ChannelPost(db, ChannelExternalUri("A"))), expected);

  ChannelPost::Fields change("A", "000000000000042 p1");
  // Sets an empty value: the title is to be cleared, as opposed to left alone. Content isn't set
  // and must survive.
  change.title.emplace();
  change.isRead = true;
  change.readCount = 9;
  EXPECT_TRUE(ChannelPost::update(db, change));
  EXPECT_EQ(element(change),
            R"({"id":"000000000000042 p1","channelUri":"kmxpim://channel/ex/A","readCount":"9",)"
            R"("isRead":true})");
  const ChannelPost changed(db, "p1");
  EXPECT_EQ(changed.title, std::nullopt);
  EXPECT_EQ(changed.content, "text \"1\"");
  EXPECT_TRUE(changed.isRead && changed.isNew && changed.readCount == 9);

  // No field changes here; the result tells whether the post exists, so p2 gives false.
  EXPECT_TRUE(ChannelPost::update(db, {"A", "p1", 42}));
  EXPECT_FALSE(ChannelPost::update(db, {"A", "p2", 42}));
  EXPECT_TRUE(ChannelPost::remove(db, "p1"));
  EXPECT_FALSE(ChannelPost::exists(db, "p1"));
  EXPECT_THROW(ChannelPost::rowId(db, "p1"), not_found);
  EXPECT_THROW(ChannelPost(db, ChannelExternalUri("A")), not_found);
}

TEST_F(PostTest, RefusesBadIdsAndDropsBadImages) {
  EXPECT_THROW(store("A", "p 1", 1), invalid_external_id);
  EXPECT_THROW(store("none", "p1", 1), not_found);
  EXPECT_THROW(ChannelPost::Fields("A", "1 p/1"), invalid_external_id);
  EXPECT_THROW(ChannelPost::Fields("A", "1"), invalid_sequence);
  // Only a whole JSON array is kept, and then to the letter, spaces included; the post is stored
  // all the same. Each round replaces p1, so the table has one row and the select needs no
  // condition.
  for (const auto& [json, kept] : std::vector<std::pair<std::string, std::string>>{
           {"[]", "[]"}, {" [1] ", " [1] "}, {"{}", "NULL"}, {"[", "NULL"}, {"[] x", "NULL"}}) {
    ChannelPost::Fields fields("A", "p1", 1);
    fields.imageJson = json;
    ChannelPost(db, fields, std::nullopt, removed);
    EXPECT_EQ(db.value("select ImageUrl from ChannelPosts"), kept) << json;
  }
}

TEST_F(PostTest, StaysAsNewAsItWasWhenStoredAgain) {
  const auto first = store("A", "p1", 1).id;
  EXPECT_EQ(ChannelPost::newChannelUpdateCount(db), 1u);
  EXPECT_EQ(store("A", "p1", 1).id, first);  // nothing was written
  EXPECT_EQ(ChannelPost::newChannelUpdateCount(db), 1u);
  EXPECT_TRUE(ChannelPost::setIsNewForChannel(db, "A", false));
  // Time 2 makes it a real change, yet the stored isNew of false wins over the default of true.
  EXPECT_FALSE(store("A", "p1", 2).isNew);
  EXPECT_EQ(ChannelPost::newChannelUpdateCount(db), 0u);

  // What can't be stored again stays.
  db.run("create trigger T before insert on ChannelPosts begin select raise(fail, 'full'); end");
  // The trigger stops the insert, so the row with time 2 must not be gone by then.
  EXPECT_THROW(store("A", "p1", 3), yul::db::db_error);
  EXPECT_EQ(ChannelPost(db, "p1").timePosted, 2u);
}

TEST_F(PostTest, OldOnesMakeRoom) {
  // Times are 0, 1, 1, 2, 2 and ids break the ties. Storing p4 pushes out p1 and storing p5 pushes
  // out p2, which gives the order in `removed`. q1 of B, also at time 0, stays, since the limit
  // counts one channel.
  for (int i = 1; i <= 5; ++i) store("A", "p" + std::to_string(i), i / 2, 3);
  store("B", "q1", 0);
  EXPECT_EQ(ids("A"), "p5* p4* p3* ");
  EXPECT_THAT(removed, ElementsAre(testing::Field(&kmxds::Emittable::value, "000000000000000 p1"),
                                   testing::Field(&kmxds::Emittable::value, "000000000000001 p2")));
  db.run("create trigger T before delete on ChannelPosts begin select raise(fail, 'no'); end");
  removed.clear();
  EXPECT_FALSE(ChannelPost::enforceCacheLimit(db, "A", 1, removed));
  EXPECT_THAT(removed, IsEmpty());  // they are still there
  db.run("drop trigger T");
  EXPECT_TRUE(ChannelPost::enforceCacheLimit(db, "A", 0, removed));
  EXPECT_FALSE(ChannelPost::enforceCacheLimit(db, "none", 0, removed));
  EXPECT_EQ(removed.size(), 3u);
  EXPECT_EQ(ids("A") + ids("B"), "q1* ");
}

TEST_F(PostTest, AreNewUntilSeen) {
  for (int i = 1; i <= 3; ++i) {
    store("A", "a" + std::to_string(i), i);
    store("B", "b" + std::to_string(i), i);
  }
  std::vector<ChannelPost::Fields> changed;
  // Before every post: time 0 is below 1 whatever the id. Nothing to do counts as success.
  EXPECT_TRUE(ChannelPost::clearIsNewUpTo(db, {0, "z"}, changed));
  EXPECT_THAT(changed, IsEmpty());
  // Covers a1 and b1 at time 1 and a2 at time 2. b2 has the same time but a greater id, so it
  // stays new.
  EXPECT_TRUE(ChannelPost::clearIsNewUpTo(db, {2, "a2"}, changed));
  EXPECT_EQ(changed.size(), 3u);
  EXPECT_THAT(element(changed[0]), HasSubstr(R"("isNew":false)"));
  EXPECT_EQ(ids("A") + ids("B"), "a3* a2 a1 b3* b2* b1 ");

  Channel::update(db, {.id = Channel::getId(db, "B"), .hideUpdate = true});
  std::vector<ChannelPost> recent;
  EXPECT_TRUE(ChannelPost::loadRecent({.db = db}, recent, 2));
  ASSERT_EQ(recent.size(), 2u);
  EXPECT_EQ(recent[0].externalId + recent[1].externalId, "a3a2");
  EXPECT_EQ(ChannelPost::latestSequence(db, "A"), "000000000000003 a3");
  EXPECT_EQ(ChannelPost::latestSequence(db, "none"), std::nullopt);
  std::vector<std::pair<std::string, std::string>> sequences;
  EXPECT_TRUE(ChannelPost::loadSequences(db, "A", sequences));
  EXPECT_THAT(sequences, testing::Contains(std::pair("a1", "000000000000001 a1")));
}

// Steps that SQLite takes inside the body.
int steps(kmx::db::MasterDb& db, auto&& body) {
  int count = 0;
  const auto connection = db.database().connection();
  // The lambda captures nothing, so that it converts to the C callback, and reaches the counter
  // through the pointer. Its 0 lets the statement go on; anything else would interrupt it.
  sqlite3_progress_handler(
      connection, 1, [](void* count) { return ++*static_cast<int*>(count), 0; }, &count);
  body();
  // The counter is a local, so the handler must be gone before it is.
  sqlite3_progress_handler(connection, 0, nullptr, nullptr);
  return count;
}

// Goes through a list page by page, each beginning with the last item of the one before. All must
// come, in order, and a page cost no more than its own rows, wherever it is.
void pageThrough(kmx::db::MasterDb& db, bool ascending, std::size_t total, auto&& load) {
  constexpr std::size_t limit = 100;
  std::optional<PostKey> from;
  std::string last;
  // Starts at 1 because size - 1 is added for each page, whose first item repeats the last one.
  // With 9800 items, 98 full pages give 1 + 98 * 99 = 9703, and the last page of 98 adds 97.
  std::size_t count = 1;
  for (std::size_t size = limit; size == limit;) {
    kmxds::SendArgs args;
    std::vector<std::string> page;
    const int cost = steps(db, [&] { page = load(from, limit, args); });
    size = page.size();
    ASSERT_GT(size, 0u);
    if (!last.empty()) ASSERT_EQ(page.front(), last);
    ASSERT_TRUE(std::is_sorted(page.begin(), page.end(), [&](const auto& a, const auto& b) {
      return ascending ? a < b : b < a;
    }));
    EXPECT_EQ(args.minId, std::min(page.front(), page.back()));
    EXPECT_EQ(args.maxId, std::max(page.front(), page.back()));
    count += size - 1;
    last = page.back();
    // The last sequence becomes the next place. This reads those of posts as well, which have the
    // same form of time and id.
    from = parseCommentSequence(last);
    // A full page must take fewer than 400 steps. A query that skipped rows by offset would pass
    // at first and exceed this further on.
    EXPECT_LT(cost, 3 * size + 100) << "after " << count;
  }
  EXPECT_EQ(count, total);
}

TEST_F(PostTest, TheLastPageIsAsCheapAsTheFirst) {
  constexpr int total = 10000;
  // Holds all rows in one transaction, as one for each would be slow; it is never committed.
  const yul::db::Transaction transaction(db->database());
  std::vector<int> order(total);
  std::iota(order.begin(), order.end(), 0);
  // Mixes the order of insertion, so that row ids don't happen to follow time. The fixed seed
  // repeats the same mix.
  std::shuffle(order.begin(), order.end(), std::mt19937(1));
  for (const int i : order) {
    const auto time = i / 3;  // some at the same time
    // Every 50th goes to B: 200 of 10,000, which leaves A the 9800 that pageThrough expects. The
    // comments are split alike between two parents, so a query without its filter would give a
    // wrong count.
    store(i % 50 ? "A" : "B", "p" + std::to_string(i), time);
    ChannelComment::Fields comment(ChannelExternalUri("A"), "c" + std::to_string(i), time,
                                   i % 50 ? "parent" : "other", 1);
    comment.postExternalId = "p1";
    ChannelComment(db, comment);
  }
  for (const bool ascending : {false, true}) {
    SCOPED_TRACE(ascending);
    pageThrough(db, ascending, total * 49 / 50, [&](const auto& from, auto limit, auto& args) {
      std::vector<ChannelPost> posts;
      EXPECT_TRUE(ChannelPost::loadRange(db, "A", from, ascending, limit, posts, &args));
      std::vector<std::string> sequences;
      for (const auto& post : posts) sequences.push_back(post.sequence);
      return sequences;
    });
    pageThrough(db, ascending, total * 49 / 50, [&](const auto& from, auto limit, auto& args) {
      std::vector<ChannelComment> comments;
      EXPECT_TRUE(ChannelComment::loadPage(db, "A", "p1", "parent", from, ascending, limit,
                                           comments, &args));
      std::vector<std::string> sequences;
      for (const auto& comment : comments) sequences.push_back(comment.fields.sequence);
      return sequences;
    });
  }
}

TEST_F(PostTest, APendingOneIsPublishedOrFails) {
  const PendingPost plain(db, "A", "text", std::nullopt, std::nullopt, std::nullopt);
  const PendingPost cropped(db, "A", "text", "Title", "/image", "hash",
                            PendingPost::CropRect{640, 480, 0, 80});
  EXPECT_EQ(PendingPost(db, cropped.id).cropRect(), "640x480+0+80");
  EXPECT_EQ(PendingPost(db, plain.id).cropRect(), std::nullopt);
  EXPECT_THROW(PendingPost(db, "none", "text", {}, {}, {}), yul::db::db_error);

  const PendingPost::Failure failure{cropped.id, PendingPost::Error::ImageTooLarge};
  EXPECT_TRUE(PendingPost::setError(db, failure));
  // No row has id 99, and next, an empty error isn't accepted even for an existing one.
  EXPECT_FALSE(PendingPost::setError(db, {99, PendingPost::Error::ImageTooLarge}));
  EXPECT_FALSE(PendingPost::setError(db, {cropped.id, std::nullopt}));
  EXPECT_EQ(element(failure), R"({"id":"2","failureReason":"ImageTooLarge"})");
  EXPECT_EQ(element(PendingPost::Failure{2, std::nullopt}), R"({"id":"2","failureReason":null})");

  // Gives NetworkFailure to those without an error; the second keeps its ImageTooLarge.
  PendingPost::failAll(db);
  std::vector<PendingPost> posts;
  EXPECT_TRUE(PendingPost::loadAll({.db = db}, posts));
  ASSERT_EQ(posts.size(), 2u);
  EXPECT_EQ(element(posts[0]), R"({"id":"1","channelUri":"kmxpim://channel/ex/A","timestamp":")" +
                                   std::to_string(plain.timeCreated) +
                                   R"(","content":"text","failureReason":"NetworkFailure"})");
  EXPECT_EQ(element(posts[1]),
            R"({"id":"2","channelUri":"kmxpim://channel/ex/A","timestamp":")" +
                std::to_string(cropped.timeCreated) +
                R"(","title":"Title","content":"text","imagePath":"/image","imageHash":"hash",)"
                R"("cropRect":{"width":"640","height":"480","xOffset":"0","yOffset":"80"},)"
                R"("failureReason":"ImageTooLarge"})");
  EXPECT_TRUE(PendingPost::remove(db, 1) && PendingPost::remove(db, 1));
  EXPECT_THROW(PendingPost(db, 1), not_found);
}

TEST_F(PostTest, ImagesGoWithTheirPosts) {
  const ChannelExternalUri channel("A");
  const auto image = [&](const std::string& post, const std::string& url) {
    // Stores the row first, as its id names the file, then plays the part of the code that writes
    // it, which needs the folder made.
    const PostImage image(db, channel, "000000000000001 " + post, url, true);
    std::filesystem::create_directories(std::filesystem::path(*image.path).parent_path());
    std::ofstream(*image.path) << "image";
    return image;
  };
  store("A", "p1", 1);
  const auto kept = image("p1", "https://h/../1"), gone = image("p2", "https://h/2");
  EXPECT_EQ(kept.path, db.folder() / "channels/1/postImages/1");
  // The URL finds the row, so neither the unpadded sequence nor, next, another channel and post
  // matter; all share the file in A's folder.
  EXPECT_EQ(PostImage(db, channel, "1 p1", "https://h/../1", false).path, kept.path);
  EXPECT_EQ(PostImage(db, ChannelExternalUri("B"), "1 p9", "https://h/../1", false).path,
            kept.path);
  EXPECT_THROW(PostImage(db, channel, "1 p1", "https://h/3", false), not_found);
  EXPECT_THROW(PostImage(db, channel, "p1", "https://h/3", true), invalid_sequence);

  std::vector<PostImage> images;
  // Begins after the invalid sequence above, which logs at level 3 itself.
  testing_support::CapturedLog log(3);
  PostImage::removeUnreferenced(db, "A", images);
  ASSERT_EQ(images.size(), 1u);
  EXPECT_EQ(element(images[0]),
            R"({"imageId":{"url":"https://h/2","channelUri":"kmxpim://channel/ex/A",)"
            R"("postId":"000000000000001 p2"},"url":"https://h/2"})");
  EXPECT_THAT(element(kept), HasSubstr(R"("url":"file://)" + *kept.path));
  EXPECT_TRUE(std::filesystem::exists(*kept.path));
  EXPECT_FALSE(std::filesystem::exists(*gone.path));
  EXPECT_EQ(db.column("select Url from PostImages"), std::vector<std::string>{"https://h/../1"});
  EXPECT_THAT(log.lines(), IsEmpty());
}

}  // namespace
}  // namespace kmx::channels::data
