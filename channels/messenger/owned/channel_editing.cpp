#include "channels/messenger/owned/channel_editing.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/images/image_uploads.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/owned/channel_requests.h"
#include "channels/steps.h"
#include "runtime/guarded.h"

namespace kmx::channels {
namespace {

using data::Channel;

bool isOwnAndCreated(const Channel& channel, const char* failure) {
  if (channel.isOwner() && channel.status == Channel::Status::Created) return true;
  YUL_LOG(3) << messengerName << failure
             << (channel.isOwner() ? " Status is not created for" : " User does not own")
             << " channelId=" << *channel.data.externalId;
  return false;
}

}  // namespace

// Changing.

void ChannelEditing::listChangeChannel(const JsonArray& elements) {
  for (const auto& element : elements) {
    std::string channelId;
    try {
      channelId = channelIdOf(element.asObject(), "uri");
      prv_change(channelId, element.asObject());
    } catch (const json_error& e) {
      YUL_LOG(3) << messengerName << ": Skipping channel that can not be parsed: " << e.what();
    } catch (const data::invalid_remote_data& e) {
      YUL_LOG(3) << messengerName << ": Failed to parse office hour interval; skipping change for "
                 << "channelId=" << inQuotes(channelId) << ": " << e.what();
    } catch (const not_found&) {
      YUL_LOG(3) << messengerName << ": Can't update channel. channelId=" << inQuotes(channelId)
                 << " does not exist.";
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName
                 << ": Can't update channel. Failed to lookup channelId=" << inQuotes(channelId)
                 << ": " << e.what();
    }
  }
}

void ChannelEditing::prv_change(const std::string& channelId, const JsonReader& element) {
  YUL_LOG(5) << messengerName
             << ": Processing request to update channel with channelId=" << channelId;
  const Channel channel(core_.db, channelId);
  if (!isOwnAndCreated(channel, ": Can't update channel.")) return;
  const auto body = writeChannelUpdate(channelId, element);
  if (!body) return;
  if (*body != "{}" && !prv_put(channelId, *body)) {
    YUL_LOG(2) << messengerName
               << ": Can't request channel update for channelId=" << inQuotes(channelId);
  }
  const auto path = element.getOptionalString("imagePath");
  std::string image;
  if (path && prv_readChannelImage(channel.uri, *path, image)) {
    prv_uploadChannelImage(channelId, *path, std::move(image));
  }
}

bool ChannelEditing::prv_put(const std::string& channelId, const std::string& body, bool isAvatar) {
  const auto onResponse = [=, this](const Response& response) {
    prv_onChannelUpdated(channelId, response);
    if (isAvatar) owner_.images->dropPendingAvatar(channelId);
  };
  if (core_.client.put(core_.client.channelPath(channelId), body, onResponse)) return true;
  prv_respondWithError(ChannelExternalUri(channelId), Error::NetworkFailure);
  return false;
}

void ChannelEditing::prv_onChannelUpdated(const std::string& channelId, const Response& response) {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Failed to update channel: " << response;
    if (owner_.removal->isGone(response, channelId)) return;
    return prv_respondWithError(ChannelExternalUri(channelId), prv_errorOf(response));
  }
  YUL_LOG(5) << messengerName
             << ": Processing successful response when updating channelId=" << inQuotes(channelId);
  owner_.details->readChannelDetailsResponse(response.entity);
}

// The avatar.

bool ChannelEditing::prv_readChannelImage(const protocol::ChannelUri& uri, const std::string& path,
                                          std::string& bytes) {
  using Reading = ImageUploads::Reading;
  YUL_LOG(5) << messengerName << ": Updating channel with URI=" << uri
             << " with image sourced from " << std::filesystem::path(path);
  const auto result = owner_.uploads->readImageFile(path, "channel avatar", bytes);
  if (result == Reading::Done) return true;
  prv_respondWithError(
      uri, result == Reading::TooLarge ? Error::ImageTooLarge : Error::ImageInvalidPath);
  return false;
}

void ChannelEditing::prv_uploadChannelImage(const std::string& channelId, const std::string& path,
                                            std::string bytes) {
  const auto onPublished = [=, this](const std::string& avatarUrl, const std::string& image) {
    YUL_LOG(5) << messengerName << ": Successfully uploaded image for channelId=" << channelId;
    yul::guarded(messengerName, [&] {
      if (!Channel::isOwner(core_.db, channelId)) return;  // it has gone meanwhile
      owner_.images->savePendingAvatar(data::ChannelData(core_.db, channelId), image);
      prv_updateChannelImageOnServer(channelId, avatarUrl);
    });
    turns_.onUploadEnded(channelId);
  };
  const auto onFailure = [=, this](bool isRefused) {
    prv_respondWithError(ChannelExternalUri(channelId), Error::NetworkFailure);
    if (isRefused) owner_.images->discardPendingAvatar(channelId, path);
    turns_.onUploadEnded(channelId);
  };
  const ImageUploads::Upload upload{
      .channelId = channelId,
      .bytes = std::move(bytes),
      .isChannelImage = true,
      .attributesName =
          "the media storage attributes of uploading image for channel with channelId=" + channelId,
      .onPublished = onPublished,
      .onFailure = onFailure};
  turns_.takeUpload(channelId, [=, this] { owner_.uploads->uploadImage(upload); });
}

