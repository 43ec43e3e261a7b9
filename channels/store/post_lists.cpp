// Loads posts, and does what concerns many of them.

#include <algorithm>

#include "channels/store/channel_data.h"
#include "channels/store/post.h"
#include "ports/ui/list_message.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelPost";

// prv_read takes these 20 columns by position, so both lists must change together;
// ActiveConversationsCount comes near the end in both, unlike in the struct. A post without a
// ChannelData row is dropped by the join.
constexpr Sql baseSelect =
    "select P.ChannelPostId, P.ExternalId, P.ChannelDataId, D.ExternalId, P.Title, P.Content,"
    " P.ImageUrl, P.TimePosted, P.TimeUpdated, P.LikeCount, P.ReadCount, P.CommentCount, P.IsNew,"
    " P.IsRead, P.IsLiked, P.IsFlagged, P.FlagIgnoredByOwner, P.FlagCount,"
    " P.ActiveConversationsCount, P.StatsRefreshTimestamp from ChannelPosts P"
    " join ChannelData D on P.ChannelDataId = D.ChannelDataId";

}  // namespace

void ChannelPost::prv_read(Query& row) {
  row >> id >> externalId >> channelDataId >> channelExternalId >> title >> content >> imageJson >>
      timePosted >> timeUpdated >> likeCount >> readCount >> commentCount >> isNew >> isRead >>
      isLiked >> isFlagged >> flagIgnoredByOwner >> flagCount >> activeConversationsCount >>
      statsRefreshTimestamp;
  // Not a column: built from two values just read, so it must come after them. Time 42 and id p1
  // give "000000000000042 p1"; the padding makes sequences sort as text the way (TimePosted,
  // ExternalId) does.
  sequence = makeSequence(timePosted, externalId);
}

ChannelPost::ChannelPost(MasterDb& db, std::int64_t id) {
  Query row(db, baseSelect + " where P.ChannelPostId = @id");
  if (!row.bind("@id", id).next()) throw not_found("No ChannelPost with id=" + std::to_string(id));
  prv_read(row);
}

ChannelPost::ChannelPost(MasterDb& db, const std::string& externalId) {
  Query row(db, baseSelect + " where P.ExternalId = @externalId");
  if (!row.bind("@externalId", externalId).next()) {
    throw not_found("No ChannelPost with externalId=" + externalId);
  }
  prv_read(row);
}

// The id breaks ties of time: with p4 and p5 both at time 2, p5 is the newest. loadRange,
// latestSequence and enforceCacheLimit sort by the same pair, so they agree on what is newest.
ChannelPost::ChannelPost(MasterDb& db, const ChannelExternalUri& channel) {
  Query row(db, baseSelect +
                    " where D.ExternalId = @externalId"
                    " order by P.TimePosted desc, P.ExternalId desc limit 1");
  if (!row.bind("@externalId", channel.value()).next()) {
    throw not_found("No ChannelPost with channelId=" + channel.value());
  }
  prv_read(row);
}

bool ChannelPost::loadRange(MasterDb& db, const std::string& channelExternalId,
                            const std::optional<PostKey>& from, bool ascending, std::uint64_t limit,
                            std::vector<ChannelPost>& posts, kmxds::SendArgs* args) {
  posts.clear();
  return succeeds(className, ": Error retrieving ChannelPosts: ", [&] {
    auto sql = baseSelect + " where D.ExternalId = @channelExternalId";
    // Compares time and id as one pair, the place included. Descending from (2, "p4") gives p4
    // itself, then p3 at time 1, but not p5, whose id is greater at the same time. Time alone
    // couldn't tell where a page ended among posts that share one.
    if (from) {
      sql += ascending ? Sql(" and (P.TimePosted, P.ExternalId) >= (@timestamp, @id)")
                       : Sql(" and (P.TimePosted, P.ExternalId) <= (@timestamp, @id)");
    }
    sql += ascending ? Sql(" order by P.TimePosted, P.ExternalId limit @limit")
                     : Sql(" order by P.TimePosted desc, P.ExternalId desc limit @limit");
    Query rows(db, sql);
    rows.bind("@channelExternalId", channelExternalId).bind("@limit", limit);
    // These names are in the SQL only when there is a place. The loop below makes the empty post
    // here and moves it in, because the vector can't call the private default constructor.
    if (from) rows.bind("@timestamp", from->timePosted).bind("@id", from->externalId);
    while (rows.next()) posts.emplace_back(ChannelPost()).prv_read(rows);
    if (args && !posts.empty()) {
      // Ascending and descending pages have the lowest sequence at opposite ends, so it is looked
      // for, not taken from the front. An empty page leaves the arguments as they were.
      const auto [first, last] =
          std::minmax_element(posts.begin(), posts.end(),
                              [](const auto& a, const auto& b) { return a.sequence < b.sequence; });
      args->minId = first->sequence;
      args->maxId = last->sequence;
    }
    YUL_LOG(6) << className << ": Returning " << posts.size() << " cached ChannelPosts";
  });
}

