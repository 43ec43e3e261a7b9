/*
 * Builds a JSON body from the ad's placement and order and sends it with PUT to a path made from
 * the ad's channel ID. The answer is only logged, so a failed request is neither stored nor tried
 * again here.
 */
#include "ads/tracking/block_client.h"

#include "runtime/http/response.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/uri.h"

namespace kmxads::ads {

namespace {

constexpr auto name = "kmxads::ads::BlockClient";

// Only 200 and 201 count as success; any other status, even another 2xx, is logged as a failure.
void handleBlockResponse(const yul::http::Response& response, const std::string& channelId) {
  const bool succeeded = response.status == 200 || response.status == 201;
  YUL_LOG(succeeded ? 5 : 4) << name << ": Request to block sponsor \"" << channelId << '"'
                             << (succeeded ? " succeeded with status=" : " failed with status=")
                             << response.status;
}

}  // namespace

BlockClient::BlockClient(Ads& owner, const Ads::Neighbours& core)
    : Concern(owner, core), digest_(core.http, core.crypto, owner.options.block, core.tagToken) {}

void BlockClient::blockSponsor(const Ad& ad, const OptionalText& trackingUrls) {
  std::string body;
  {
    JsonWriter object(body);
    object.addArray("parentIds").add(ad.placementId);
    object.addObject("content").add("orderId", ad.orderId);
    // The URLs are inserted as they are, so the text must already be valid JSON.
    if (trackingUrls) object.addRaw("trackingUrls", *trackingUrls);
  }
  YUL_LOG(5) << name << ": Sending block request for " << ad;
  // The completion holds its own copy of the channel ID, so it doesn't depend on the ad still
  // existing when the answer comes.
  digest_.send(
      {.completion = [id = ad.channelId](auto& response) { handleBlockResponse(response, id); },
       .clientHeader = owner_.clientHeader.getValue(yul::pavane::ClientHeader::Kind::Shared, now()),
       .path = "/block/" + yul::string::uri::encode(ad.channelId),
       .method = yul::http::Method::PUT,
       .body = std::move(body)});
}

}  // namespace kmxads::ads
