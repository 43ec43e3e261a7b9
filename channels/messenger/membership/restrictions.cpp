/*
 * Decides whether a channel is closed to this user, by country or by age, and sees to it that he
 * leaves it. The check is made for a single channel as the service describes it, or for all
 * channels with a stored minimum age. A restricted channel is handed to Subscriptions to
 * unsubscribe and is taken off the featured ones, whose list is then sent again. Channels that the
 * user owns are left alone.
 */
#include "channels/messenger/membership/restrictions.h"

#include "channels/age/age.h"
#include "channels/client/channels_client.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/directory/featured_channels.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/subscriptions.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/featured_channel.h"
#include "store/profile/profile.h"

namespace kmx::channels {

using data::Channel;

bool Restrictions::isRestricted(const JsonReader& channel) const {
  const auto blockedCountries = channel.getOptionalString("blockedCountries");
  const auto minAge = channel.getOptionalUint32("minAge");
  const auto& country = core_.client.oobeCountry();
  // The country is searched as plain text: "US" is found in "CA,US" at position 3. An empty
  // country has to be ruled out first, as an empty string is found in every string and would block
  // them all.
  return (blockedCountries && !country.empty() &&
          blockedCountries->find(country) != std::string::npos) ||
         failsMinimumAge(minAge);
}

bool Restrictions::failsMinimumAge(std::optional<std::uint32_t> minAge) const {
  const auto& dateOfBirth = core_.profile->dateOfBirth;
  try {
    // A missing limit or a missing date of birth ends the test with false, before either is
    // dereferenced.
    return minAge && dateOfBirth && !hasReachedAge(*dateOfBirth, *minAge, today());
  } catch (const std::out_of_range& e) {
    YUL_LOG(2) << messengerName << ": Date of birth=\"" << *dateOfBirth
               << " causes out of range error: " << e.what();
    // If the age can't be worked out from the date, the channel isn't treated as restricted.
    return false;
  }
}

bool Restrictions::unsubscribeIfRestricted(const JsonReader& channel) {
  std::string channelId;
  try {
    channelId = channel.get("id").asString();
    // The cheap local tests come before the country and age. False therefore also stands for a
    // restricted channel that isn't stored here, or that the user owns.
    if (!Channel::exists(core_.db, channelId) || Channel::isOwner(core_.db, channelId) ||
        !isRestricted(channel)) {
      return false;
    }
    YUL_LOG(6) << messengerName << ": Unsubscribing restricted channelId=" << channelId;
    owner_.subscriptions->unsubscribeRestricted(channelId);
    if (prv_removeFeatured(channelId)) {
      YUL_LOG(6) << messengerName << ": Remove restricted channel from featured  channels. "
                 << "Sending new cached featured channels";
      owner_.featured->sendCachedFeaturedChannels({});
    }
    // The unsubscription may still be waiting for its turn or for the service's answer.
    return true;
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Failed to load Channel with channelId=" << channelId
               << " from the database." << e.what();
  } catch (const json_error& e) {
    YUL_LOG(3) << messengerName << ": Failed to parse JSON response " << e.what();
  }
  return false;
}

void Restrictions::recheckRestrictedChannels() {
  std::map<std::string, std::uint32_t> minAges;
  if (!data::ChannelData::loadMinAges(core_.db, minAges)) return;
  bool featuredChanged = false;
  for (const auto& [channelId, minAge] : minAges) {
    if (Channel::isOwner(core_.db, channelId) || !failsMinimumAge(minAge)) continue;
    try {
      owner_.publisher->publishFlag(channelId, "isRestricted", true);
      // With |= the call is made on each pass, even when the result is already true; a
      // short-circuiting || could skip the removal of later channels.
      featuredChanged |= prv_removeFeatured(channelId);
      if (Channel::exists(core_.db, channelId)) {
        owner_.subscriptions->unsubscribeRestricted(channelId);
      } else {
        owner_.recommendations->removeRecommendation(channelId);
      }
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName
                 << ": Can't checking whether the channelId=" << inQuotes(channelId)
                 << " is restricted; ignore: " << e.what();
    }
  }
  // Sent once after the loop, however many featured channels were dropped.
  if (featuredChanged) owner_.featured->sendCachedFeaturedChannels({});
}

// True only if a record was removed, which tells the caller to send the list again.
bool Restrictions::prv_removeFeatured(const std::string& channelId) {
  std::optional<ChannelExternalUri> dropped;
  if (!data::FeaturedChannel::exists(core_.db, channelId) ||
      !data::FeaturedChannel::remove(core_.db, channelId, dropped)) {
    return false;
  }
  owner_.removal->reportRemoved(dropped);
  return true;
}

}  // namespace kmx::channels
