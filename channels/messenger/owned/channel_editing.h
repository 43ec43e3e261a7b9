#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/messenger/owned/upload_turns.h"
#include "channels/store/channel.h"

namespace kmx::channels {

// The user's own channels. A new one is Pending, under an internal URI, until the service has made
// it Created, or it is Failed. What goes wrong is shown as the channel's "mostRecentError".
class ChannelEditing : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelCreate(const core::UiRequest& request);
  void listChangeChannel(const yul::json::parser::Array& elements);
  void channelRemoveOwned(const core::UiRequest& request);  // channelUri, [cookie]

  void onNewOwnedChannelPush(const yul::json::parser::Object& push);  // made on another device

 private:
  using Text = std::optional<std::string>;
  using Error = data::Channel::Error;

  void prv_requestChannelCreate(std::int64_t id, const Text& imagePath, const std::string& body);
  bool prv_onChannelCreated(std::int64_t id, const Text& imagePath, const std::string& entity);
  void prv_failCreation(std::int64_t id, Error::type error = Error::NetworkFailure);

  void prv_change(const std::string& channelId, const yul::json::parser::Object& element);
  bool prv_put(const std::string& channelId, const std::string& body, bool isAvatar = false);
  void prv_onChannelUpdated(const std::string& channelId, const yul::http::Response& response);
  bool prv_readChannelImage(const protocol::ChannelUri& uri, const std::string& path,
                            std::string& bytes);
  void prv_uploadChannelImage(const std::string& channelId, const std::string& path,
                              std::string bytes);
  void prv_updateChannelImageOnServer(const std::string& channelId, const std::string& avatarUrl);

  void prv_removeFailed(std::int64_t id, const Text& cookie);
  void prv_requestChannelDelete(const std::string& channelId, const Text& cookie);
  void prv_onChannelDeleted(const std::string& channelId, const Text& cookie,
                            const yul::http::Response& response);

  static Error::type prv_errorOf(const yul::http::Response& response);
  void prv_respondWithError(const protocol::ChannelUri& uri, Error::type error,
                            const Text& cookie = {},
                            std::optional<data::Channel::Status::type> status = {});

  UploadTurns turns_;  // of avatars, by channel
};

}  // namespace kmx::channels
