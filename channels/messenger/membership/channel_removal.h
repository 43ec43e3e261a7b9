#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/channel.h"

namespace kmx::channels {

// Takes a channel off the handset: when the user leaves it, and when any answer of the service says
// that it is gone.
class ChannelRemoval : public yul::Concern<ChannelMessenger> {
 public:
  using Cookie = std::optional<std::string>;

  using Concern::Concern;

  // With its chats, notifications and threads, in one transaction; then it is shown as Remote.
  bool removeLocalChannel(const data::Channel& channel, const kmxds::SendArgs& args,
                          bool restricted = false);
  void onChannelDeletedPush(const yul::json::parser::Object& push);

  // Tell the host what the records say has gone; with the commit, if a transaction is open.
  void reportRemoved(const data::Channel::Removed& removed) const;
  void reportRemoved(const std::optional<protocol::ChannelExternalUri>& data) const;

  // Whether the body of a 404, or any answer, says that the channel is gone, and it is so here too.
  bool handleChannelNotFound(const std::string& entity, const std::string& channelId,
                             const Cookie& cookie = {});
  bool isGone(const yul::http::Response& response, const std::string& channelId,
              const Cookie& cookie = {});
  // Built on that: whether an answer is a 200, and what the user interface is told of a failed one.
  bool checkPostResponse(const std::string& channelId, const yul::http::Response& response);
  const char* failureCode(const std::string& channelId, const yul::http::Response& response);

 private:
  void prv_report(const std::string& uri) const;
  bool prv_removeGone(const std::string& channelId, const Cookie& cookie);
  void prv_publishAsRemote(const data::Channel& channel, const kmxds::SendArgs& args,
                           bool restricted);
};

}  // namespace kmx::channels
