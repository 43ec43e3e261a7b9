#include "messaging/updaters/updaters.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

LocationUpdater::LocationUpdater(kmxds::MessageSender& ui, HvxMessenger& hvxMessenger,
                                 data::Profile& profile)
    : ui_(ui), hvxMessenger_(hvxMessenger), profile_(profile) {}

void LocationUpdater::onLocationChanged(const std::string&) {
  yul::unbuilt("kmx::core::LocationUpdater::onLocationChanged", ui_, hvxMessenger_, profile_);
}

TimeZoneUpdater::TimeZoneUpdater(db::MasterDb& db, kmxds::MessageSender& ui,
                                 HvxMessenger& hvxMessenger, data::Profile& profile)
    : db_(db), ui_(ui), hvxMessenger_(hvxMessenger), profile_(profile) {}

void TimeZoneUpdater::onTimeZoneChanged(const std::string&) {
  yul::unbuilt("kmx::core::TimeZoneUpdater::onTimeZoneChanged", db_, ui_, hvxMessenger_, profile_);
}

LocaleUpdater::LocaleUpdater(channels::ChannelMessenger& channels) : channels_(channels) {}

void LocaleUpdater::onLocaleChanged(const std::string&) {
  yul::unbuilt("kmx::core::LocaleUpdater::onLocaleChanged", channels_);
}

}  // namespace kmx::core
