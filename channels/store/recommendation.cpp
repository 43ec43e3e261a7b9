/*
 * Keeps two short tables of the master database, one of recommended channels and one of searches
 * for channels. In both, a constructor that gets new content writes a row and then prunes the
 * table, while one that gets just a key reads a row or throws not_found. The row id stands for
 * age: pruning counts the highest ids as the newest and doesn't look at the timestamp. After
 * recommendations are deleted, ChannelData looks for channels that have lost their last reference,
 * and the caller is told of them. Deletions and lists report errors by returning false.
 */
#include "channels/store/recommendation.h"

#include "channels/store/channel_data.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;

namespace {
constexpr std::string_view className = "kmx::channels::data::ChannelRecommendation";
}

ChannelRecommendation::ChannelRecommendation(MasterDb& db, const std::string& channelExternalId,
                                             std::uint32_t max,
                                             std::vector<ChannelExternalUri>& removed,
                                             const std::string& keepId)
    : channelExternalId(channelExternalId), timestamp(kmx::data::now()), uri(channelExternalId) {
  id = Insert(db, "ChannelRecommendations")
           .orReplace()
           .put("ChannelExternalId", channelExternalId)
           .put("Timestamp", timestamp)
           .run();
  YUL_LOG(5) << className << ": Channel Recommendation created with id=" << id
             << " channelId=" << channelExternalId;
  // Has to follow the insert: the new row counts as one of the `max` newest, unless it belongs to
  // `keepId`.
  trim(db, max, removed, keepId);
}

ChannelRecommendation::ChannelRecommendation(MasterDb& db, const std::string& channelExternalId)
    : channelExternalId(channelExternalId), uri(channelExternalId) {
  Query row(db,
            "select ChannelRecommendationId, Timestamp from ChannelRecommendations"
            " where ChannelExternalId = @externalChannelId");
  if (!row.bind("@externalChannelId", channelExternalId).next()) {
    throw not_found("No ChannelRecommendation with channelId=" + channelExternalId);
  }
  // Reads in the order of the select list, so the two must change together.
  row >> id >> timestamp;
}

bool ChannelRecommendation::exists(MasterDb& db, const std::string& channelExternalId) {
  return Query(db,
               "select 1 from ChannelRecommendations where ChannelExternalId = @externalChannelId")
      .bind("@externalChannelId", channelExternalId)
      .next();
}

// The innermost query takes the ids of the `max` newest rows, leaving out that of `keepId`; the
// smallest of them is the border, and rows below it go. With ids 1 to 5, `keepId` at 2 and `max` 2
// it finds 5 and 4, so 1 and 3 are deleted and 2 stays. If there are fewer rows than `max`, the
// border is the oldest row and no row lies below it.
bool ChannelRecommendation::trim(MasterDb& db, std::uint32_t max,
                                 std::vector<ChannelExternalUri>& removed,
                                 const std::string& keepId) {
  const auto text =
      ": Error removing channel recommendations older than the top " + std::to_string(max) + ": ";
  return succeeds(
      className, text,
      [&] {
        // With a maximum of 0 there is no smallest id, and nothing goes.
        if (Query(db,
                  "delete from ChannelRecommendations where ChannelExternalId != @excludeId"
                  " and ChannelRecommendationId < (select min(ChannelRecommendationId) from"
                  " (select ChannelRecommendationId from ChannelRecommendations"
                  " where ChannelExternalId != @excludeId"
                  " order by ChannelRecommendationId desc limit @max))")
                .bind("@excludeId", keepId)
                .bind("@max", std::int64_t{max})
                .run()) {
          // Comes after the deletion, because a row that is still there would count as a reference
          // to its channel. If the deletion reports 0, no channel can have lost one here.
          ChannelData::removeUnreferenced(db, removed);
        }
      },
      3);
}

