#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "runtime/quota.h"

namespace kmx::channels::data {
class Channel;
struct ChannelData;
}  // namespace kmx::channels::data

namespace kmx::channels {

// The avatars of channels, each a file in its channel's folder, and what all images share.
class ChannelImages : public yul::Concern<ChannelMessenger> {
 public:
  using Path = std::filesystem::path;

  ChannelImages(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core);

  // Any image, without a token. False: the function won't be called.
  bool download(const std::string& url, std::function<void(const yul::http::Response&)> completion);
  // A file that is there stays as it is unless the new one is whole.
  bool saveImage(const std::string& bytes, const Path& path) const;

  // Fetches an avatar, stores and shows it.
  void requestChannelImage(const std::string& channelId, const std::string& url);
  void requestIfNeeded(const data::ChannelData& channel);
  // The same for a change that nobody has asked for, a few times an hour for each channel: it is
  // the owner who names the URL. Beyond that the avatar is fetched when the channel is asked for.
  void requestUnasked(const std::string& channelId, const std::string& url);

  // An own channel's new avatar is kept aside until the service has it; then it needs no download.
  void savePendingAvatar(const data::ChannelData& channel, const std::string& bytes);
  bool promotePendingAvatar(const data::ChannelData& channel, const std::string& channelId,
                            const std::string& imageUrl);
  void dropPendingAvatar(const std::string& channelId);  // it would pass for any later avatar
  // After a failed upload of a file: removes it if it is that copy, and not the user's own picture.
  void discardPendingAvatar(const std::string& channelId, const Path& file);
  // Makes it the image of a channel that the service doesn't know yet; false when it can't be kept.
  bool savePendingChannelImage(const data::Channel& channel, const std::string& bytes);

 private:
  void prv_onChannelImageFetched(const std::string& channelId, const std::string& url,
                                 const yul::http::Response& response);
  bool prv_saveChannelImage(const data::Channel& channel, const std::string& bytes,
                            const std::optional<std::string>& url);
  bool prv_adopt(const Path& file, bool isRecorded);

  const std::shared_ptr<void> cookies_;
  yul::Quota unasked_{5, std::chrono::hours(1)};  // of a channel
};

}  // namespace kmx::channels
