#pragma once

#include <functional>
#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace yul::http {
struct Response;
}

namespace kmx::channels::data {
class Channel;
}

namespace kmx::channels {

// Pictures of channels and posts: files, downloads, uploads to the media store.
class ChannelImages : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void requestChannelImage(const std::string& channelId, const std::string& url);
  void uploadChannelImage(const std::string& channelId, const std::optional<std::string>& cookie,
                          const std::string& path, std::string bytes);

  struct Upload {
    std::string channelId;
    std::string bytes;
    std::optional<std::string> crop = {};
    std::optional<std::string> hash = {};
    bool isChannelImage = false;
  };
  // One of the functions will be called.
  void upload(Upload upload, std::function<void(yul::http::Response&)> onResponse,
              std::function<void()> onFailure);
  // Whether the picture is published; the store may want other attributes first.
  bool parseUploadResponse(const std::string& channelId, const yul::http::Response& response,
                           bool& needsAttributes, std::string& publishResult);

  void requestMediaStorageAttributes(const std::string& channelId, std::function<void()> onSuccess,
                                     std::function<void()> onFailure);

  // An own channel's new avatar is kept aside until the service has it.
  void savePendingAvatar(data::Channel& channel, const std::string& bytes);
  bool promotePendingAvatar(data::Channel& channel, const std::string& imageUrl);
  void removeImageFiles(const std::string& directory, bool pending, bool others);

  bool readImageFile(const std::string& path, std::string& bytes);  // one that the user named
  bool saveImage(const std::string& bytes, const std::string& path);
};

}  // namespace kmx::channels
