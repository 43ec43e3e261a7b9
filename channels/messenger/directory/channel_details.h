#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/channel.h"

namespace kmx::channels {

// Keeps what the service tells about a channel.
class ChannelDetails : public yul::Concern<ChannelMessenger> {
 public:
  using Object = yul::json::parser::Object;

  using Concern::Concern;

  // Of a channel that has a record: stores them, shows them, and brings picture and chat into line.
  // False, with the reason logged, when nothing was stored.
  struct Source {
    std::optional<std::int64_t> channelDataId = {};  // of a record without an external id so far
    std::optional<std::string> cookie = {};
    bool isPartial = false;
  };
  bool applyChannelDetails(const Object& details, const Source& source);
  void readChannelDetailsResponse(const std::string& entity);
  void onChannelPush(const Object& details);

  // Of any channel: stores them if it is the user's, featured or recommended.
  data::Channel cache(const data::ChannelData::Fields& fields);

 private:
  void prv_endOwnersChat(const data::Channel& channel, const Object& details);
};

}  // namespace kmx::channels
