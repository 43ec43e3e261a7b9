#pragma once

#include <functional>
#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/stats.h"

namespace kmx::channels {

// Shows channels to the user interface, and tells it that a request about one has failed.
class ChannelPublisher : public yul::Concern<ChannelMessenger> {
 public:
  using Text = std::optional<std::string>;

  using Concern::Concern;

  void publishChannel(const Text& cookie, std::int64_t channelId, bool isNew);
  void publishFlag(const std::string& channelId, const char* name, bool value);
  // Asks the service for them first.
  void refreshStats(const std::string& channelId, data::ChannelStats::TimeRange::type range =
                                                      data::ChannelStats::TimeRange::AllTime);

  // {name: {the members}}, to a client.
  void respond(const char* name, const std::string& client,
               const std::function<void(data::JsonWriter& members)>& write, int logLevel = 4);
  // {name: {"channelUri", "cookie", "error"}}
  void respondError(const char* name, const kmxds::SendArgs& to, const Text& channelId,
                    const char* error);
  // {name: {"cookie", "channelUri", "postId", "commentId", "error"}}
  void respondPostError(const char* name, const kmxds::SendArgs& to, const std::string& channelId,
                        const std::string& postId, const Text& commentId, const char* error);
};

}  // namespace kmx::channels
