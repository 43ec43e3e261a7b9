#include "ads/data/tag_request.h"

#include "ads/data/ads_db.h"

namespace kmxads::data {
namespace {

constexpr std::string_view className = "kmxads::data::TagRequest";
constexpr Sql baseSelect =
    "select TagRequestId, Tag, TagId, OpportunityId, ImpressionId, ChannelId, Content, "
    "TrackingUrls, UpdateTime, RetryCount, IsBatchAllowed, BatchId from TagRequests";

// Of the waiting tags that meet the condition, in which the value is "@value".
TagRequest::Batch claim(AdsDb& db, Sql condition, const auto& value, std::uint32_t limit,
                        std::int64_t now, const std::string& failure) {
  const SqlText waiting =
      " from TagRequests where IsBatchAllowed = 1 and BatchId is null and " + condition;
  OptionalText batchId;
  const bool claimed = succeeds(className, failure, [&] {
    batchId = Query(db, Sql("select cast(min(TagRequestId) as text)") + waiting)
                  .bind("@value", value)
                  .template value<OptionalText>();
    if (!batchId) return;
    Query(db, Sql("update TagRequests set BatchId = @batchId, UpdateTime = @now "
                  "where TagRequestId in (select TagRequestId") +
                  waiting + " order by TagRequestId limit @limit)")
        .bind("@batchId", batchId)
        .bind("@now", now)
        .bind("@value", value)
        .bind("@limit", limit)
        .run();
  });
  return claimed && batchId ? TagRequest::loadBatch(db, *batchId) : TagRequest::Batch();
}

void markResent(AdsDb& db, Sql column, const auto& id, std::int64_t now) {
  succeeds(className, ": Error updating as resent: ", [&] {
    Query(db, "update TagRequests set UpdateTime = @now, RetryCount = RetryCount + 1 where " +
                  column + " = @id")
        .bind("@now", now)
        .bind("@id", id)
        .run();
  });
}

}  // namespace

TagRequest::TagRequest(AdsDb& db, Tag report, bool isBatchAllowed, std::int64_t now)
    : Tag(std::move(report)), updateTime(now), isBatchAllowed(isBatchAllowed) {
  id = Insert(db, "TagRequests")
           .put("Tag", tag)
           .put("TagId", tagId)
           .put("OpportunityId", opportunityId)
           .put("ImpressionId", impressionId)
           .put("ChannelId", parent)
           .put("Content", content)
           .put("TrackingUrls", trackingUrls)
           .put("UpdateTime", updateTime)
           .put("RetryCount", retryCount)
           .put("IsBatchAllowed", isBatchAllowed)
           .run();
}

TagRequest::Batch TagRequest::prv_readAll(Query& rows) {
  Batch requests;
  while (rows.next()) {
    TagRequest& r = requests.emplace_back(TagRequest());
    rows >> r.id >> r.tag >> r.tagId >> r.opportunityId >> r.impressionId >> r.parent >>
        r.content >> r.trackingUrls >> r.updateTime >> r.retryCount >> r.isBatchAllowed >>
        r.batchId;
  }
  return requests;
}

TagRequest::TagRequest(AdsDb& db, std::int64_t wanted) {
  auto found = prv_readAll(Query(db, baseSelect + " where TagRequestId = @id").bind("@id", wanted));
  if (found.empty()) throw not_found("TagRequest id=" + std::to_string(wanted) + " not found");
  *this = std::move(found.front());
}

std::uint64_t TagRequest::count(AdsDb& db) {
  return Query(db, "select count(*) from TagRequests").value<std::uint64_t>();
}

bool TagRequest::remove(AdsDb& db, std::int64_t id) {
  return succeeds(className, ": Error removing id=" + std::to_string(id) + ": ", [&] {
    Query(db, "delete from TagRequests where TagRequestId = @id").bind("@id", id).run();
  });
}

static_assert(longestWait == 172800);  // in the texts below

std::optional<TagRequest> TagRequest::next(AdsDb& db, std::int64_t sentBefore) {
  std::optional<TagRequest> due;
  succeeds(className, ": Error querying next record: ", [&] {
    Query rows(db, baseSelect +
                       " where (UpdateTime < @time or UpdateTime > @time + 172800) and "
                       "(IsBatchAllowed = 0 or BatchId is not null) "
                       "order by Tag not in ('RENDER', 'SERVE', 'OFFER'), UpdateTime limit 1");
    for (auto& request : prv_readAll(rows.bind("@time", sentBefore))) due = std::move(request);
  });
  return due;
}

void TagRequest::updateAsResent(AdsDb& db, std::int64_t id, std::int64_t now) {
  markResent(db, "TagRequestId", id, now);
}

TagRequest::Batch TagRequest::loadBatch(AdsDb& db, const std::string& batchId) {
  Batch batch;
  succeeds(className, ": Error loading tag requests for batchId=" + batchId + ":", [&] {
    Query rows(db, baseSelect + " where BatchId = @batchId");
    batch = prv_readAll(rows.bind("@batchId", batchId));
  });
  return batch;
}

TagRequest::Batch TagRequest::claimBatchByAge(AdsDb& db, std::chrono::seconds age,
                                              std::uint32_t limit, std::int64_t now) {
  return claim(db, "(UpdateTime <= @value or UpdateTime > @value + 172800)", now - age.count(),
               limit, now,
               ": Error loading or updating pending batch tag requests with age older than " +
                   std::to_string(age.count()) + " seconds:");
}

TagRequest::Batch TagRequest::claimBatchForOpportunity(AdsDb& db, const std::string& opportunityId,
                                                       std::uint32_t limit, std::int64_t now) {
  return claim(db, "OpportunityId = @value", opportunityId, limit, now,
               ": Error loading or updating pending batch tag requests for opportunityId=" +
                   opportunityId + ":");
}

void TagRequest::updateBatchAsResent(AdsDb& db, const std::string& batchId, std::int64_t now) {
  markResent(db, "BatchId", batchId, now);
}

std::ostream& operator<<(std::ostream& out, const TagRequest& request) {
  return out << className << "[id=" << request.id << " tagId=" << request.tagId << ']';
}

}  // namespace kmxads::data
