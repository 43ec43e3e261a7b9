#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Takes what the channels service pushes, and hands it to the concern that it is about.
class Pushes : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void onPushMessage(const yul::json::parser::Object& document);

 private:
  void prv_onFeed(const yul::json::parser::Object& post);
  void prv_onChannel(const yul::json::parser::Object& channel);
  void prv_onRecommendation(const yul::json::parser::Object& recommendation);
};

}  // namespace kmx::channels
