#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Threads of comments that the user takes part in.
class ChannelConversations : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void markChannelConversationRead(const core::UiRequest& request);  // id
  void remove(const yul::json::parser::Array& elements);
  void disable(const std::string& id);  // the post or comment is gone
};

}  // namespace kmx::channels
