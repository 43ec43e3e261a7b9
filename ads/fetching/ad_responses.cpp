#include "ads/completion/completion_policy.h"
#include "ads/engine/reading.h"
#include "ads/fetching/ad_client.h"
#include "ads/fetching/backoff.h"
#include "ads/messenger/ads_messenger.h"
#include "ads/tracking/ad_tags.h"
#include "runtime/guarded.h"
#include "runtime/json/reader.h"

namespace kmxads::ads {
namespace {

using data::Setback;

// Whose turn it is next at this opportunity; unless the server says so, nobody's.
std::uint32_t responseOrdinal(const std::string& header) {
  const auto ordinal = decimal<std::uint32_t>(header);
  if (!ordinal && !header.empty()) {
    YUL_LOG(3) << "kmxads::ads::AdClient: Fail to parse X-Pavane-Request-Ordinal=" << header
               << ": not a number";
  }
  return ordinal.value_or(100);
}

}  // namespace

void AdClient::prv_onAdResponse(AdRequest request, const Response& response) {
  Outcome outcome;
  yul::guarded(name, [&] {
    if (request.sharedAdId) data::SharedAd::remove(owner_.db, *request.sharedAdId);
    if (const auto cookie = response.headers.get("X-Pavane-Cookie"); !cookie.empty()) {
      cookies_.storeCookie(cookie, request.kind);
    }
    outcome = prv_classify(request, response);
  });

  if (request.requestOrdinal) {
    request.requestOrdinal = responseOrdinal(response.headers.get("X-Pavane-Request-Ordinal"));
  }
  const bool gotAds = !outcome.ads.empty();
  if (request.sharedAdId && !gotAds) core_.onAdRemoved(data::SharedAd::key(*request.sharedAdId));
  owner_.messenger->onAdRequestFinished(request, outcome.backoff, gotAds);
  if (gotAds) owner_.completion->applyPolicy(outcome.ads, request);
}

AdClient::Outcome AdClient::prv_classify(const AdRequest& request, const Response& response) {
  Ad::AdTagDetails details{.opportunityId = request.opportunityId,
                           .requestOrdinal = request.requestOrdinal,
                           .kind = request.kind,
                           .wasShared = request.forSharedAd()};
  if (auto id = response.headers.get("X-Pavane-Request-Id"); !id.empty()) details.impressionId = id;
  const auto backOff = [&](Setback::type setback) {
    return Outcome{.backoff = owner_.backoff->nextBackoff(request.kind, request.prefetch, setback)};
  };

  if (!prv_isRequestAllowed(request.forSharedAd())) {
    owner_.tags->trackRequestError(details, ProcessStatus::AdsDisabled, response.status);
    return {};
  }
  if (response.status == 200) return prv_readAds(request, details, response.entity);
  if (response.status == 404) {
    YUL_LOG(5) << name << ": Received success response with no Ad";
    return backOff(Setback::NotFound);
  }
  const auto failure = failureOf(response);
  if (failure == ProcessStatus::NoConnection) {
    YUL_LOG(3) << name
               << ": Received other unexpected error when requesting an ad. Response=" << response;
    return {};
  }
  if (failure == ProcessStatus::Timeout) {
    YUL_LOG(3) << name << ": Ad request times out";
  } else {
    YUL_LOG(3) << name << ": Received unexpected response status [" << response.status
               << "] when requesting an ad. Response=" << response.entity.size() << " bytes";
  }
  owner_.tags->trackRequestError(details, failure, response.status);
  return backOff(Setback::LastFailure);
}

AdClient::Outcome AdClient::prv_readAds(const AdRequest& request, const Ad::AdTagDetails& details,
                                        const std::string& body) {
  Outcome outcome;
  try {
    for (const auto& element : JsonReader(body).get("ads").asArray()) {
      if (auto ad = prv_recordAd(request, element)) outcome.ads.push_back(std::move(*ad));
    }
    owner_.backoff->resetBackoff(request.kind, request.prefetch);
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(3) << name << ": Can't process JSON ads array: " << error.what();
    owner_.tags->trackParseError(details, error.what());
    outcome.backoff =
        owner_.backoff->nextBackoff(request.kind, request.prefetch, Setback::LastFailure);
  }
  return outcome;
}

std::optional<Ad> AdClient::prv_recordAd(const AdRequest& request,
                                         const yul::json::parser::Node& element) {
  Ad::AdTagDetails details{.opportunityId = request.opportunityId,
                           .kind = request.kind,
                           .wasShared = request.forSharedAd()};
  try {
    const JsonReader object = element.asObject();
    details.placementId = object.getOptionalString("placementId");
    details.impressionId = object.getOptionalString("impressionId");
    details.orderId = object.getOptionalString("orderId");
    details.adProvider = object.getOptionalString("adProvider");
    details.requestOrdinal = object.getOptionalUint32("rqOrdinal");
    if (request.kind == Kind::Invite && !request.forSharedAd()) {
      details.placementId = object.get("placementId").asString();
      if (!owner_.completion->replaceableInvites(details)) return {};
    }
    Ad::Origin origin{.cacheExpiryBuffer = owner_.settings->postAdCacheExpiryBuffer,
                      .displayPosition = request.orderingIndex,
                      .cookie = request.cookie,
                      .opportunityId = request.opportunityId};
    if (request.sharedAdId) origin.sharedListId = data::SharedAd::key(*request.sharedAdId);
    return Ad(owner_.db, object, origin);
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(3) << name << ": Can't process JSON ad response: " << error.what();
    owner_.tags->trackParseError(details, error.what());
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << name << ": Can't record new ad: " << error.what();
    owner_.tags->trackProcessError(details, ProcessStatus::DbError, error.what());
  }
  return {};
}

}  // namespace kmxads::ads
