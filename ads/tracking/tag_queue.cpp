/*
 * Records each tag as a TagRequest and sends it alone or in a batch. The row's ID travels with the
 * tag and leads the answer back to the row, which is removed on success and otherwise kept for
 * another try. Accepted tags call prv_sendNext(), which resends one due tag or batch, so a working
 * connection drains the backlog.
 */
#include "ads/tracking/tag_queue.h"

#include "runtime/log/log.h"

namespace kmxads::ads {
namespace {

using Status = yul::pavane::TagClient::Status;

constexpr auto name = "kmxads::ads::TagClient";
constexpr std::uint32_t maxRequestItems = 50;
constexpr std::chrono::seconds batchAge(300);
// With the first try this makes six: a failure drops the tag once its retryCount has reached 5.
constexpr std::int32_t maxRetries = 5;

// The ID must be the row's number in decimal, since prv_onBatchResponse() looks results up by that
// text.
yul::pavane::TagClient::TagDetail detailOf(const data::TagRequest& request) {
  return {.id = std::to_string(request.id),
          .path = request.tag,
          .tag = request.tagId,
          .parentIds = request.parent ? std::vector{*request.parent} : std::vector<std::string>(),
          .content = request.content,
          .contentIsJson = true,
          .trackingUrls = request.trackingUrls,
          .impressionId = request.impressionId,
          .oppId = request.opportunityId};
}

}  // namespace

TagQueue::TagQueue(Ads& engine, const Ads::Neighbours& core)
    : db_(engine.db),
      options_(engine.options),
      client_(core.http, core.crypto, engine.clientHeader, options_.tag, core.tagToken,
              yul::pavane::ClientHeader::Kind::Tag, maxRequestItems) {}

void TagQueue::recordAndSend(const data::Tag& tag) {
  const bool canWait = tag.tag == "REQUEST" || tag.tag == "RQ_SUCCESS" || tag.tag.ends_with("_ERR");
  // An insertion may be dropped like the tags that can wait, but it is never held for a batch.
  const bool isLowPriority = canWait || tag.tag == "INSERT";
  const std::string what = "TagRequest[tag=" + tag.tag + ", placementId=" + tag.tagId;
  succeeds(name, ": Failed to record and send " + what + ": ", [&] {
    // The limit is inclusive: with a threshold of 100, a low-priority tag is dropped when 100 are
    // already stored.
    if (isLowPriority && TagRequest::count(db_) >= options_.lowPriorityTagThrottleThreshold) {
      YUL_LOG(5) << name << ": Drop " << what
                 << " since tracking tag requests threshold is exceeded";
      return;
    }
    const TagRequest request(db_, tag, canWait && tag.opportunityId, now());
    if (!request.isBatchAllowed) prv_send(request);
    // There is no timer, so each recorded tag is also the occasion to send batches that have
    // become old enough.
    sendPendingBatches();
  });
}

void TagQueue::sendOpportunityBatch(const std::string& id) {
  // Goes on until a claim comes back empty: 120 waiting tags go out as 50, 50 and 20.
  while (prv_sendBatch(TagRequest::claimBatchForOpportunity(db_, id, maxRequestItems, now()))) {
  }
}

void TagQueue::sendPendingBatches() {
  while (prv_sendBatch(TagRequest::claimBatchByAge(db_, batchAge, maxRequestItems, now()))) {
  }
}

void TagQueue::prv_send(const TagRequest& request) {
  client_.saveTag(detailOf(request), false, [this, id = request.id](Status::type status, auto&) {
    prv_onTagResponse(id, status, true);
  });
}

bool TagQueue::prv_sendBatch(const TagRequest::Batch& batch) {
  if (batch.empty()) return false;
  std::vector<std::int64_t> ids;
  std::vector<Client::TagDetail> details;
  for (const TagRequest& request : batch) {
    ids.push_back(request.id);
    details.push_back(detailOf(request));
  }
  client_.saveTags(details, [this, ids](Status::type status, const Client::Results& results) {
    prv_onBatchResponse(ids, status, results);
  });
  return true;
}

// A tag is due once no answer to its last try can be on its way.
void TagQueue::prv_sendNext() {
  // The timeout is divided by 1000 to fit now(): 30000 becomes 30.
  const auto next = TagRequest::next(db_, now() - options_.tag.timeout.count() / 1000);
  if (!next) return;
  if (!next->batchId) {
    prv_send(*next);
    TagRequest::updateAsResent(db_, next->id, now());
  } else if (prv_sendBatch(TagRequest::loadBatch(db_, *next->batchId))) {
    TagRequest::updateBatchAsResent(db_, *next->batchId, now());
  } else {
    YUL_LOG(3) << name << ": Fail to retry batch requests with batchId=" << *next->batchId
               << ". Retry later.";
  }
}

void TagQueue::prv_onTagResponse(std::int64_t id, Status::type status, bool sendNext) {
  if (status == Status::Success) {
    // With a database that can't be written, the same tags would be due without end.
    if (TagRequest::remove(db_, id) && sendNext) prv_sendNext();
    return;
  }
  YUL_LOG(3) << name << ": Unsuccessful tag response status=" << status << " for requestId=" << id;
  succeeds([&] {
    // Below the limit the row simply stays, to be found by a later prv_sendNext().
    if (TagRequest(db_, id).retryCount < maxRetries) return;
    YUL_LOG(3) << name << ": Retries exhausted for tagging requestId=" << id
               << ". Dropping request.";
    TagRequest::remove(db_, id);
  });
}

void TagQueue::prv_onBatchResponse(const std::vector<std::int64_t>& ids, Status::type status,
                                   const Client::Results& results) {
  // One failure stops further sending for the rest of the batch. After success, failure, success,
  // the first tag sends another, while the third is only removed.
  bool sendNext = true;
  for (const std::int64_t id : ids) {
    if (const auto result = results.find(std::to_string(id)); result != results.end()) {
      sendNext = sendNext && result->second == Status::Success;
      prv_onTagResponse(id, result->second, sendNext);
    } else if (status == Status::Success) {
      YUL_LOG(3) << name << ": Fail to find the result for tagging requestId=" << id
                 << ". Assume that there is a temporary failure.";
      // A tag that the answer leaves out is treated as failed, so its row is kept until its
      // retries run out.
      prv_onTagResponse(id, Status::TemporaryError, false);
    } else {
      prv_onTagResponse(id, status, false);
    }
  }
}

}  // namespace kmxads::ads
