/*
 * Connects the core to the advertising engine. The constructor wraps the core's services in
 * callbacks that the engine can call, builds the engine with them, brings the chats' shared ads
 * into line with the engine's database, and starts the requesters if the profile is already set
 * up. After that the methods mostly pass their arguments on to the engine, and convert between its
 * types and those of the core. The engine holds the advertising state, and the objects behind the
 * references in Neighbours have to outlive it.
 */
#include "ads/ads.h"

#include "ads/engine/engine.h"
#include "ads/fetching/ad_client.h"
#include "ads/messenger/ads_messenger.h"
#include "channels/location/location_reporter.h"
#include "channels/messenger/membership/subscriptions.h"
#include "messaging/conversations/texts/shared_ads.h"
#include "ports/device/init_error.h"
#include "ports/device/service.h"
#include "ports/relay/transport.h"
#include "runtime/guarded.h"
#include "store/profile/profile.h"

namespace kmx::marlow {
namespace {

using Engine = kmxads::ads::Ads;

constexpr auto name = "kmx::marlow::Ads";

// A missing token ends the construction with an init_error before there is an engine, so that the
// engine can hold plain references and never has to test for null.
Engine::Token& required(Engine::Token* token) {
  if (!token) throw core::init_error("Advertising needs the tokens of channels, tags and ads");
  return *token;
}

// What goes wrong in another engine doesn't stop this one half way.
Engine::TextFunction shielded(Engine::TextFunction call) {
  // The function is copied into the wrapper, which lives on in the engine after this parameter is
  // gone. The text is only borrowed, for the length of the call.
  return [call](const std::string& text) { yul::guarded(name, [&] { call(text); }); };
}

// The lambdas capture core by value. That copies a struct of references, so they stay usable when
// the constructor's own parameter is gone; capturing it by reference would leave them dangling.
Engine::Neighbours engineNeighbours(const Ads::Neighbours& core) {
  return {
      .loop = core.loop,
      .http = core.http,
      .sqlite = core.sqlite,
      .crypto = core.crypto,
      .channelsToken = required(core.tokens.channels()),
      .tagToken = required(core.tokens.tag()),
      .adToken = required(core.tokens.ad()),
      .sendToUi =
          [core](auto& json) { core.service.sendUiMessage(Service::MessageType::Ads, json); },
      .onAdRemoved =
          shielded([core](auto& id) { core.conversations.sharedAds->onSharedAdRemoved(id); }),
      .updateChannelConfig =
          shielded([core](auto& json) { core.channels.subscriptions->autoSubscribe(json); }),
      .updatePlatformConfig = [core](auto& json) { core.transport.setRemoteConfiguration(json); },
      .location =
          [core](double& latitude, double& longitude) {
            // Starts as false, so that a reporter that throws counts as one that knows no
            // location. The coordinates mean something only when the result is true.
            bool known = false;
            yul::guarded(name,
                         [&] { known = core.location.getLastKnownLocation(latitude, longitude); });
            return known;
          },
      .language = [core] { return core.profile->locale; }};
}

// Used both at construction and on each profile change, so that the two can't disagree on when
// setup is complete.
bool isSetUp(const data::Profile& profile) {
  return profile.setupState() == data::SyncState::Success;
}

}  // namespace

Ads::Ads(Neighbours core, Options options)
    : engine_(std::make_unique<Engine>(
          engineNeighbours(core),
          kmxads::ads::Options(
              options.dataDirectory, core.service.resourceDir(),
              kmxads::ads::useConfigurationFile(options.profileServiceUrl, options.productionUrl)),
          Engine::Client{.device = core.service.deviceInfo(),
                         .osVersion = core.profile.osVersion(),
                         .appVersion = core.profile.appVersion().text(),
                         .userAgent = core.profile.userAgent()},
          options.maxSizeToPatchInMemory)) {
  // Its database may be new, and give the old ids to other ads.
  yul::guarded(name, [&] {
    // Comes before the requesters start, so that chats have dropped the ids of ads that are gone
    // before requests for new ones begin. The guard lets construction go on if this tidying fails.
    core.conversations.sharedAds->keepOnly(kmxads::data::Ad::removeStrayFolders(engine_->db));
  });
  if (isSetUp(core.profile)) engine_->startRequesters();
  YUL_LOG(5) << name << ": Constructed";
}

// Defined here because unique_ptr needs the complete engine type to delete it, and the header only
// declares that type.
Ads::~Ads() = default;

void Ads::receiveUiMessage(const std::string& source, const std::string& text) {
  engine_->messenger->onUiMessage(source, text);
}

void Ads::onPushMessage(const yul::json::parser::Object& document) {
  engine_->messenger->onPushMessage(document);
}

void Ads::onProfileChanged(const data::Profile& profile) {
  constexpr auto protection = yul::yul_im::Capabilities::ProtectionAllowed;
  // A profile without an ecoId is passed on with an empty text. The capabilities are a set of
  // bits: if the flag were 4, capabilities of 6 would give 6 & 4 = 4, hence true, and 3 would give
  // 0, hence false.
  engine_->update({.ecoId = profile->ecoId.value_or(""),
                   .pin = profile.pin().text(),
                   .protectionEnabled = (profile->clientCapabilities & protection) != 0,
                   .setupComplete = isSetUp(profile)});
}

void Ads::eraseData() { engine_->db.erase(); }

bool Ads::lookUpAd(const std::string& adId, SharedAd& ad) const {
  const auto found = engine_->messenger->lookUpAd(adId);
  if (!found) return false;
  // Written only when the ad was found; otherwise the caller's struct stays as it was. The cast
  // relies on both enumerations using the same numbers.
  ad = {static_cast<yul::yul_im::AdType::type>(found->type), found->placementId, found->orderId,
        found->level, found->sharerUId};
  return true;
}

bool Ads::recordSharedAd(const SharedAd& ad, std::optional<std::string>& adId) {
  const auto type = static_cast<kmxads::data::Ad::ServerType::type>(ad.type);
  // The engine's struct takes the sharer before the level, the other way round from SharedAd. The
  // values go by position, so their order has to follow the engine's.
  return engine_->adClient->recordSharedAd(
      {type, ad.placementId, ad.orderId, ad.sharerUid, ad.level}, adId);
}

bool Ads::lookUpAdForContext(const yul::json::parser::Object& context, std::string& kind,
                             std::string& placementId, std::string& trackingUrls) {
  return kmxads::data::Ad::lookup(engine_->db, context, kind, placementId, trackingUrls);
}

void Ads::onSuccessfulSubscription(const std::string& channelId,
                                   const std::optional<std::string>& context) {
  engine_->messenger->onSuccessfulSubscription(channelId, context);
}

}  // namespace kmx::marlow
