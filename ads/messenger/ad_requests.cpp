#include "ads/data/globals.h"
#include "ads/fetching/ad_client.h"
#include "ads/fetching/backoff.h"
#include "ads/messenger/ads_messenger.h"
#include "ads/messenger/ui_globals.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/os/text.h"

namespace kmxads::ads {

struct AdTracking {
  YUL_IM_VALUES(std::int32_t, AllowAdTracking, LimitAdTracking, Unavailable);
};

namespace {

OptionalText text(std::optional<std::uint32_t> number) {
  return number ? OptionalText(std::to_string(*number)) : std::nullopt;
}

std::string wordFor(Kind::type kind) { return kind == Kind::Post ? "post" : "chat list"; }
std::string ignoring(Kind::type kind) { return "; ignore " + wordFor(kind) + " ad request"; }

}  // namespace

// What the message doesn't name stays as it is.
void AdsMessenger::prv_handleDeviceProperties(const Request& request) {
  data::Settings::Fields fields;
  const auto read = [&]<class T>(const char* key, std::optional<std::optional<T>>& field) {
    if (const auto value = request.body.getOptional<T>(key)) field = value;
  };
  read("currentMcc", fields.currentMcc);
  read("currentMnc", fields.currentMnc);
  read("currentCarrier", fields.currentCarrier);
  read("currentCountry", fields.currentCountry);
  read("homeMcc", fields.homeMcc);
  read("homeMnc", fields.homeMnc);
  read("homeCarrier", fields.homeCarrier);
  read("homeCountry", fields.homeCountry);
  if (const auto id = text(request.body.getOptionalUint32("gsmCellId"))) fields.gsmCellId = id;
  read("windowsId", fields.windowsId);
  read("androidId", fields.androidId);
  read("androidAdvertisingId", fields.androidAdvertisingId);
  read("iosAdvertisingId", fields.iosAdvertisingId);
  read("browserUserAgent", fields.browserUserAgent);
  if (const auto tracking = request.body.getOptional<AdTracking::type>("limitAdTracking")) {
    auto& limit = fields.limitAdTracking.emplace();
    if (tracking != AdTracking::Unavailable) limit = tracking == AdTracking::LimitAdTracking;
  }
  succeeds(name,
           ": Failed to store the device properties: ", [&] { owner_.settings.update(fields); });
  prv_updateClientHeader();
}

void AdsMessenger::prv_updateClientHeader() {
  const data::Settings& settings = owner_.settings;
  owner_.clientHeader.update({.country = settings->currentCountry,
                              .carrier = settings->currentCarrier,
                              .mcc = text(settings->currentMcc),
                              .mnc = text(settings->currentMnc),
                              .hcountry = settings->homeCountry,
                              .hcarrier = settings->homeCarrier,
                              .hmcc = text(settings->homeMcc),
                              .hmnc = text(settings->homeMnc),
                              .waid = settings->windowsId,
                              .android_id = settings->androidId,
                              .idfg = settings->androidAdvertisingId,
                              .idfa = settings->iosAdvertisingId,
                              .bua = settings->browserUserAgent,
                              .adt = std::make_optional(settings->limitAdTracking)});
}

void AdsMessenger::prv_requestAd(Kind::type kind, const Request& message) {
  const JsonReader& body = message.body;
  AdRequest request{.kind = kind,
                    .sender = message.from,
                    .cookie = message.cookie,
                    .opportunityId = body.getOptionalString("opportunityId"),
                    .requestOrdinal = body.getOptionalUint32("requestOrdinal")};
  auto refusal = prv_whyNotNow(kind);
  if (!refusal) {
    request.prefetch = body.get("prefetch").asBool();
    refusal = prv_whyNot(kind, request.prefetch);
  }
  if (!refusal && request.prefetch) refusal = prv_whyNoPrefetch(kind);
  if (refusal) {
    YUL_LOG(refusal->logLevel) << name << ": " << refusal->reason;
    return respond(request, refusal->allowClientRetrieveAd);
  }

  request.batchSize = body.getOptionalUint32("batchSize");
  request.connectionType = body.getOptional<Ad::ConnectionType::type>("connectionType");
  if (kind == Kind::Post) {
    request.adSp = body.getOptionalString("adSp");
    request.orderingIndex = Ad::readPosition(body);
    prv_notePostRequest();
  }
  queryInProgress_[kind] = true;
  owner_.adClient->requestAd(request);
}

// Whatever the request says.
std::optional<AdsMessenger::Refusal> AdsMessenger::prv_whyNotNow(Kind::type kind) const {
  if (kind == Kind::ChatList && !owner_.settings->enableChatListAds) {
    return Refusal{false, "Chat list ads are disabled; ignore chat list request"};
  }
  if (queryInProgress_[kind]) {
    return Refusal{false,
                   kind == Kind::Post
                       ? "A post ad query is currently in progress; ignore post ad request"
                       : "A chat list ad query is currently in progress; ignore chat list request"};
  }
  return {};
}

std::optional<AdsMessenger::Refusal> AdsMessenger::prv_whyNot(Kind::type kind, bool prefetch) try {
  const std::int64_t next = owner_.settings->lanes[*data::Lane::of(kind, prefetch)].nextRequestTime;
  if (const auto time = now(); time < next && next <= time + data::longestWait) {
    return Refusal{true, (prefetch ? "The next prefetch " : "The next non-prefetch ") +
                             wordFor(kind) + " ad request time " + std::to_string(next) +
                             " hasn't been reached yet" + ignoring(kind)};
  }
  Ad::removeExpired(owner_.db);
  if (Ad::hasIncompleteAds(owner_.db, kind)) {
    return Refusal{false,
                   "A " + wordFor(kind) + " ad is currently being downloaded" + ignoring(kind)};
  }
  return {};
} catch (const yul::db::db_error& error) {
  const std::string failure =
      kind == Kind::Post ? "Fail to query ad: " : "Fail to query chat list ad in database: ";
  return Refusal{true, failure + error.what() + ignoring(kind), 2};
}

std::optional<AdsMessenger::Refusal> AdsMessenger::prv_whyNoPrefetch(Kind::type kind) try {
  const data::Settings& settings = owner_.settings;
  if (kind == Kind::Post && !settings->enablePostAdPrefetch) return {};
  const std::chrono::seconds sinceRender(now() - settings->lastPostAdRenderTime);
  if (kind == Kind::Post && sinceRender.count() >= 0 &&
      sinceRender < settings->minPostAdFetchTimeSinceLastRender) {
    return Refusal{true, "A post ad was recently rendered at " +
                             std::to_string(settings->lastPostAdRenderTime) +
                             "; ignore prefetch post ad request"};
  }
  if (Ad::hasUnrenderedAds(owner_.db, kind)) {
    return Refusal{
        false,
        kind == Kind::Post
            ? "An unrendered post ad already exists; ignore prefetch post ad request"
            : "An unrendered chat list ad already exists; ignore request to prefetch chat list ad"};
  }
  return {};
} catch (const yul::db::db_error& error) {
  const std::string failure =
      kind == Kind::Post ? "Fail to query ad: " : "Fail to query ad in database: ";
  return Refusal{true, failure + error.what() + ignoring(kind), 2};
}

void AdsMessenger::prv_notePostRequest() try {
  const std::int64_t time = now();
  data::Globals::setLastPostRequestTime(owner_.db, time);
  Global("lastRequestedAd", std::to_string(time)).send(owner_.ui);
} catch (const yul::db::db_error& error) {
  YUL_LOG(3) << name << ": Unable to store last post request timestamp: " << error.what()
             << "; sending request anyway";
}

void AdsMessenger::onAdRequestFinished(const AdRequest& request, std::optional<Duration> backoff,
                                       bool gotAds) {
  if (request.kind == Kind::Invite || request.forSharedAd()) return;
  queryInProgress_[request.kind] = false;
  const std::string lane = std::string(request.prefetch ? " prefetch " : "non-prefetch ") +
                           (request.kind == Kind::Post ? "post" : "chat") + " ad request time";
  succeeds(name,
           backoff ? ": Failed to update next" + lane + " with value " +
                         yul::os::durationText(*backoff) + ": "
                   : ": Failed to reset next" + lane + " to 0: ",
           [&] { owner_.backoff->postponeRequests(request.kind, request.prefetch, backoff); });
  if (!gotAds) respond(request, owner_.settings.isEnabledGlobal());
}

// "requestPostAdSuccess", "requestPostAdError", "requestChatListAdSuccess" or
// "requestChatListAdError".
void AdsMessenger::respond(const AdRequest& request, std::optional<bool> allowClientRetrieveAd,
                           const char* logName, int logLevel) {
  if (!request.sender) return;
  const std::string message = "request" + std::string(nameOf(request.kind)) +
                              (allowClientRetrieveAd.has_value() ? "AdError" : "AdSuccess");
  std::string json;
  JsonWriter(json)
      .addObject(message)
      .addOptional("allowClientRetrieveAd", allowClientRetrieveAd)
      .addOptional("opportunityId", request.opportunityId)
      .addOptionalNumber("nextRequestOrdinal", request.requestOrdinal)
      .addOptional("cookie", request.cookie);
  YUL_LOG(logLevel) << logName << ": Responding with " << json
                    << " to clientId=" << *request.sender;
  owner_.ui.sendMessage(json, message, *request.sender);
}

}  // namespace kmxads::ads
