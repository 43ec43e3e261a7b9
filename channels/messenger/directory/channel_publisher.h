#pragma once

#include <cstdint>
#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Shows channels to the user interface, and tells it that a request about one has failed.
class ChannelPublisher : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void publishChannel(const std::optional<std::string>& cookie, std::int64_t channelId, bool isNew);

  // The answer to a request that failed: {"name": {"channelUri", "cookie", "error"}}.
  void respondError(const char* name, const std::string& source,
                    const std::optional<std::string>& cookie,
                    const std::optional<std::string>& channelUri, const char* error);
};

}  // namespace kmx::channels
