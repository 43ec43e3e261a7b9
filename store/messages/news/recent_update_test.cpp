/*
 * Runs RecentUpdate and SystemMessage against a fresh test database per test and checks results
 * through their own queries or plain SQL. The Updates fixture first stores the users, contacts and
 * application that entries refer to. Expected ids are written as literals, since a fresh table
 * numbers its rows from 1 in insertion order. Within a test the steps build on each other, so a
 * moved or added insert shifts the numbers that follow.
 */
#include "store/messages/news/recent_update.h"

#include <gmock/gmock.h>

#include "runtime/db/transaction.h"
#include "runtime/json/reader.h"
#include "store/messages/news/system_message.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using yul::db::db_error;
using Type = RecentUpdate::Type;

class Updates : public testing::Test {
 protected:
  Updates() {
    // Contact ids 11 and 12 differ from user ids 1 and 2, so a mix-up of the two shows. 77 is the
    // one pcid that entries can name.
    db.run(
        "insert into Users (UserId, Pin) values (1, '2a000001'), (2, '2b000002');"
        "insert into Contacts (ContactId, UserId, CategoryId) values (11, 1, 1), (12, 2, 1);"
        "insert into Apps (AppId, Pcid) values (1, 77);");
  }

  testing_support::TestDb db;
};

TEST_F(Updates, TheNewestStay) {
  std::int64_t last = 0;
  for (int i = 0; i < 102; ++i) last = RecentUpdate(db, {.type = Type::DisplayName}).id;
  // 102 inserts give ids 1 to 102. The newest 100 stay, so the smallest id left is 3.
  EXPECT_EQ(db.value("select count(*) || ' ' || min(RecentUpdateId) from RecentUpdates"), "100 3");
  EXPECT_EQ(RecentUpdate::newUpdateCount(db), 100u);
  std::vector<std::int64_t> marked;
  EXPECT_TRUE(RecentUpdate::markReadUpTo(db, 4, marked));
  EXPECT_THAT(marked, ElementsAre(3, 4));
  EXPECT_TRUE(RecentUpdate::markReadUpTo(db, 4, marked));
  // The second call finds nothing unread up to 4 and still succeeds. The list is emptied, not
  // appended to.
  EXPECT_THAT(marked, IsEmpty());
  EXPECT_EQ(RecentUpdate::newUpdateCount(db), 98u);
  // last is 102, so everything up to 101 goes and one unread entry stays.
  EXPECT_TRUE(RecentUpdate::removeUpTo(db, last - 1));
  EXPECT_EQ(RecentUpdate::newUpdateCount(db), 1u);
}

TEST_F(Updates, AFeedIdPassesToTheNewest) {
  const auto add = [&](std::optional<std::int64_t> contact, const char* data, const char* feed) {
    return RecentUpdate(
        db, {.contactId = contact, .type = Type::PersonalMessage, .newData = data, .feedId = feed});
  };
  const auto first = add(std::nullopt, "x'", "f"), second = add(std::nullopt, "x'", "f");
  // The second entry took "f" over, and the first now carries "r:" and its own id.
  EXPECT_EQ(RecentUpdate::loadById(db, first.id).feedId, "r:" + std::to_string(first.id));
  add(11, "x'", "theirs");
  // The contact's entry is newer and has the same text, but the search covers the user's own
  // entries.
  EXPECT_EQ(RecentUpdate::findFeedId(db, Type::PersonalMessage, "x'"), "f");
  EXPECT_THROW(RecentUpdate::findFeedId(db, Type::PersonalMessage, "x"), not_found);

  EXPECT_EQ(RecentUpdate::likeIncoming(db, "f", 1, true, 5).likeCount, 1u);
  // A user can't like an entry twice. The failed call leaves the count at 1, so the next user
  // makes it 2.
  EXPECT_THROW(RecentUpdate::likeIncoming(db, "f", 1, true, 6), db_error);
  EXPECT_EQ(RecentUpdate::likeIncoming(db, "f", 2, true, 6).likeCount, 2u);
  EXPECT_EQ(RecentUpdate::likeIncoming(db, "f", 1, false, 7).recentUpdateId, second.id);
  EXPECT_EQ(RecentUpdate::loadById(db, second.id).likeCount, 1u);
  EXPECT_THROW(RecentUpdate::likeIncoming(db, "theirs", 1, true, 5), not_found);
}

