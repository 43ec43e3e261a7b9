#pragma once

#include <span>

#include "ads/configuration/channels_client.h"
#include "ads/fetching/ad_request.h"
#include "ads/tracking/ad_tags.h"

namespace kmxads::ads {

// Takes new ads through their completion states, one download at a time: the sponsor's logo, his
// name, the summary's image, the full panel's. A complete ad is announced; one that fails is
// reported and removed. The request that brought them gets one answer: a success with the first
// that is complete, or an error when all have failed.
class AdCompletionPolicy : public yul::Concern<Ads> {
 public:
  using Concern::Concern;

  void applyPolicy(std::span<Ad> ads, const AdRequest& request);  // all that it has brought

  // The list ids of the other invitations of an invitation's placement, whose place it may take.
  // None, with a tag that says why, when the user has seen one of them.
  std::optional<std::vector<std::string>> replaceableInvites(const Ad::AdTagDetails& invite,
                                                             const std::string& listId = {});

 private:
  static constexpr auto name = "kmxads::ads::AdCompletionPolicy";
  using State = Ad::CompletionState;

  // What a step has made of an ad. Whoever fails it has sent the tag.
  enum class Step { Advanced, Waiting, Failed, Published };

  struct AdsResponse {
    bool isSettled() const { return succeeded + failed == count; }

    AdRequest request;
    std::size_t count, succeeded = 0, failed = 0;
  };
  // What is remembered of an ad while a download is under way.
  struct Ticket {
    std::string listId;
    Ad::AdTagDetails details;
    std::shared_ptr<AdsResponse> response;
  };
  // What the log is told, before the error, when the ad is gone or the database fails.
  struct Mishaps {
    std::string gone, failed;
  };
  static Mishaps prv_mishapsOf(const Ticket& ticket);

  // The steps.
  Step prv_advance(Ad& ad, const Ticket& ticket);
  Step prv_sponsorImage(Ad& ad, const Ticket& ticket);
  Step prv_sponsorName(Ad& ad, const Ticket& ticket);
  Step prv_image(Ad& ad, const Ticket& ticket);
  Step prv_interstitialImage(Ad& ad, const Ticket& ticket);
  Step prv_setState(Ad& ad, State::type state);
  Step prv_store(const Ad& ad, const std::string& failure, const std::function<void()>& write);
  Step prv_fail(const Ad& ad, const TagClient::DownloadError& failure);

  // What they wait for.
  bool prv_requestImage(const Ticket& ticket, const std::string& url, const std::string& imageName);
  Step prv_onImageDownloaded(Ad& ad, const std::string& url, ProcessStatus::type result,
                             std::uint32_t httpStatus);
  Step prv_requestChannelDetails(const Ad& ad, const Ticket& ticket);
  Step prv_onChannelDetails(Ad& ad, const ChannelsClient::Details& details);
  void prv_resume(const Ticket& ticket, const Mishaps& mishaps,
                  const std::function<Step(Ad&)>& step);

  // The two ends.
  void prv_run(const Ticket& ticket, const Mishaps& mishaps, const std::function<Step()>& steps);
  Step prv_publish(Ad& ad, const Ticket& ticket);
  void prv_respondSuccess(const AdsResponse& response);
  void prv_handleAdFailure(const Ticket& ticket);
};

}  // namespace kmxads::ads
