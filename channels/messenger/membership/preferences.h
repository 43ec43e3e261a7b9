#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// How the user wants to see a channel that he reads.
class Preferences : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelFavourite(const core::UiRequest& request);             // channelUri, isFavourite
  void channelHideUpdate(const core::UiRequest& request);            // channelUri, hideUpdate
  void channelNotificationsEnabled(const core::UiRequest& request);  // channelUri, enabled
  void channelMarkAsAcknowledged(const core::UiRequest& request);    // channelUri

 private:
  void prv_onFavouriteResponse(const std::string& client, const std::string& channelId,
                               const yul::http::Response& response);
  void prv_respondFavouriteError(const std::string& client, const std::string& channelId,
                                 const char* error, std::optional<bool> isFavourite = {});
};

}  // namespace kmx::channels
