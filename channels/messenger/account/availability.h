#pragma once

#include "channels/messenger/channel_messenger.h"
#include "messaging/protection/policy.h"
#include "store/profile/states.h"

namespace kmx::channels {

// Channels can be off: by policy, in some countries, or for the user's age.
class Availability : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void setChannelsSupported(bool justEnabled);  // a date of birth has been accepted
  void onPolicyChanged();                       // looks at the country
  void onPolicyValueChanged(core::Policy::type policy, bool value);
  void onOobeCountryChanged(const std::string& country);
  void onLocaleChanged(const std::string& locale);
  void onDeviceInfoChanged();

  void sendChannelsState() const;

 private:
  bool prv_isRegionNotAllowed() const;
  bool prv_setState(kmx::data::ChannelsState::type state);
  void prv_block();
  void prv_unblock();
};

}  // namespace kmx::channels
