/*
 * Turns the user interface's JSON reports about ads from other providers into calls on the tag
 * client. A handler reads the mandatory fields before it tracks anything, so a malformed report
 * throws without effect and ends up in the catch of onUiMessage. Requests, responses and
 * insertions share the identity that readClientAd collects. The end of an opportunity then has its
 * batch sent, named by the same opportunityId.
 */
#include "ads/engine/reading.h"
#include "ads/messenger/ads_messenger.h"
#include "ads/tracking/ad_tags.h"
#include "runtime/log/log.h"

// What the user interface reports of ads that it has fetched itself, from other providers.
namespace kmxads::ads {

struct ClientAdResult {
  YUL_IM_VALUES(std::int32_t, Success, AdRequestError, ImageError, SponsorImageError);
};
struct ClientAdErrorType {
  YUL_IM_VALUES(std::int32_t, ServerError, Timeout, WriteError, OutOfMemoryError, UnknownError,
                NoConnection);
};

namespace {

// Entry n belongs to value n of ClientAdErrorType: UnknownError, at 4, becomes InternalError. A
// value added there needs an entry at the same place here, or the lookup gets a wrong status or
// reads past the end.
constexpr ProcessStatus::type statusByErrorType[] = {
    ProcessStatus::ServerError,      ProcessStatus::Timeout,       ProcessStatus::WriteError,
    ProcessStatus::OutOfMemoryError, ProcessStatus::InternalError, ProcessStatus::NoConnection};

// All four fields are required. impressionId stays unset, since a failed request may have none;
// callers that get one fill it in.
TagClient::ClientAd readClientAd(const JsonReader& body) {
  return {.opportunityId = body.get("opportunityId").asString(),
          .adProvider = body.get("adProvider").asString(),
          .publisherId = body.get("publisherId").asString(),
          .requestOrdinal = body.get("requestOrdinal").asUint32()};
}

}  // namespace

void AdsMessenger::prv_trackClientAdRequest(const Request& request) {
  owner_.tags->trackClientAdRequest(readClientAd(request.body),
                                    request.body.get("batchSize").asUint32(),
                                    request.body.get("prefetch").asBool());
}

void AdsMessenger::prv_trackClientAdResponse(const Request& request) {
  const JsonReader& body = request.body;
  auto ad = readClientAd(body);
  ad.impressionId = body.getOptionalString("impressionId");
  const auto result = body.get("result").as<ClientAdResult::type>();
  const auto errorType = body.getOptional<ClientAdErrorType::type>("errorType");
  const auto errorCode = body.getOptionalString("errorCode");
  const auto description = body.getOptionalString("errorDescription");
  const auto url = body.getOptionalString("url");
  // Captures ad by reference, so the log line shows the impressionId as it stands at the time of
  // the call.
  const auto refuse = [&](const std::string& reason) {
    YUL_LOG(2) << name << ": Failed to track client ad response for oppId=" << ad.opportunityId
               << (ad.impressionId ? ", impId=" + *ad.impressionId : "") << reason;
  };
  const std::string resultName(nameOf(result));

  if (result == ClientAdResult::Success) {
    if (!ad.impressionId) return refuse(". The impressionId is missing for success result");
    return owner_.tags->trackClientAdRequestSuccess(ad);
  }
  // A request that failed brought no ad and so may lack an impressionId, but an image error
  // belongs to an ad that has come.
  if (result != ClientAdResult::AdRequestError && !ad.impressionId) {
    return refuse(". The impressionId is missing for " + resultName);
  }
  if (!errorType) return refuse(". The errorType is missing for " + resultName);
  if (errorType == ClientAdErrorType::ServerError && !errorCode) {
    return refuse(". The error code is missing for error type ServerError and result " +
                  resultName);
  }
  const auto status = statusByErrorType[*errorType];
  if (result == ClientAdResult::AdRequestError) {
    return owner_.tags->trackClientAdRequestError(ad, status, errorCode, description);
  }
  // An absent code counts as 0, which parses, so a Timeout without a code goes out with HTTP
  // status 0. Hence errorCode is set whenever the parse fails, and can be dereferenced below.
  const auto httpStatus = decimal<std::uint32_t>(errorCode.value_or("0"));
  if (!httpStatus) {
    ad.impressionId.reset();  // the code is named in its place
    return refuse(", errorCode=" + *errorCode +
                  ". The error code is not a valid number: " + "no digits, or too many");
  }
  const auto kind = result == ClientAdResult::ImageError ? TagClient::ErrorKind::Image
                                                         : TagClient::ErrorKind::SponsorImage;
  owner_.tags->trackClientAdAssetError(ad, {kind, status, url, *httpStatus, description});
}

void AdsMessenger::prv_trackClientAd(const Request& request) {
  const auto action = request.body.get("action").as<AdAction::type>();
  auto ad = readClientAd(request.body);
  // Mandatory here, unlike in a response, so the log line below can dereference it.
  ad.impressionId = request.body.get("impressionId").asString();
  const auto cachedAd = request.body.getOptionalBool("cachedAd");
  if (action == AdAction::Inserted) return owner_.tags->trackClientAdAction(ad, cachedAd);
  YUL_LOG(3) << name << ": Can't support tracking action " << action
             << " on client ad with oppId=" << ad.opportunityId << ", impId=" << *ad.impressionId;
}

void AdsMessenger::prv_trackAdOpportunityComplete(const Request& request) {
  owner_.tags->sendOpportunityBatch(request.body.get("opportunityId").asString());
}

}  // namespace kmxads::ads
