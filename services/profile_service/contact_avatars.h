#pragma once

#include <map>

#include "services/profile_service/requests.h"

namespace kmx::core::bus {

// Fetches the avatars of other users.
class ContactAvatars {
 public:
  using Callback = BusClient::AvatarCallback;

  ContactAvatars(BusClient& owner, const BusClient::Neighbours& core, Requests& requests,
                 std::uint32_t batchSize)
      : owner_(owner), core_(core), requests_(requests), batchSize_(batchSize) {}

  // Of the contacts whose picture has changed, a batch at a time.
  void requestDirtyAvatars();

  // The profile service answers with the picture, or with the URLs of its sizes.
  bool lookUp(std::int64_t registrationId, Callback callback);
  bool download(const std::string& url, std::int64_t registrationId, Callback callback,
                const std::optional<std::string>& largeUrl = {});

 private:
  void prv_onLookUp(const Response& response, std::int64_t registrationId,
                    const Callback& callback);
  void prv_onBatchResult(std::int64_t registrationId, Outcome::type outcome,
                         const BusClient::Avatar& avatar);

  BusClient& owner_;
  const BusClient::Neighbours& core_;
  Requests& requests_;
  const std::uint32_t batchSize_;
  std::map<std::int64_t, std::optional<std::string>> batch_;  // with the stored small URL
};

}  // namespace kmx::core::bus
