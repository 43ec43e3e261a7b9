#include "channels/messenger/directory/channel_publisher.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelPublisher::publishChannel(const std::optional<std::string>&, std::int64_t, bool) {
  yul::unbuilt("kmx::channels::ChannelPublisher::publishChannel");
}

void ChannelPublisher::respondError(const char*, const std::string&,
                                    const std::optional<std::string>&,
                                    const std::optional<std::string>&, const char*) {
  yul::unbuilt("kmx::channels::ChannelPublisher::respondError");
}

}  // namespace kmx::channels