TEST_F(Updates, TheUserLikesWhatContactsTell) {
  const RecentUpdate likable(db, {.contactId = 12, .type = Type::Avatar, .feedId = "f"});
  const RecentUpdate other(db, {.contactId = 12, .type = Type::Avatar});
  const RecentUpdate own(db, {.type = Type::Avatar, .feedId = "g"});
  EXPECT_EQ(likable.likeable(), RecentUpdate::Likeable::Local);
  EXPECT_EQ(other.likeable(), RecentUpdate::Likeable::No);
  EXPECT_EQ(own.likeable(), RecentUpdate::Likeable::Remote);
  const auto like = RecentUpdate::likeOutgoing(db, likable.id, true);
  // The result names the user behind contact 12, not the contact id.
  EXPECT_EQ(like.userId, 2);
  EXPECT_EQ(like.feedId, "f");
  // likable fails here because it is liked already, other has no feed id, own is the user's, and
  // 99 doesn't exist.
  for (const auto id : {likable.id, other.id, own.id, std::int64_t{99}}) {
    EXPECT_THROW(RecentUpdate::likeOutgoing(db, id, true), not_found) << id;
  }
}

TEST_F(Updates, AreRemovedByWhatTheyTell) {
  RecentUpdate(db, {.type = Type::DisplayName});
  RecentUpdate(db, {.type = Type::Avatar, .pcid = 77});
  RecentUpdate(db, {.contactId = 11, .type = Type::DisplayName});
  RecentUpdate(db, {.contactId = 11, .type = Type::Avatar, .pcid = 77});
  RecentUpdate(db, {.contactId = 12, .type = Type::Avatar});
  // Pcid 78 isn't in Apps. No row stays behind, as the five-row counts below show.
  EXPECT_THROW(RecentUpdate(db, {.type = Type::Avatar, .pcid = 78}), not_found);

  // UserUri(0) is the user, while an empty optional stands for anybody. A default UserUri, as in
  // the first case, matches nothing.
  const std::optional<UserUri> self = UserUri(0), ann = UserUri(1), anybody;
  const struct {
    std::optional<UserUri> user;
    std::optional<Type::type> type;
    bool allowPcid;
    std::optional<std::int64_t> pcid;
    std::vector<std::int64_t> removed;
  } cases[] = {
      {UserUri(), {}, true, {}, {}},   {self, {}, false, {}, {1}},
      {self, {}, true, {}, {1, 2}},    {ann, Type::DisplayName, true, {}, {3}},
      {ann, {}, false, {}, {3}},       {anybody, Type::Avatar, false, {}, {5}},
      {anybody, {}, true, 77, {2, 4}}, {anybody, {}, true, {}, {1, 2, 3, 4, 5}},
  };
  for (const auto& [user, type, allowPcid, pcid, expected] : cases) {
    // Never committed, so the deletions are rolled back at the end of each pass and the next case
    // starts with five rows again.
    yul::db::Transaction undone(db->database());
    std::vector<std::int64_t> removed;
    RecentUpdate::removeMatching(db, user, type, allowPcid, pcid, removed);
    EXPECT_EQ(removed, expected);
    EXPECT_EQ(db.column("select 1 from RecentUpdates").size(), 5 - expected.size());
  }
}

TEST(SystemMessages, ASourceHasOne) {
  testing_support::TestDb db;
  std::optional<std::string> replaced;
  const auto add = [&](const std::string& id, const std::string& source) {
    SystemMessage(db, id, source, std::nullopt, "text", replaced);
    return replaced;
  };
  EXPECT_EQ(add("a'", "s"), std::nullopt);
  EXPECT_EQ(add("b", "s"), "a'");
  // "b" moves to source "t", which had no message, so nothing is reported as replaced although a
  // row was.
  EXPECT_EQ(add("b", "t"), std::nullopt);  // the same id again
  EXPECT_EQ(SystemMessage::newCount(db), 1u);
  const ListRequest request{.db = db};
  const auto mark = [&](const char* element) {
    return SystemMessage::applyChange(request, JsonReader(element));
  };
  EXPECT_TRUE(mark(R"({"id":"b","read":true})"));
  // Marking a read message again still counts as a change, because its row is matched.
  EXPECT_TRUE(mark(R"({"id":"b","read":true})"));
  EXPECT_FALSE(mark(R"({"id":"a","read":true})"));
  EXPECT_EQ(SystemMessage::newCount(db), 0u);

  for (int i = 0; i < 201; ++i) add(std::to_string(i), std::to_string(i));
  std::vector<SystemMessage> messages;
  EXPECT_TRUE(SystemMessage::loadAll(db, messages));
  EXPECT_EQ(messages.size(), 200u);
  // All 200 that stay are unread, so "b", which was read, is among those dropped.
  EXPECT_EQ(SystemMessage::newCount(db), 200u);
  EXPECT_TRUE(SystemMessage::remove(request, JsonReader(R"({"id":"200"})")));
  EXPECT_THROW(SystemMessage(db, "200"), not_found);
  EXPECT_EQ(SystemMessage::newCount(db), 199u);
}

}  // namespace
}  // namespace kmx::data