bool ChannelRecommendation::remove(MasterDb& db, const std::string& channelExternalId,
                                   std::optional<ChannelExternalUri>& removed) {
  const auto text =
      ": Can't remove ChannelRecommendation for channelId=" + channelExternalId + ": ";
  return succeeds(
      className, text,
      [&] {
        // The row goes first, as it is itself a reference to the channel. A channel without a
        // recommendation is no error, and is still checked below.
        Query(db, "delete from ChannelRecommendations where ChannelExternalId = @externalChannelId")
            .bind("@externalChannelId", channelExternalId)
            .run();
        ChannelData::removeIfUnreferenced(db, channelExternalId, removed);
      },
      6);
}

bool ChannelRecommendation::loadAll(const ListRequest& request,
                                    std::vector<ChannelRecommendation>& recommendations,
                                    const std::optional<std::string>& skipId) {
  recommendations.clear();
  return succeeds(className, ": Error retrieving ChannelRecommendations: ", [&] {
    Query rows(request.db,
               "select ChannelExternalId, ChannelRecommendationId, Timestamp"
               " from ChannelRecommendations");
    while (rows.next()) {
      ChannelRecommendation found;
      rows >> found.channelExternalId >> found.id >> found.timestamp;
      // An unset `skipId` equals no string, so every row is kept then.
      if (found.channelExternalId == skipId) continue;
      found.uri = ChannelExternalUri(found.channelExternalId);
      recommendations.push_back(std::move(found));
    }
  });
}

void ChannelRecommendation::toJson(JsonWriter& element) const {
  element.add("uri", uri.text()).addQuoted("timestamp", timestamp);
}

ChannelSearchQuery::ChannelSearchQuery(const ListRequest& request, const JsonReader& element)
    : searchId(element.get("searchId").asString()), query(element.get("query").asString()) {
  // Refused before the transaction begins, so an empty query leaves the table as it was.
  if (query.empty()) throw yul::json::parser::exception("Empty query is not allowed");
  db::Transaction transaction(request.db);
  Insert(request.db, "ChannelSearchQuery").put("SearchId", searchId).put("Query", query).run();
  succeeds(
      "kmx::channels::data::ChannelSearchQuery",
      ": Error removing ChannelSearchQuery older than the top 50: ",
      [&] {
        // SQLite takes an offset only together with a limit, and -1 means no limit. The newest 50
        // are passed over and the rest is deleted: of ids 1 to 53, those are 3, 2 and 1.
        Query(request.db,
              "delete from ChannelSearchQuery where ChannelSearchQueryId in"
              " (select ChannelSearchQueryId from ChannelSearchQuery"
              " order by ChannelSearchQueryId desc limit -1 offset 50)")
            .run();
      },
      3);
  transaction.commit();
}

ChannelSearchQuery::ChannelSearchQuery(MasterDb& db, const std::string& searchId) {
  Query row(db, "select SearchId, Query from ChannelSearchQuery where SearchId = @searchId");
  if (!row.bind("@searchId", searchId).next()) {
    throw not_found("No ChannelSearchQuery with searchId=" + searchId);
  }
  // The parameter hides the member of the same name, hence `this->`.
  row >> this->searchId >> query;
}

bool ChannelSearchQuery::loadAll(const ListRequest& request,
                                 std::vector<ChannelSearchQuery>& queries) {
  queries.clear();
  return succeeds("kmx::channels::data::ChannelSearchQuery::loadAll",
                  ": Error retrieving ChannelSearchQuery: ", [&] {
                    Query rows(request.db, "select SearchId, Query from ChannelSearchQuery");
                    while (rows.next()) {
                      // The default constructor is private, so the vector can't call it; a
                      // temporary is made here and moved in. The reference holds only until the
                      // next emplace_back.
                      auto& found = queries.emplace_back(ChannelSearchQuery());
                      rows >> found.searchId >> found.query;
                    }
                  });
}

void ChannelSearchQuery::toJson(JsonWriter& element) const {
  element.add("searchId", searchId).add("query", query);
}

}  // namespace kmx::channels::data
