#pragma once

#include <optional>
#include <string>

#include "channels/store/channel_data.h"

// Between the user interface's words for a channel's settings and the service's. These throw the
// JSON reader's errors.
namespace kmx::channels {

data::ChannelData::Fields readNewChannel(const data::JsonReader& request);
std::string writeNewChannel(const data::ChannelData& channel);

// The body that changes what the element names; nothing when it lacks the hours that it announces.
// Throws data::invalid_remote_data for hours that can't be.
std::optional<std::string> writeChannelUpdate(const std::string& channelId,
                                              const data::JsonReader& element);

}  // namespace kmx::channels
