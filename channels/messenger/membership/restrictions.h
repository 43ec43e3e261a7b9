#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// A channel may be closed to some countries, and to users below an age.
class Restrictions : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // By "blockedCountries" and "minAge" of what the service tells; throws the JSON reader's errors.
  bool isRestricted(const yul::json::parser::Object& channel) const;
  bool failsMinimumAge(std::optional<std::uint32_t> minAge) const;  // never without a date of birth

  bool unsubscribeIfRestricted(const yul::json::parser::Object& channel);  // whether it is
  void recheckRestrictedChannels();  // the user's age is known

 private:
  bool prv_removeFeatured(const std::string& channelId);
};

}  // namespace kmx::channels