bool ChannelPost::loadRecent(const ListRequest& request, std::vector<ChannelPost>& posts,
                             std::uint32_t limit) {
  posts.clear();
  return succeeds(className, ": Error retrieving RecentChannelPosts:", [&] {
    // Channels shares its key with ChannelData, which lets the join reach HideUpdate; a post whose
    // channel has no Channels row is left out too.
    Query rows(request.db, baseSelect +
                               " join Channels C on D.ChannelDataId = C.ChannelId"
                               " where C.HideUpdate = 0 order by P.TimePosted desc limit @limit");
    rows.bind("@limit", std::int64_t{limit});
    while (rows.next()) posts.emplace_back(ChannelPost()).prv_read(rows);
    YUL_LOG(6) << className << ": Returning " << posts.size() << " RecentChannelPosts";
  });
}

bool ChannelPost::loadSequences(MasterDb& db, const std::string& channelExternalId,
                                std::vector<std::pair<std::string, std::string>>& sequences) {
  sequences.clear();
  return succeeds(className, ": Error retrieving ChannelPosts: ", [&] {
    // Unsorted, so callers can't rely on an order; the time is read just to build the sequence.
    Query rows(db,
               "select P.ExternalId, P.TimePosted from ChannelPosts P"
               " join ChannelData D on P.ChannelDataId = D.ChannelDataId"
               " where D.ExternalId = @channelExternalId");
    rows.bind("@channelExternalId", channelExternalId);
    while (rows.next()) {
      PostKey key;
      rows >> key.externalId >> key.timePosted;
      sequences.emplace_back(key.externalId, makeSequence(key.timePosted, key.externalId));
    }
  });
}

std::optional<std::string> ChannelPost::latestSequence(MasterDb& db,
                                                       const std::string& channelExternalId) {
  std::optional<std::string> sequence;
  // The outcome is ignored: a failed query and a channel without posts both give an empty result.
  succeeds(className, ": Can't query posts for channelId=" + channelExternalId + ": ", [&] {
    Query row(db,
              "select P.TimePosted, P.ExternalId from ChannelPosts P"
              " join ChannelData D on D.ChannelDataId = P.ChannelDataId"
              " where D.ExternalId = @externalId"
              " order by P.TimePosted desc, P.ExternalId desc limit 1");
    if (!row.bind("@externalId", channelExternalId).next()) return;
    PostKey key;
    row >> key.timePosted >> key.externalId;
    sequence = makeSequence(key.timePosted, key.externalId);
  });
  return sequence;
}