void ChannelEditing::prv_updateChannelImageOnServer(const std::string& channelId,
                                                    const std::string& avatarUrl) {
  YUL_LOG(5) << messengerName << ": Updating image data on server for channelId=" << channelId;
  if (!prv_put(channelId, jsonText([&](JsonWriter& body) { body.add("avatarUrl", avatarUrl); }),
               true)) {
    YUL_LOG(2) << messengerName
               << ": Can't update Channel image information for channelId=" << inQuotes(channelId);
    owner_.images->dropPendingAvatar(channelId);
  }
}

// Removing.

void ChannelEditing::channelRemoveOwned(const UiRequest& request) {
  const auto uri = request.body.get("channelUri").as<protocol::ChannelUri>();
  const auto cookie = request.body.getOptionalString("cookie");
  uri.first() ? prv_requestChannelDelete(uri.first()->value(), cookie)
              : prv_removeFailed(uri.second()->value(), cookie);
}

void ChannelEditing::prv_removeFailed(std::int64_t id, const Text& cookie) try {
  YUL_LOG(5) << messengerName << ": Processing request to remove channel id=" << id;
  const bool isOwner = Channel::isOwner(core_.db, id);
  Channel::Removed removed;
  if (Channel::exists(core_.db, id) &&
      !(isOwner && Channel::removeIfFailed(core_.db, id, &removed))) {
    YUL_LOG(3) << messengerName << ": Ignoring request to remove " << (isOwner ? "" : "not ")
               << "owned channel id=" << id;
    return;
  }
  owner_.removal->reportRemoved(removed);
  sendOne(core_.ui, listRemove, list::localChannel,
          Emittable("uri", protocol::ChannelInternalUri(id)), {.cookie = cookie});
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Failed to remove channel with id=" << id << ": " << e.what();
}

void ChannelEditing::prv_requestChannelDelete(const std::string& channelId,
                                              const Text& cookie) try {
  const Channel channel(core_.db, channelId);
  if (!isOwnAndCreated(channel, ": Can't remove channel.")) return;
  if (!core_.client.send({yul::http::Method::DELETE,
                          core_.client.channelPath(channelId),
                          {},
                          [=, this](const auto& response) {
                            prv_onChannelDeleted(channelId, cookie, response);
                          }})) {
    YUL_LOG(2) << messengerName
               << ": Can't request channel delete for channelId=" << inQuotes(channelId);
    prv_respondWithError(channel.uri, Error::NetworkFailure, cookie);
  }
} catch (const not_found&) {
  YUL_LOG(4) << messengerName << ": Can't delete channel. channelId=" << inQuotes(channelId)
             << " does not exist; sending listRemove to keep lists in sync";
  sendOne(core_.ui, listRemove, list::localChannel, Emittable("uri", uriOf(channelId)),
          {.cookie = cookie});
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't delete channel. Failed to lookup channelId=" << inQuotes(channelId) << ": "
             << e.what();
}

void ChannelEditing::prv_onChannelDeleted(const std::string& channelId, const Text& cookie,
                                          const Response& response) try {
  const ChannelExternalUri uri(channelId);
  if (response.status != 200) {
    if (owner_.removal->isGone(response, channelId, cookie)) return;
    YUL_LOG(2) << messengerName << ": Can't remove channelId=" << channelId << ": " << response;
    prv_respondWithError(uri, prv_errorOf(response), cookie);
  } else if (Channel::exists(core_.db, channelId)) {
    owner_.removal->removeLocalChannel(Channel(core_.db, channelId), {.cookie = cookie});
  } else {
    sendOne(core_.ui, listRemove, list::localChannel, Emittable("uri", uri), {.cookie = cookie});
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Failed to load channel with channelId=" << channelId
             << "; it will not be transitioned to a remote channel: " << e.what();
}

// Failures.

ChannelEditing::Error::type ChannelEditing::prv_errorOf(const Response& response) {
  return response.status == 401 ? Error::AuthorizationFailure : Error::NetworkFailure;
}

void ChannelEditing::prv_respondWithError(const protocol::ChannelUri& uri, Error::type error,
                                          const Text& cookie,
                                          std::optional<Channel::Status::type> status) {
  try {
    const auto id = uri.first() ? data::ChannelData::getId(core_.db, uri.first()->value())
                                : uri.second()->value();
    YUL_LOG(4) << messengerName
               << ": Responding with error when creating or updating channel with id=" << id;
    if (!Channel::update(core_.db, {.id = id, .status = status, .error = error})) {
      YUL_LOG(4) << messengerName << ": Failed to update channel with id=" << id
                 << " with mostRecentError=" << error
                 << (status ? " and status=" + printed(*status) : "");
    }
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Failed update local channel using URI=" << uri
               << " with error=" << error << ": " << e.what();
  }
  const auto element = jsonText([&](JsonWriter& members) {
    members.add("uri", uri.text()).add("mostRecentError", printed(error));
    if (status) members.add("status", printed(*status));
  });
  sendOne(core_.ui, listChange, list::channel, element, {.cookie = cookie});
}

}  // namespace kmx::channels
