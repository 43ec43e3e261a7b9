#pragma once

#include <map>
#include <set>

#include "services/profile_service/requests.h"

namespace kmx::core::bus {

// Fetches the avatars of other users.
class ContactAvatars {
 public:
  using Callback = BusClient::AvatarCallback;

  ContactAvatars(const BusClient::Neighbours& core, Requests& requests, int batchSize)
      : core_(core), requests_(requests), batchSize_(batchSize) {}

  // Of the contacts whose picture has changed: a batch at a time or, since one has failed, one by
  // one until as many as a batch has have come. The pass ends when as many have failed in a row.
  void requestDirtyAvatars(bool isNewPass = true);

  // What is under way of this contact's shows a picture that he has changed since.
  void dropDownload(std::int64_t registrationId);

  // The profile service answers with the picture, or with the URLs of its sizes.
  bool lookUp(std::int64_t registrationId, Callback callback);
  bool download(const std::string& url, std::int64_t registrationId, Callback callback,
                const std::optional<std::string>& largeUrl = {});

 private:
  void prv_onLookUp(const Response& response, std::int64_t registrationId,
                    const Callback& callback);
  void prv_onBatchResult(std::int64_t registrationId, Outcome::type outcome,
                         const BusClient::Avatar& received);

  const BusClient::Neighbours& core_;
  Requests& requests_;
  const int batchSize_;
  struct Download {
    std::optional<std::string> url;  // the stored one of the small picture
    bool isDropped = false;
  };
  std::map<std::int64_t, Download> batch_;
  int inARow_ = batchSize_;        // so many have come or, below 0, have failed
  std::set<std::int64_t> failed_;  // by registration id, as in the batch
};

}  // namespace kmx::core::bus
