#pragma once

#include "ads/data/offer.h"
#include "ads/tracking/tag_queue.h"

namespace kmxads::ads {

// All that the tag service is told of ads: each function makes a tag and queues it.
class TagClient : public TagQueue {
 public:
  using TagQueue::TagQueue;

  struct TrackingAction {
    YUL_IM_VALUES(std::int32_t, Rendered, Viewed, Opened, Deleted, Offered, Shared, Inserted);
  };
  struct ErrorKind {  // what couldn't be fetched
    enum type { SponsorImage, Image, Channel };
  };
  struct DownloadError {
    ErrorKind::type kind;
    ProcessStatus::type result;
    OptionalText uri = {};
    std::uint32_t httpStatus = 0;
    OptionalText error = {};
  };
  // One that the user interface has fetched itself, from another provider.
  struct ClientAd {
    std::string opportunityId, adProvider, publisherId;
    OptionalText impressionId = {};
    std::uint32_t requestOrdinal;
  };

  // What the user does. Call it before the ad is changed: an ad counts as rendered, viewed and
  // browsed only once.
  void trackAction(const Ad& ad, TrackingAction::type action, const data::Panel& panel,
                   std::optional<bool> cachedAd = {});
  void trackOffer(const data::Offer& offer);
  void trackTermination(const std::string& placementId, bool found);

  // How fetching went.
  void trackRequestSuccess(const Ad& ad);
  void trackRequestError(Ad::AdTagDetails request, ProcessStatus::type result,
                         std::uint32_t httpStatus);
  void trackParseError(const Ad::AdTagDetails& ad, const std::string& error);
  void trackProcessError(const Ad::AdTagDetails& ad, ProcessStatus::type result,
                         const OptionalText& error = {});
  void trackDownloadError(const Ad& ad, const DownloadError& failure);

  void trackClientAdRequest(const ClientAd& ad, std::uint32_t batchSize, bool prefetch);
  void trackClientAdRequestSuccess(const ClientAd& ad);
  void trackClientAdRequestError(ClientAd ad, ProcessStatus::type result,
                                 const OptionalText& errorCode, const OptionalText& error);
  void trackClientAdAssetError(const ClientAd& ad, const DownloadError& failure);
  void trackClientAdAction(const ClientAd& ad, std::optional<bool> cachedAd);  // it was inserted

 private:
  // Writes the members of a tag's content, behind those that name the ad.
  using Content = std::function<void(JsonWriter&)>;

  void prv_queue(data::Tag tag, const Content& content);
  void prv_track(const char* tag, const Ad::AdTagDetails& ad, const Content& content);
  void prv_track(const char* tag, const ClientAd& ad, const Content& content);
};

}  // namespace kmxads::ads
