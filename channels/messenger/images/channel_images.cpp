#include "channels/messenger/images/channel_images.h"

#include "channels/messenger/directory/channel_publisher.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "store/files.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

namespace fs = std::filesystem;
using data::ChannelData;

constexpr char pendingName[] = "pending_image";
constexpr char avatarPrefix[] = "image";

// Each avatar has a name of its own, so that the screen sees that it is another.
fs::path newAvatarFile(const fs::path& directory) {
  return directory / (avatarPrefix + std::to_string(kmx::data::nowInMilliseconds()));
}

// Of what a link leads to.
bool hasType(const fs::path& path, fs::file_type type) {
  std::error_code error;
  const auto status = fs::status(path, error);
  if (!fs::status_known(status)) {
    YUL_LOG(3) << messengerName << ": Failed to check for the existence of "
               << (type == fs::file_type::directory ? "dir=" : "file=") << path << ": "
               << error.message();
  }
  return status.type() == type;
}

bool canSaveIn(const fs::path& directory, const std::string& what) {
  if (hasType(directory, fs::file_type::directory)) return true;
  YUL_LOG(2) << messengerName << ": Unable to save " << what << "; data directory=" << directory
             << " does not exist";
  return false;
}

void removeOtherAvatars(const fs::path& kept) {
  std::error_code error;
  std::vector<fs::path> others;
  for (fs::directory_iterator entry(kept.parent_path(), error), end; !error && entry != end;
       entry.increment(error)) {
    const auto name = entry->path().filename().string();
    if (name != kept.filename() && (name == pendingName || name.starts_with(avatarPrefix))) {
      others.push_back(entry->path());
    }
  }
  for (const auto& path : others) {
    fs::remove_all(path, error);
    if (!error) continue;
    YUL_LOG(3) << messengerName << ": Ignoring failure to remove image file/directory = " << path
               << ", received: " << error.message();
  }
}

}  // namespace

ChannelImages::ChannelImages(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core)
    : Concern(owner, core),
      cookies_(yul::http::Share(core.http.curl(), yul::http::Share::Cookies).handle()) {}

bool ChannelImages::download(const std::string& url,
                             std::function<void(const Response&)> completion) {
  yul::http::RequestOptions options;
  options.timeout = owner_.options.imageTimeout.count();
  options.maxResponseSize = owner_.options.maxImageSize;
  options.limitResponseSize = true;
  options.share = cookies_;
  options.addHeader("User-Agent", core_.profile.userAgent());
  return core_.http.sendRequest(std::move(completion), url, options);
}

bool ChannelImages::saveImage(const std::string& bytes, const Path& path) const {
  const auto& permissions = owner_.options.filePermissions;
  yul::os::Unlinker part(path.string() + ".part");
  if (!yul::string::writeFile(part.path(), bytes, permissions.mode)) {
    YUL_LOG(2) << messengerName << ": Can't write " << bytes.size() << " byte image to " << path
               << "; discarding";
    return false;
  }
  if (!permissions.apply(part.path())) {
    YUL_LOG(2) << messengerName << ": Can't set permissions on image " << path << "; discarding";
    return false;
  }
  std::error_code error;
  fs::rename(part.path(), path, error);
  if (error) {
    YUL_LOG(2) << messengerName << ": Can't save image as " << path
               << "; discarding: " << error.message();
  }
  return !error;
}

// Avatars from the service.

void ChannelImages::requestIfNeeded(const ChannelData& channel) {
  // One without a record has no folder.
  if (channel.id && channel.externalId && channel.imageUrl && channel.needsImageDownload()) {
    requestChannelImage(*channel.externalId, *channel.imageUrl);
  }
}

void ChannelImages::requestUnasked(const std::string& channelId, const std::string& url) {
  if (!unasked_.take(channelId)) {
    YUL_LOG(4) << messengerName << ": The avatar of channelId=" << inQuotes(channelId)
               << " changes too often; fetching it when it is asked for";
    return;
  }
  requestChannelImage(channelId, url);
}

void ChannelImages::requestChannelImage(const std::string& channelId, const std::string& url) {
  if (!download(url, [=, this](const Response& response) {
        prv_onChannelImageFetched(channelId, url, response);
      })) {
    YUL_LOG(2) << messengerName << ": Can't request image for channelId=" << inQuotes(channelId);
  }
}

void ChannelImages::prv_onChannelImageFetched(const std::string& channelId, const std::string& url,
                                              const Response& response) try {
  if (!response.isGood()) {
    YUL_LOG(2) << messengerName << ": Error fetching image for channelId=" << inQuotes(channelId)
               << ": " << response;
    return;
  }
  prv_saveChannelImage(data::Channel(core_.db, channelId), response.entity, url);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't find channelId=" << inQuotes(channelId)
             << " to save image; discarding: " << e.what();
}

