#pragma once

#include <functional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// The channels' part of the list "global", and the profile of the user as an owner of channels.
class ChannelGlobals : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // False for a name that isn't one of these. The element is written whole.
  bool handleGlobalRequest(const std::string& name, std::string& element);
  bool handleGlobalChange(const core::UiRequest& request, const std::string& name,
                          const yul::json::parser::Object& element);

  void clearHasNewChannelNotification();  // unless unread ones remain
  void setHasNewChannelUpdate();
  void clearHasNewChannelUpdate();

  // Makes the user an owner, before his first channel.
  bool createOwner(std::function<void()> onSuccess, std::function<void()> onFailure);
};

}  // namespace kmx::channels
