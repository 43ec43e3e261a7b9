#pragma once

#include <functional>
#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Pictures of channels and posts go to a file store; the channels service is given the store's
// "publish result". Address and credential of the store come from the service, for each channel.
class ImageUploads : public yul::Concern<ChannelMessenger> {
 public:
  ImageUploads(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core);

  // A file that the user has named.
  enum class Reading { Done, InvalidPath, TooLarge };
  Reading readImageFile(const std::string& path, const char* kind, std::string& bytes) const;

  // One of the functions will be called. A refused credential is fetched anew, once.
  struct Upload {
    std::string channelId;
    std::string bytes;
    bool isChannelImage = false;
    std::optional<std::string> crop = {};
    std::optional<std::string> hash = {};
    std::string
        attributesName;  // for the log: address and credential, and what they are needed for
    std::function<bool()> isWanted = {};  // asked before a second attempt
    std::function<void(const std::string& publishResult, const std::string& bytes)> onPublished;
    std::function<void(bool isRefused)> onFailure;  // refused: by the store's status, or twice
  };
  void uploadImage(Upload upload);

 private:
  struct Attempt : Upload {
    bool retried = false;
  };
  using Shared = std::shared_ptr<Attempt>;

  void prv_upload(const Shared& upload);
  void prv_requestMediaStorageAttributes(const Shared& upload);
  bool prv_onMediaStorageAttributes(const std::string& channelId,
                                    const yul::http::Response& response);
  void prv_onUploaded(const Shared& upload, const yul::http::Response& response);
  std::optional<std::string> prv_parseUploadResponse(const std::string& channelId,
                                                     const std::string& entity,
                                                     bool& needsAttributes);

  const std::shared_ptr<void> cookies_;
};

}  // namespace kmx::channels
