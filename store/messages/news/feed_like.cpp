/*
 * Lists likes from FeedsLikes, newest first, either of one recent update or across the whole
 * table, and writes a like as JSON.
 */
#include "store/messages/news/feed_like.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

bool FeedLike::loadMatching(const ListRequest& request, std::vector<FeedLike>& likes) {
  likes.clear();
  const auto updateId = request.criteria
                            ? request.criteria->getOptionalInt64FromString("recentUpdateId")
                            : std::nullopt;
  const auto newest =
      request.criteria ? request.criteria->getOptionalUint32("newest") : std::nullopt;
  // Thrown outside succeeds, so it reaches the caller as an exception. Either criterion is enough;
  // with both, newest limits the likes of that update.
  if (!updateId && !newest) {
    throw yul::json::parser::exception("criteria may not be empty");
  }
  return succeeds("kmx::data::FeedLike", ": Error retrieving likes: ", [&] {
    Query rows(request.db,
               updateId ? Sql("select RecentUpdateId, UserId, Timestamp from FeedsLikes"
                              " where RecentUpdateId = @id order by Timestamp desc limit @limit")
                        : Sql("select RecentUpdateId, UserId, Timestamp from FeedsLikes"
                              " order by Timestamp desc limit @limit"));
    if (updateId) rows.bind("@id", *updateId);
    // The limit is at most 1000, which is also the default: 20 stays 20, 5000 becomes 1000.
    rows.bind("@limit", std::min(newest.value_or(1000), 1000u));
    while (rows.next()) {
      auto& like = likes.emplace_back();
      std::int64_t userId;
      rows >> like.recentUpdateId >> userId >> like.timestamp;
      // The table holds the bare user id; it is wrapped as a uri for the element.
      like.user = UserUri(userId);
    }
  });
}

void FeedLike::toJson(JsonWriter& element) const {
  element.add("recentUpdateId", recentUpdateId)
      .add("userUri", user.text())
      .add("timestamp", timestamp);
}

}  // namespace kmx::data
