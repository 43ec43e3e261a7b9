/*
 * Carries a change of country, time zone or language from the device to where it is needed.
 * Location and time zone run alike: an unchanged value is skipped, a new one is stored in the
 * profile, and the profile change is announced only if showLocationTimezone is set. Storing comes
 * first, so a value that couldn't be stored isn't announced. The locale is merely handed on to the
 * channels.
 */
#include "messaging/updaters/updaters.h"

#include "channels/messenger/account/availability.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/updaters/zone_aliases.h"
#include "ports/ui/message_sender.h"
#include "protocol/packet.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/people/emittable_user.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

constexpr auto byUser = yul::yul_im::NotificationSource::User;

// The user interface takes the three as one.
data::Profile::Changes placeOf(const data::Profile& profile) {
  // Filled with the present values, so a caller replaces one and the other two go along unchanged.
  return {{.showLocationTimezone = profile->showLocationTimezone,
           .location = profile->location,
           .timezone = profile->timezone}};
}

}  // namespace

LocationUpdater::LocationUpdater(kmxds::MessageSender& ui, HvxMessenger& hvxMessenger,
                                 data::Profile& profile)
    : ui_(ui), hvxMessenger_(hvxMessenger), profile_(profile) {}

void LocationUpdater::onLocationChanged(const std::string& countryCode) {
  constexpr auto name = "kmx::core::LocationUpdater";
  if (countryCode == profile_->location) return;
  auto changes = placeOf(profile_);
  changes.location = countryCode;
  if (!profile_.update(changes)) {
    YUL_LOG(2) << name << ": Failed to update the Profile location to " << countryCode;
    return;
  }
  YUL_LOG(5) << name << ": Location has changed to " << countryCode;
  std::string element;
  yul::json::Object(element).add("name", "currentCountryCode").add("value", countryCode);
  // The interface gets the country code even if showLocationTimezone is off; the check below holds
  // back only the profile change.
  ui_.sendGlobal("currentCountryCode", element);

  if (!profile_->showLocationTimezone) return;
  data::EmittableUser::emitProfileChange(ui_, profile_, changes);
  hvxMessenger_.profileBroadcast->broadcastProfileUpdate(byUser);
}

TimeZoneUpdater::TimeZoneUpdater(db::MasterDb& db, kmxds::MessageSender& ui,
                                 HvxMessenger& hvxMessenger, data::Profile& profile)
    : db_(db), ui_(ui), hvxMessenger_(hvxMessenger), profile_(profile) {}

void TimeZoneUpdater::onTimeZoneChanged(const std::string& zone) {
  constexpr auto name = "kmx::core::TimeZoneUpdater";
  if (zone == profile_->timezone) return;
  auto changes = placeOf(profile_);
  changes.timezone = zone;
  if (!profile_.update(changes)) {
    YUL_LOG(2) << name << ": Failed to update the Profile time zone to " << zone;
    return;
  }
  YUL_LOG(5) << name << ": Time zone has changed to " << zone;

  if (!profile_->showLocationTimezone) return;
  data::EmittableUser::emitProfileChange(ui_, profile_, changes);
  const auto& broadcast = *hvxMessenger_.profileBroadcast;
  // Sends one zone name to the contacts whose client version lies between oldest and newest, with
  // no upper limit if newest is absent. False means that the addresses couldn't be loaded; finding
  // no contacts counts as success.
  const auto tell = [&](const std::string& zoneName, std::uint32_t oldest,
                        std::optional<std::uint32_t> newest = {}) {
    ProfileBroadcast::Addresses contacts;
    if (!data::Contact::loadAddressesByClientVersion(db_, contacts, oldest, newest)) return false;
    auto shown = broadcast.ownProfile();
    shown.timezone = zoneName;
    if (!contacts.empty()) broadcast.makeProfileNotification(contacts, byUser, shown);
    return true;
  };
  constexpr std::uint32_t lastOldClient = yul::yul_im::ClientVersion::Version8_0;
  const auto alias = legacyZoneName(zone);
  // For "Europe/Paris" the alias is "Europe/Brussels": versions up to lastOldClient get that,
  // those from lastOldClient + 1 the real name. Without an alias one call covers all versions. If
  // the first load fails, the second group isn't tried.
  if (!(alias ? tell(*alias, 0, lastOldClient) && tell(zone, lastOldClient + 1) : tell(zone, 0))) {
    YUL_LOG(4)
        << name
        << ": Could not load contact addresses; unable to send time zone update for the user";
  }
}

LocaleUpdater::LocaleUpdater(channels::ChannelMessenger& channels) : channels_(channels) {}

void LocaleUpdater::onLocaleChanged(const std::string& locale) {
  channels_.availability->onLocaleChanged(locale);
}

}  // namespace kmx::core
