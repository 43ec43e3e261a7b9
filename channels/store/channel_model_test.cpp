// Counters, limits and "the newest stay", after any order of operations, against a plain model.

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "channels/store/channel.h"
#include "channels/store/comment.h"
#include "channels/store/notification.h"
#include "channels/store/post.h"
#include "ports/ui/list_message.h"
#include "runtime/db/transaction.h"
#include "store/profile/event_flags.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

using kmx::data::ProfileEventFlags;

// Removes all but the `limit` greatest keys, and answers those that went.
template <class Map>
std::set<std::string> keepNewest(Map& map, std::size_t limit) {
  std::set<std::string> removed;
  // A map sorts by its key, a pair of time and id, so begin() is the oldest, and among equal times
  // the smallest id. With limit 2, the keys (3,A1), (3,A7) and (5,A2) lose (3,A1).
  while (map.size() > limit) {
    removed.insert(map.begin()->first.second);
    map.erase(map.begin());
  }
  return removed;
}

// Applies random operations to the store and to plain maps alike, then asks that both tell the
// same. Each operation below changes the two sides in one go, so a new operation needs its
// counterpart in the maps, or the next check() fails.
class Model {
 public:
  explicit Model(unsigned seed) : random_(seed) {
    for (const auto& [channel, posts] : posts_) subscribe(channel);
  }

  void step() {
    // Out of 10 draws 3 store a post and 2 a notification, while the last case resubscribes in one
    // of 5, so once in about 50 steps.
    switch (pick(10)) {
      case 0:
      case 1:
      case 2:
        return storePost();
      case 3:
        return storeAnswer();
      case 4:
      case 5:
        return notify();
      case 6:
        return see();
      case 7:
        return markRead();
      case 8:
        return removeSomething();
      case 9:
        if (!pick(5)) resubscribe();
    }
  }

  void check() {
    std::map<std::string, std::map<Key, bool>> posts;
    std::size_t newPosts = 0, unread = 0;
    for (const auto& [channel, expected] : posts_) {
      std::vector<ChannelPost> stored;
      ASSERT_TRUE(ChannelPost::loadRange(db_, channel, std::nullopt, true, 1000, stored));
      // The lookup makes an entry even for a channel without posts, as posts_ has one for A and B
      // from the start; without it the comparison would fail on an empty channel.
      auto& found = posts[channel];
      for (const auto& post : stored) found[{post.timePosted, post.externalId}] = post.isNew;
      for (const auto& [key, isNew] : expected) newPosts += isNew;
    }
    ASSERT_EQ(posts, posts_);
    std::map<int, std::map<Key, bool>> notifications;
    std::vector<ChannelNotification> stored;
    ASSERT_TRUE(ChannelNotification::loadAll({.db = db_}, stored));
    for (const auto& notification : stored) {
      notifications[notification.type][{notification.lastModifiedTime,
                                        notification.channelExternalId}] = !notification.read;
      unread += !notification.read;
    }
    // Types whose notifications were all removed still have an empty map here, while the rows read
    // back give no entry for them.
    std::erase_if(notifications_, [](const auto& type) { return type.second.empty(); });
    ASSERT_EQ(notifications, notifications_);
    std::vector<ChannelComment> answers;
    ASSERT_TRUE(ChannelComment::loadPage(db_, "A", "p", "c", std::nullopt, true, 99, answers));
    std::map<Key, bool> found;
    for (const auto& answer : answers) {
      found[{answer.fields.timePosted, answer.fields.externalId}] = true;
    }
    ASSERT_EQ(found, answers_);

    ASSERT_EQ(ChannelPost::newChannelUpdateCount(db_), newPosts);
    ASSERT_EQ(ProfileEventFlags::count(db_, ProfileEventFlags::ChannelNotification), unread);
  }

 private:
  using Key = std::pair<std::uint64_t, std::string>;
  static constexpr std::uint32_t limit = 6;

  unsigned pick(unsigned count) { return random_() % count; }
  std::string pickChannel() { return pick(2) ? "A" : "B"; }

  void subscribe(const std::string& channel) {
    Channel(db_, false, {.status = Channel::Status::Created, .isSubscriber = true},
            ChannelData::Fields{.externalId = channel});
  }

  void storePost() {
    const auto channel = pickChannel();
    // The channel is part of the id, so A and B share no post, and with 20 ids one is often stored
    // again.
    const auto id = channel + std::to_string(pick(20));
    const Key key(pick(10), id);
    ChannelPost::Fields fields(channel, id, key.first);
    fields.isNew = pick(3) > 0;
    const bool limited = pick(4);
    ChannelPost::Removed removed;
    ChannelPost(db_, fields, limited ? std::optional(limit) : std::nullopt, removed);

    auto& posts = posts_[channel];
    // A post stored again moves to its new time but keeps its old mark: (4,A3) that was seen,
    // stored as new at 8, becomes (8,A3) and is still seen.
    bool isNew = *fields.isNew;
    std::erase_if(posts, [&](const auto& post) {
      if (post.first.second == id) isNew = post.second;
      return post.first.second == id;
    });
    posts[key] = isNew;
    std::set<std::string> ids;
    for (const auto& element : removed) ids.insert(parseSequence(element.value)->externalId);
    // An unlimited store removes nothing, so a later limited one may have to remove several. The
    // post just stored can be among them: next to six posts of time 5, one of time 2 goes at once
    // and must be reported.
    EXPECT_EQ(ids, limited ? keepNewest(posts, limit) : std::set<std::string>());
  }