// Stores and shows the image of a URL, or without one that of a channel in creation.
bool ChannelImages::prv_saveChannelImage(const data::Channel& channel, const std::string& bytes,
                                         const std::optional<std::string>& url) {
  const auto& data = channel.data;
  const auto name = url ? "channelId=" + inQuotes(*data.externalId)
                        : "channelDataId=" + inQuotes(std::to_string(*data.id));
  const fs::path directory = data.getDirectory(core_.db);
  if (!canSaveIn(directory, "avatar for " + name)) return false;
  const auto file = url ? newAvatarFile(directory) : directory / pendingName;
  if (!saveImage(bytes, file)) {
    YUL_LOG(2) << messengerName << ": Failed to save avatar image for " << name << "; discarding";
    return false;
  }
  if (!prv_adopt(file, url ? ChannelData::setImagePath(core_.db, *data.externalId, *url, file)
                           : ChannelData::setImagePath(core_.db, *data.id, file))) {
    YUL_LOG(2) << messengerName << ": Failed to update avatar image path=" << file << " for "
               << name << "; discarding";
    return false;
  }
  sendOne(core_.ui, listChange, list::channel,
          changeOf("uri", channel.uri.text(), "imagePath", "file://" + file.string()));
  return true;
}

// The former avatar goes only when the record names the new one; else that goes.
bool ChannelImages::prv_adopt(const Path& file, bool isRecorded) {
  if (isRecorded) {
    kmx::data::files::afterCommit(core_.db, [file] { removeOtherAvatars(file); });
  } else {
    const yul::os::Unlinker discarded(file);
  }
  return isRecorded;
}

// Avatars of the user's own.

void ChannelImages::savePendingAvatar(const ChannelData& channel, const std::string& bytes) {
  const fs::path directory = channel.getDirectory(core_.db);
  const auto what = "pending avatar for channelId=" + *channel.externalId;
  if (canSaveIn(directory, what) && !saveImage(bytes, directory / pendingName)) {
    YUL_LOG(2) << messengerName << ": Failed to save " << what << "; discarding";
  }
}

void ChannelImages::dropPendingAvatar(const std::string& channelId) {
  if (!ChannelData::exists(core_.db, channelId)) return;
  const ChannelData channel(core_.db, channelId);
  const auto file = fs::path(channel.getDirectory(core_.db)) / pendingName;
  const yul::os::Unlinker dropped(file);
  if (channel.imagePath != file) return;
  // It was the picture of a new channel, which the service hasn't taken.
  if (ChannelData::clearImagePath(core_.db, channelId)) {
    owner_.publisher->publishChannel({}, *channel.id, false);
  }
}

void ChannelImages::discardPendingAvatar(const std::string& channelId, const Path& file) {
  if (ChannelData::exists(core_.db, channelId) &&
      file == fs::path(ChannelData(core_.db, channelId).getDirectory(core_.db)) / pendingName) {
    dropPendingAvatar(channelId);
  }
}

bool ChannelImages::savePendingChannelImage(const data::Channel& channel,
                                            const std::string& bytes) {
  return prv_saveChannelImage(channel, bytes, std::nullopt);
}

bool ChannelImages::promotePendingAvatar(const ChannelData& channel, const std::string& channelId,
                                         const std::string& imageUrl) {
  const fs::path directory = channel.getDirectory(core_.db);
  const auto what = "pending avatar as avatar for channelId=" + channelId;
  if (!canSaveIn(directory, what)) return false;
  if (!hasType(directory / pendingName, fs::file_type::regular)) {
    YUL_LOG(6) << messengerName << ": Unable to save " << what << "; no pending avatar file found";
    return false;
  }
  const auto file = newAvatarFile(directory);
  std::error_code error;
  fs::rename(directory / pendingName, file, error);
  if (error) {
    YUL_LOG(2) << messengerName << ": Unable to rename pending avatar image path to=" << file
               << " for channelId=" << inQuotes(channelId) << ": " << error.message();
    return false;
  }
  if (!prv_adopt(file, ChannelData::setImagePath(core_.db, channelId, imageUrl, file))) {
    YUL_LOG(2) << messengerName << ": Unable to update avatar image path to=" << file
               << " for channelId=" << inQuotes(channelId) << "; discarding";
    return false;
  }
  YUL_LOG(5) << messengerName << ": Set " << what;
  return true;
}

}  // namespace kmx::channels
