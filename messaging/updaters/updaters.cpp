#include "messaging/updaters/updaters.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

LocationUpdater::LocationUpdater(kmxds::MessageSender& ui, HvxMessenger& relay,
                                 data::Profile& profile)
    : ui_(ui), relay_(relay), profile_(profile) {}

void LocationUpdater::onLocationChanged(const std::string&) {
  yul::unbuilt("kmx::core::LocationUpdater::onLocationChanged", ui_, relay_, profile_);
}

TimeZoneUpdater::TimeZoneUpdater(db::MasterDb& db, kmxds::MessageSender& ui, HvxMessenger& relay,
                                 data::Profile& profile)
    : db_(db), ui_(ui), relay_(relay), profile_(profile) {}

void TimeZoneUpdater::onTimeZoneChanged(const std::string&) {
  yul::unbuilt("kmx::core::TimeZoneUpdater::onTimeZoneChanged", db_, ui_, relay_, profile_);
}

LocaleUpdater::LocaleUpdater(channels::ChannelMessenger& channels) : channels_(channels) {}

void LocaleUpdater::onLocaleChanged(const std::string&) {
  yul::unbuilt("kmx::core::LocaleUpdater::onLocaleChanged", channels_);
}

}  // namespace kmx::core