  void storeAnswer() {
    const Key key(pick(10), "a" + std::to_string(pick(20)));
    ChannelComment::Fields fields(ChannelExternalUri("A"), key.second, key.first, "c", 1);
    fields.postExternalId = "p";
    ChannelComment(db_, fields, limit);
    std::erase_if(answers_, [&](const auto& answer) { return answer.first.second == key.second; });
    answers_[key] = true;
    keepNewest(answers_, limit);
  }

  void notify() {
    const auto channel = pickChannel();
    const auto post = makeSequence(1, "p");
    const auto time = ++time_;
    auto type = ChannelNotification::Type::FavoriteChannelPost;
    if (pick(2)) {
      ChannelNotification(db_, channel, post, limit, time);
    } else {
      type = ChannelNotification::Type::CommentOnPost;
      const ChannelComment::Fields comment(ChannelExternalUri(channel), "c", 1);
      ChannelNotification(db_, channel, post, comment, limit, time);
    }
    notifications_[type][{time, channel}] = true;
    // The limit holds per type over both channels, so a notification of A can push out one of B.
    keepNewest(notifications_[type], limit);
  }

  void see() {
    if (pick(2)) {
      const auto channel = pickChannel();
      const bool isNew = pick(2);
      EXPECT_TRUE(ChannelPost::setIsNewForChannel(db_, channel, isNew));
      for (auto& [key, value] : posts_[channel]) value = isNew;
      return;
    }
    // The bound need not be a post that exists. Time goes first, then the id as text: (4,B2) takes
    // in times 0 to 3 of both channels and, at time 4, A9 and B10 but not B3.
    const Key last(pick(10), pickChannel() + std::to_string(pick(20)));
    std::vector<ChannelPost::Fields> changed;
    EXPECT_TRUE(ChannelPost::clearIsNewUpTo(db_, {last.first, last.second}, changed));
    std::size_t count = 0;
    for (auto& [channel, posts] : posts_) {
      for (auto& [key, isNew] : posts) {
        if (key <= last && isNew) {
          isNew = false;
          ++count;
        }
      }
    }
    EXPECT_EQ(changed.size(), count);
  }

  void markRead() {
    // min() keeps the unsigned subtraction from wrapping: with time_ at 3 and 11 drawn, until is
    // 0, which is before the first notification, at time 1.
    const auto until = time_ - std::min<std::uint64_t>(time_, pick(2 * limit));
    std::vector<ChannelNotification::Changes> changes;
    EXPECT_TRUE(ChannelNotification::markReadUpTo(db_, until, changes));
    for (auto& [type, notifications] : notifications_) {
      // &= can turn unread into read but not back, so what was read stays so, and a time equal to
      // until counts as read.
      for (auto& [key, isUnread] : notifications) isUnread &= key.first > until;
    }
  }

  void removeSomething() {
    const auto channel = pickChannel();
    if (pick(2)) {
      const auto id = channel + std::to_string(pick(20));
      EXPECT_TRUE(ChannelPost::remove(db_, id));
      std::erase_if(posts_[channel], [&](const auto& post) { return post.first.second == id; });
    } else {
      std::vector<kmxds::Emittable> ids;
      const auto type = ChannelNotification::Type::CommentOnPost;
      EXPECT_TRUE(ChannelNotification::removeMatching(db_, ids, channel, {type}));
      std::erase_if(notifications_[type],
                    [&](const auto& notification) { return notification.first.second == channel; });
    }
  }

  void resubscribe() {
    const auto channel = pickChannel();
    {
      // No commit follows, so the end of the block undoes the removal, and check() must run before
      // the maps change to see the rows and counters back.
      const yul::db::Transaction undone(db_->database());
      EXPECT_TRUE(Channel::remove(db_, Channel::getId(db_, channel)));
    }
    check();
    EXPECT_TRUE(Channel::remove(db_, Channel::getId(db_, channel)));
    subscribe(channel);
    posts_[channel].clear();
    if (channel == "A") answers_.clear();
    for (auto& [type, notifications] : notifications_) {
      std::erase_if(notifications, [&](const auto& one) { return one.first.second == channel; });
    }
  }

  testing_support::TestDb db_;
  std::mt19937 random_;
  std::uint64_t time_ = 0;
  std::map<std::string, std::map<Key, bool>> posts_{{"A", {}}, {"B", {}}};  // by channel: new?
  std::map<int, std::map<Key, bool>> notifications_;                        // by type: unread?
  std::map<Key, bool> answers_;                                             // to one comment
};

TEST(ChannelStore, KeepsCountsAndLimits) {
  for (unsigned seed = 0; seed < 5; ++seed) {
    Model model(seed);
    for (int step = 0; step < 400; ++step) {
      SCOPED_TRACE("seed " + std::to_string(seed) + " step " + std::to_string(step));
      model.step();
      model.check();
      // A failed ASSERT_* returns from check() but not from here, so without this the remaining
      // steps would run on with store and maps apart.
      if (testing::Test::HasFailure()) return;
    }
  }
}

}  // namespace
}  // namespace kmx::channels::data
