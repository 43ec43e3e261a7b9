#pragma once

#include "ads/data/tag_request.h"
#include "ads/engine/engine.h"
#include "services/digest/tag_client.h"

namespace kmxads::ads {

// Keeps tags in the database until the tag service has accepted them, or has failed to six times.
// It has no timer: each tag that is accepted sends one more that is due.
//
// Those about requests and errors matter less. They are dropped while the queue is long, and wait
// for a batch when they belong to an opportunity. Errors are logged.
class TagQueue {
 public:
  TagQueue(Ads& engine, const Ads::Neighbours& core);

  void recordAndSend(const data::Tag& tag);
  void sendOpportunityBatch(const std::string& opportunityId);
  void sendPendingBatches();  // of those that have waited long enough

 private:
  using Client = yul::pavane::TagClient;
  using TagRequest = data::TagRequest;

  void prv_send(const TagRequest& request);
  bool prv_sendBatch(const TagRequest::Batch& batch);  // false for an empty one
  void prv_sendNext();
  void prv_onTagResponse(std::int64_t id, Client::Status::type status, bool sendNext);
  void prv_onBatchResponse(const std::vector<std::int64_t>& ids, Client::Status::type status,
                           const Client::Results& results);

  AdsDb& db_;
  const Options& options_;
  Client client_;
};

}  // namespace kmxads::ads