bool ChannelPost::enforceCacheLimit(MasterDb& db, std::int64_t channelDataId,
                                    std::uint32_t maxCount, Removed& removed) {
  const auto text = ": Error removing channel posts older than the top " +
                    std::to_string(maxCount) +
                    " for channel rowId=" + std::to_string(channelDataId) + ": ";
  return succeeds(
      className, text,
      [&] {
        db::Transaction transaction(db);
        std::vector<PostKey> old;
        {
          // Skips the newest maxCount rows and takes the rest; SQLite wants a limit before an
          // offset, and -1 means none. With 3 and posts p1 to p5 at times 0, 1, 1, 2, 2 it skips
          // p5, p4 and p3 and yields p2, then p1. A maxCount of 0 yields all.
          Query rows(db,
                     "select TimePosted, ExternalId from ChannelPosts"
                     " where ChannelDataId = @channelDataId"
                     " order by TimePosted desc, ExternalId desc limit -1 offset @maxCount");
          rows.bind("@channelDataId", channelDataId).bind("@maxCount", std::int64_t{maxCount});
          while (rows.next()) {
            auto& key = old.emplace_back();
            rows >> key.timePosted >> key.externalId;
          }
        }
        // Runs after the select is closed but in the same transaction, so a delete that fails
        // takes the earlier ones back with it.
        for (const auto& key : old) {
          Query(db, "delete from ChannelPosts where ExternalId = @externalId")
              .bind("@externalId", key.externalId)
              .run();
        }
        transaction.commit();
        // Told only after the commit, so that no post is reported gone that a failed delete has
        // kept.
        for (const auto& key : old) {
          removed.emplace_back("id", makeSequence(key.timePosted, key.externalId));
        }
      },
      3);
}

bool ChannelPost::enforceCacheLimit(MasterDb& db, const std::string& channelExternalId,
                                    std::uint32_t maxCount, Removed& removed) {
  // Gets its value in the first step; && skips the second when the channel isn't found, so it is
  // never read unset and `removed` stays as it was.
  std::int64_t id;
  return succeeds(
             className,
             ": Can't find channel with channelId=" + channelExternalId +
                 "; fail to enforce max cache limit: ",
             [&] { id = ChannelData::getId(db, channelExternalId); }, 3) &&
         enforceCacheLimit(db, id, maxCount, removed);
}

bool ChannelPost::setIsNewForChannel(MasterDb& db, const std::string& channelExternalId,
                                     bool isNew) {
  const auto text =
      ": Error setting isNew flags for channel posts with channel id=" + channelExternalId +
      " to value=" + (isNew ? "1: " : "0: ");
  return succeeds(className, text, [&] {
    // Rows that have the value already are left alone. An unknown channel makes the subquery null,
    // which matches no row and is no error.
    Query(db,
          "update ChannelPosts set IsNew = @newValue where IsNew != @newValue and ChannelDataId ="
          " (select ChannelDataId from ChannelData where ExternalId = @channelExternalId)")
        .bind("@newValue", isNew)
        .bind("@channelExternalId", channelExternalId)
        .run();
  });
}

bool ChannelPost::clearIsNewUpTo(MasterDb& db, const PostKey& last, std::vector<Fields>& changed) {
  changed.clear();
  const auto text = ": Error clearing isNew flags for channel posts with timePosted <=" +
                    std::to_string(last.timePosted) + " and externalId <=" + last.externalId + ": ";
  return succeeds(className, text, [&] {
    db::Transaction transaction(db);
    {
      // Selects what the update below will change, with the same condition and in the same
      // transaction, so `changed` names just those posts. Up to (2, "a2") that is a1, b1 and a2,
      // while b2 at the same time stays new.
      Query rows(db,
                 "select D.ExternalId, P.ExternalId, P.TimePosted from ChannelPosts P"
                 " join ChannelData D on D.ChannelDataId = P.ChannelDataId"
                 " where (P.TimePosted, P.ExternalId) <= (@timePosted, @externalId)"
                 " and P.IsNew = 1");
      rows.bind("@timePosted", last.timePosted).bind("@externalId", last.externalId);
      while (rows.next()) {
        std::string channel, post;
        std::uint64_t timePosted;
        rows >> channel >> post >> timePosted;
        changed.emplace_back(std::move(channel), std::move(post), timePosted).isNew = false;
      }
    }
    if (!changed.empty()) {
      Query(db,
            "update ChannelPosts set IsNew = 0"
            " where (TimePosted, ExternalId) <= (@timePosted, @externalId) and IsNew = 1")
          .bind("@timePosted", last.timePosted)
          .bind("@externalId", last.externalId)
          .run();
    }
    transaction.commit();
  });
}

}  // namespace kmx::channels::data
