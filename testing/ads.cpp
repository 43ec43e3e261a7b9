/*
 * Builds the JSON that the stories give to the advertising service: single ads, and the
 * configuration document. Both builders fill a fixed template and put the caller's own members
 * ahead of the usual ones, so that the caller's value is the one that holds. Parts that are JSON
 * already go in as Raw.
 */
#include "testing/ads.h"

#include <ctime>

#include "programs/server/json.h"

namespace testing_support {
namespace {

using server::fill;
using server::Raw;

// Of two members of one name, readers take the first.
Raw first(const std::string& members) { return {members.empty() ? "" : members + ','}; }

}  // namespace

AdText AdText::sponsored(const std::string& type, const std::string& placement) {
  // Both panels end with this one action: "m" opens "f" or subscribes, and "f" offers only the
  // subscription.
  const Raw subscribe{R"({"id":"subscribe","channelId":"C1","trackingUrls":["joined"],
    "successAction":{"id":"browse","url":"http://shop/gift","trackingUrls":["used"]}})"};
  return {.type = type,
          .placement = placement,
          .panels =
              fill(R"({"id":"m","actions":[{"id":"open","panel":"f"},$]},{"id":"f","actions":[$]})",
                   subscribe, subscribe)};
}

std::string AdText::json() const {
  // Multiplied as 64 bits, since the milliseconds of today don't fit into 32. The ad expires
  // 7200000 ms, or two hours, later.
  const std::int64_t now = std::time(nullptr) * std::int64_t{1000};
  // With the members "rank":"5" the text has that rank first, and the "rank":"1" further on is
  // passed over.
  return fill(R"({$"channelId":"C1","type":"$","placementId":"$","orderId":"o1","impressionId":"i1",
    "rank":"1","adTime":$,"adExpiryTime":$,"mainPanel":"m","panels":[$]})",
              first(members), type, placement, now, now + 7200000, Raw{panels});
}

std::string adsDocument(const std::string& members, const std::string& adSettings) {
  return fill(R"({$"lastModified":"Monday","ttl":1440,"adSettings":{$"enable":true,
    "viewThreshold":1500,"postFreq":15,"scrollEnable":false,"scrollFreq":10,"scrollBatchSize":3,
    "scrollOpenSpaceFetchThreshold":20,"scrollUnrenderedFetchThreshold":0,
    "featuredChannelsFeedEnabled":false,"featuredChannelsFeedIndex":7,
    "featuredChannelsFeedHighActivityTimeFreqInSec":43200,"featuredChannelsFeedHighActivityFreq":50,
    "featuredChannelsFeedLowActivityTimeFreqInSec":172800,"inviteFreq":1440,"invitePeriod":30,
    "maxInvites":3,"enablePostAdPrefetch":true,"minPostAdFetchTimeSinceLastRenderInSec":120,
    "postAdCacheExpiryBufferInSec":300,"maxPostAdRenderTimeInSec":86400,"enableChatListAds":false}})",
              first(members), first(adSettings));
}

}  // namespace testing_support
