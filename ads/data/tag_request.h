#pragma once

#include <iosfwd>

#include "ads/data/record.h"

namespace kmxads::data {

// A report for the tag service.
struct Tag {
  std::string tag;  // such as "RENDER"
  std::string tagId;
  OptionalText opportunityId = {}, impressionId = {};
  OptionalText parent = {};        // a channel, or the name of a placement
  std::string content = {};        // JSON
  OptionalText trackingUrls = {};  // JSON
};

// A tag in the queue, until the service has accepted it. It is sent by itself, or it waits for a
// batch, and is sent with that from then on.
struct TagRequest : Tag {
  TagRequest(AdsDb& db, Tag tag, bool isBatchAllowed, std::int64_t now);  // a new one
  TagRequest(AdsDb& db, std::int64_t id);
  static std::uint64_t count(AdsDb& db);
  static bool remove(AdsDb& db, std::int64_t id);

  // The one to send again, of those that were last sent before that time: the oldest, but first of
  // all those that are paid for. None after an error, too.
  static std::optional<TagRequest> next(AdsDb& db, std::int64_t sentBefore);
  static void updateAsResent(AdsDb& db, std::int64_t id, std::int64_t now);

  // Batches are empty after an error. A claim makes a new one of the first tags that wait.
  using Batch = std::vector<TagRequest>;
  static Batch loadBatch(AdsDb& db, const std::string& batchId);
  static Batch claimBatchByAge(AdsDb& db, std::chrono::seconds age, std::uint32_t limit,
                               std::int64_t now);
  static Batch claimBatchForOpportunity(AdsDb& db, const std::string& opportunityId,
                                        std::uint32_t limit, std::int64_t now);
  static void updateBatchAsResent(AdsDb& db, const std::string& batchId, std::int64_t now);

  std::int64_t id = 0;
  std::int64_t updateTime = 0;  // when it was stored, or last sent
  std::int32_t retryCount = 0;
  bool isBatchAllowed = false;
  OptionalText batchId;  // the id of the batch's first tag

 private:
  TagRequest() = default;
  static Batch prv_readAll(yul::db::Query& rows);
};

std::ostream& operator<<(std::ostream& out, const TagRequest& request);

}  // namespace kmxads::data
