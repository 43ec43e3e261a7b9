/*
 * Keeps the profile's channelsState in step with the IT policy, the country and, through
 * core_.age, the user's age. The class holds no state of its own: the policy and country handlers
 * compare the profile's state with what has just changed, and then write it. BlockedByPolicy
 * outranks the country, so a new country met while it stands changes no state, and prv_unblock
 * looks at the country itself before it lets go. NotInitialized is the state from which the age
 * check decides further.
 */
#include "channels/messenger/account/availability.h"

#include "channels/age/age_manager.h"
#include "channels/client/channels_client.h"
#include "channels/messenger/account/resync.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/posts/post_marks.h"
#include "channels/steps.h"
#include "services/profile_service/bus_client.h"
#include "store/profile/profile.h"

namespace kmx::channels {

using kmx::data::ChannelsState;

void Availability::setChannelsSupported(bool justEnabled) {
  // Forced, because the next regular resync may be a whole interval away.
  if (justEnabled) owner_.resync->resync(true);
  core_.bus.doProfileRequests();
  owner_.restrictions->recheckRestrictedChannels();
}

void Availability::onPolicyChanged() {
  const auto state = core_.profile->channelsState;
  // This must be tested first: otherwise a country that isn't allowed would replace
  // BlockedByPolicy with NotAllowed, and prv_unblock would then ignore the end of the block.
  if (state == ChannelsState::BlockedByPolicy) {
    YUL_LOG(5) << messengerName << " : Channels feature is blocked by IT policy.";
  } else if (prv_isRegionNotAllowed()) {
    YUL_LOG(5) << messengerName << " : Channels feature is not allowed in the region.";
    // A state that is NotAllowed already is neither written nor sent again. The user interface
    // hears of a new one only once the set-up has succeeded.
    if (state != ChannelsState::NotAllowed && prv_setState(ChannelsState::NotAllowed) &&
        core_.profile.setupState() == kmx::data::SyncState::Success) {
      sendChannelsState();
    }
  } else if (state == ChannelsState::NotAllowed && prv_setState(ChannelsState::NotInitialized)) {
    // Only NotAllowed is undone here. Any other state isn't the country's doing and stays as it
    // is.
    core_.age.evaluateChannelsState();
  }
}

void Availability::onPolicyValueChanged(core::Policy::type policy, bool value) {
  if (policy != core::Policy::ChannelsBlocked) {
    YUL_LOG(4) << messengerName << ": Ignoring unknown policy " << policy
               << " changed with value=" << int{value};
    return;
  }
  value ? prv_block() : prv_unblock();
}

void Availability::prv_block() {
  YUL_LOG(5) << messengerName << " : Channels feature is blocked by policy";
  if (core_.profile->channelsState == ChannelsState::BlockedByPolicy) {
    YUL_LOG(6) << messengerName << ": ChannelsState is already BlockedByPolicy; ignored";
  } else if (prv_setState(ChannelsState::BlockedByPolicy)) {
    sendChannelsState();
  } else {
    YUL_LOG(2) << messengerName << ": ChannelsState is BlockedByPolicy but"
               << " couldn't set profile ChannelsState";
  }
}

void Availability::prv_unblock() {
  if (core_.profile->channelsState != ChannelsState::BlockedByPolicy) {
    YUL_LOG(6) << messengerName << ": ChannelsState is already not BlockedByPolicy; ignored";
    return;
  }
  if (prv_isRegionNotAllowed()) {
    YUL_LOG(5) << messengerName << " : The channels policy changed to not blocked but channels "
               << "feature is not allowed in the region";
    // The state has to leave BlockedByPolicy even though channels stay off, or a later change to
    // an allowed country would be turned away in onOobeCountryChanged.
    prv_setState(ChannelsState::NotAllowed);
    return sendChannelsState();
  }
  YUL_LOG(5) << messengerName << " : Channels feature is not blocked by policy";
  if (!prv_setState(ChannelsState::NotInitialized)) {
    YUL_LOG(2) << messengerName << ": ChannelsState is NotInitialized but"
               << " couldn't set profile ChannelsState";
    return;
  }
  sendChannelsState();
  // The age check comes after the state has been reset, so that it starts from NotInitialized and
  // not from the block.
  core_.age.evaluateChannelsState();
  owner_.resync->resync(true);
}

void Availability::onOobeCountryChanged(const std::string& country) {
  YUL_LOG(6) << messengerName << ": Current OOBE Country = " << core_.client.oobeCountry()
             << " : Updated OOBE Country = " << country;
  if (!core_.client.setOobeCountry(country)) {
    YUL_LOG(6) << messengerName << ": OOBE Country code is unchanged or empty. Do nothing";
    return;
  }
  // The new country has been handed to the client by now, so prv_unblock will judge by it when the
  // block ends.
  if (core_.profile->channelsState == ChannelsState::BlockedByPolicy) {
    YUL_LOG(6) << messengerName << ": Channels are blocked by policy. Do nothing";
    return;
  }
  onPolicyChanged();
  // Asked anew, since onPolicyChanged may just have changed the state either way.
  if (core_.profile.areChannelsAllowed()) owner_.resync->resync(true);
}

void Availability::onLocaleChanged(const std::string& locale) { core_.client.setLocale(locale); }

void Availability::onDeviceInfoChanged() {
  core_.client.refreshDeviceDescriptor();
  owner_.marks->refreshClientHeader();
}

void Availability::sendChannelsState() const {
  core_.ui.sendGlobal("channelsState", jsonText([&](JsonWriter& element) {
                        core_.profile.writeChannelsStateJson(element);
                      }));
}

bool Availability::prv_isRegionNotAllowed() const {
  const auto& country = core_.client.oobeCountry();
  if (country.empty()) {
    YUL_LOG(2) << messengerName << ": No OOBE country code to check if the Channels feature is"
               << " allowed";
    // An unknown country counts as one that isn't allowed: channels stay off until a code arrives.
    return true;
  }
  YUL_LOG(6) << messengerName
             << ": check in list of not allowed countries for oobe code: " << country;
  for (const auto& entry : owner_.options.notAllowedCountries) {
    YUL_LOG(6) << messengerName << " : it : " << entry;
    // The codes are compared exactly, so an entry "xx" doesn't match the country "XX".
    if (entry == country) return true;
  }
  return false;
}

bool Availability::prv_setState(ChannelsState::type state) {
  kmx::data::Profile::Changes changes;
  changes.channelsState = state;
  return core_.profile.update(changes);
}

}  // namespace kmx::channels
