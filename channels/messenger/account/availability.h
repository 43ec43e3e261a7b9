#pragma once

#include "channels/messenger/channel_messenger.h"
#include "messaging/protection/policy.h"

namespace kmx::channels {

// Channels can be off: by policy, in some countries, or for the user's age.
class Availability : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void setChannelsSupported(bool justEnabled);
  void onPolicyChanged();
  void onPolicyValueChanged(core::Policy::type policy, bool value);
  void onOobeCountryChanged(const std::string& country);
  void onLocaleChanged(const std::string& locale);
  void onDeviceInfoChanged();
};

}  // namespace kmx::channels
