/*
 * Builds the advertising engine out of its parts and passes the account's data on to them. Each
 * part made in the constructor with the engine and core_ can reach the others through the engine,
 * but while it is being built only those declared before it exist. The constructor then applies
 * the overrides, fills the client header and tidies the stored ads. After that, update brings in
 * the account, and starts the timed requesters once the setup is complete.
 */
#include "ads/engine/engine.h"

#include <charconv>

#include "ads/completion/completion_policy.h"
#include "ads/completion/image_manager.h"
#include "ads/configuration/channels_client.h"
#include "ads/configuration/config_requester.h"
#include "ads/fetching/ad_client.h"
#include "ads/fetching/backoff.h"
#include "ads/fetching/invitation_requester.h"
#include "ads/messenger/ads_messenger.h"
#include "ads/tracking/ad_tags.h"
#include "ads/tracking/block_client.h"
#include "ports/device/device_info.h"
#include "protocol/platform_code.h"

namespace kmxads::ads {
namespace {

// The pixels of a point, in the steps in which ads are drawn.
float densityScale(std::int32_t dotsPerInch) {
  // A value on a limit belongs to the step above: 200 dpi is 1.25 and gives 1.5, while 420 dpi is
  // 2.625 and gives 3, the highest step.
  const double scale = static_cast<float>(dotsPerInch) / 160;
  return scale < 0.87 ? 0.75f : scale < 1.25 ? 1 : scale < 1.75 ? 1.5f : scale < 2.5 ? 2 : 3;
}

// Doesn't depend on the locale, and writes whole numbers without a point: 360 gives "360". Nine
// significant digits are enough to restore any float, and they fit the buffer with room to spare.
// to_chars writes no final zero, hence the pair of pointers.
std::string text(float number) {
  char buffer[32];
  return {buffer,
          std::to_chars(buffer, std::end(buffer), number, std::chars_format::general, 9).ptr};
}

// Width and height are given in points, not pixels: 1080 by 2400 at 420 dpi has the scale 3 and is
// sent as 360 by 800.
yul::pavane::ClientHeader::Fields headerFields(const Ads::Client& client) {
  const auto& device = client.device;
  const float scale = densityScale(device.displayDensity);
  return {.platform = kmx::core::platformName(kmx::core::currentPlatform),
          .os = client.osVersion,
          .app_version = client.appVersion,
          .sw = text(static_cast<float>(device.displayWidth) / scale),
          .sh = text(static_cast<float>(device.displayHeight) / scale),
          .sd = text(scale),
          .mf = device.manufacturer,
          .device = device.model};
}

}  // namespace

// The callbacks for db use messenger, which is built after it. They mustn't be called before that,
// so work that could remove ads doesn't belong among the initializers.
Ads::Ads(Neighbours neighbours, Options given, const Client& client,
         std::uint64_t maxSizeToPatchInMemory)
    : core_(std::move(neighbours)),
      options(std::move(given)),
      userAgent(client.userAgent),
      ui("kmxds-ads", [this](const std::string& json, auto&) { core_.sendToUi(json); }),
      db(core_.sqlite, {options.databaseFile, options.imageCachePath, maxSizeToPatchInMemory},
         {.onHasNewInvite = [this](bool value) { messenger->sendHasNewInvite(value); },
          .onAdRemoved = core_.onAdRemoved},
         ui),
      settings(db),
      messenger(std::make_unique<AdsMessenger>(*this, core_)),
      adClient(std::make_unique<AdClient>(*this, core_)),
      backoff(std::make_unique<Backoff>(settings)),
      invitationRequester(std::make_unique<InvitationRequester>(*this, core_)),
      completion(std::make_unique<AdCompletionPolicy>(*this, core_)),
      images(std::make_unique<AdsImageManager>(*this, core_)),
      tags(std::make_unique<TagClient>(*this, core_)),
      blockClient(std::make_unique<BlockClient>(*this, core_)),
      channelsClient(std::make_unique<ChannelsClient>(*this, core_)),
      configRequester(std::make_unique<ConfigRequester>(*this, core_)) {
  settings.applyOverrides(options.overrides);
  clientHeader.update(headerFields(client));
  // From here on the stored ads are tidied, with messenger in place for the database's callbacks.
  Ad::removeIncomplete(db);
  data::SharedAd::removeAll(db);
  Ad::updateSponsorLogoPaths(db);
  data::Panel::migrateImagePaths(db);
}

// Defined here because the unique_ptrs need the complete types, which the header only declares.
Ads::~Ads() = default;

// The requesters come last, so that their first requests find the uid and the pin already set.
void Ads::update(const Account& account) {
  messenger->onProtectionStateChanged(account.protectionEnabled);
  adClient->updateUid(account.ecoId);
  clientHeader.update({.pin = account.pin});
  if (account.setupComplete) startRequesters();
}

void Ads::startRequesters() {
  invitationRequester->start();
  configRequester->start();
}

}  // namespace kmxads::ads
