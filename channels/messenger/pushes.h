#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

class Pushes : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void onPushMessage(const yul::json::parser::Object& document);
};

}  // namespace kmx::channels
