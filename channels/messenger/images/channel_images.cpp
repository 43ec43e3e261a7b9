#include "channels/messenger/images/channel_images.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelImages::requestChannelImage(const std::string&, const std::string&) {
  yul::unbuilt("kmx::channels::ChannelImages::requestChannelImage");
}

void ChannelImages::uploadChannelImage(const std::string&, const std::optional<std::string>&,
                                       const std::string&, std::string) {
  yul::unbuilt("kmx::channels::ChannelImages::uploadChannelImage");
}

void ChannelImages::upload(Upload, std::function<void(yul::http::Response&)>,
                           std::function<void()>) {
  yul::unbuilt("kmx::channels::ChannelImages::upload");
}

bool ChannelImages::parseUploadResponse(const std::string&, const yul::http::Response&, bool&,
                                        std::string&) {
  yul::unbuilt("kmx::channels::ChannelImages::parseUploadResponse");
}

void ChannelImages::requestMediaStorageAttributes(const std::string&, std::function<void()>,
                                                  std::function<void()>) {
  yul::unbuilt("kmx::channels::ChannelImages::requestMediaStorageAttributes");
}

void ChannelImages::savePendingAvatar(data::Channel&, const std::string&) {
  yul::unbuilt("kmx::channels::ChannelImages::savePendingAvatar");
}

bool ChannelImages::promotePendingAvatar(data::Channel&, const std::string&) {
  yul::unbuilt("kmx::channels::ChannelImages::promotePendingAvatar");
}

void ChannelImages::removeImageFiles(const std::string&, bool, bool) {
  yul::unbuilt("kmx::channels::ChannelImages::removeImageFiles");
}

bool ChannelImages::readImageFile(const std::string&, std::string&) {
  yul::unbuilt("kmx::channels::ChannelImages::readImageFile");
}

bool ChannelImages::saveImage(const std::string&, const std::string&) {
  yul::unbuilt("kmx::channels::ChannelImages::saveImage");
}

}  // namespace kmx::channels
