#pragma once

#include "channels/messenger/channel_messenger.h"

namespace yul::http {
struct Response;
}

namespace kmx::channels {

// The user's own channels.
class ChannelEditing : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelCreate(const core::UiRequest& request);
  void change(const yul::json::parser::Array& elements);
  void channelRemoveOwned(const core::UiRequest& request);  // channelUri, [cookie]

  void onOwnerProfileResponse(const yul::http::Response& response);
  void onNewOwnedChannelPush(const yul::json::parser::Object& push);
  void onChannelDeletedPush(const yul::json::parser::Object& push);
};

}  // namespace kmx::channels
