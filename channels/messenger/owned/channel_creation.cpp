
#include "channels/client/channels_client.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/account/resync.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/owned/channel_editing.h"
#include "channels/messenger/owned/channel_requests.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"

namespace kmx::channels {

using data::Channel;
using protocol::ChannelInternalUri;

void ChannelEditing::channelCreate(const UiRequest& request) {
  YUL_LOG(5) << messengerName << ": Creating channel";
  const auto fields = readNewChannel(request.body);
  const auto chosenImage = request.body.getOptionalString("imagePath");
  std::optional<std::int64_t> created;
  try {
    const Channel channel(core_.db, true, {.status = Channel::Status::Pending}, fields);
    const auto id = created.emplace(*channel.channelId);
    owner_.publisher->publishChannel({}, id, true);
    // The picture can be uploaded only when the service has the channel.
    std::string image;
    if (chosenImage && prv_readChannelImage(channel.uri, *chosenImage, image) && !image.empty() &&
        !owner_.images->savePendingChannelImage(channel, image)) {
      prv_respondWithError(channel.uri, Error::NetworkFailure);
    }
    const data::ChannelData stored(core_.db, id);
    owner_.globals->asOwner(
        "creating channel",
        [=, this] { prv_requestChannelCreate(id, stored.imagePath, writeNewChannel(stored)); },
        [=, this] { prv_failCreation(id); });
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Failed to insert channel: " << e.what();
    if (created) prv_failCreation(*created);
  }
}

void ChannelEditing::prv_requestChannelCreate(std::int64_t id, const Text& imagePath,
                                              const std::string& body) {
  const auto onResponse = [=, this](const Response& response) {
    if (response.status != 201) {
      YUL_LOG(2) << messengerName << ": Can't create channel: " << response;
      return prv_failCreation(id, prv_errorOf(response));
    }
    YUL_LOG(5) << messengerName << ": Processing create channel response status " << response.status
               << " for channel with id=" << id;
    try {
      if (prv_onChannelCreated(id, imagePath, response.entity)) return;
    } catch (const json_error& e) {
      YUL_LOG(2) << messengerName << ": Can't parse details of channel: " << e.what();
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName << ": Failed to record created channel id=" << id << ": "
                 << e.what();
    }
    prv_failCreation(id);
  };
  if (!core_.client.post(core_.client.urlPrefix() + "channels/", body, onResponse)) {
    YUL_LOG(2) << messengerName << ": Can't request channel creation for id=\"" << id << '"';
    prv_failCreation(id);
  }
}

// False, or an exception, when nothing was stored.
bool ChannelEditing::prv_onChannelCreated(std::int64_t id, const Text& imagePath,
                                          const std::string& entity) {
  const JsonReader details(entity);
  const auto channelId = details.get("id").asString();
  // A push or a resync may have been quicker.
  const bool isDuplicate = Channel::exists(core_.db, channelId);
  const ChannelInternalUri pending(id);
  std::string image;
  if (imagePath) {
    prv_readChannelImage(
        isDuplicate ? protocol::ChannelUri(ChannelExternalUri(channelId)) : pending, *imagePath,
        image);
  }

  Transaction transaction(core_.db.database());
  if (isDuplicate) {
    YUL_LOG(5) << messengerName << ": Ignoring created channelId=" << channelId
               << ". Duplicate channel now exists. Cleaning up pending channel id=" << id;
    Channel::Removed removed;
    if (!Channel::remove(core_.db, id, &removed)) {
      YUL_LOG(2) << messengerName << ": Failed to remove pending  channel id=" << id;
      return false;
    }
    owner_.removal->reportRemoved(removed);
  } else if (!Channel::update(core_.db, {.id = id, .status = Channel::Status::Created}) ||
             !owner_.details->applyChannelDetails(details, {.channelDataId = id})) {
    YUL_LOG(2) << messengerName << ": Failed to record creation of channel with id=" << id;
    return false;
  }
  transaction.commit();

  owner_.resync->onMembershipChanged(channelId);
  sendOne(core_.ui, listRemove, list::localChannel, Emittable("uri", pending));
  if (!isDuplicate) owner_.publisher->publishChannel({}, id, true);
  if (!image.empty()) prv_uploadChannelImage(channelId, *imagePath, std::move(image));
  return true;
}

void ChannelEditing::prv_failCreation(std::int64_t id, Error::type error) {
  prv_respondWithError(ChannelInternalUri(id), error, {}, Channel::Status::Failed);
}

void ChannelEditing::onNewOwnedChannelPush(const JsonReader& push) try {
  const auto channelId = push.get("id").asString();
  if (Channel::exists(core_.db, channelId)) {
    YUL_LOG(5) << messengerName << ": The "
               << (Channel::isOwner(core_.db, channelId) ? "owned" : "subscribed")
               << " channel with channelId=" << channelId
               << " already exists; ignoring push of new owned channel";
    return;
  }
  if (!data::ChannelOwnerProfile::isCreatedOnServer(core_.db)) {
    // The answer brings the channel.
    YUL_LOG(5) << messengerName
               << ": Must retrieve owner profile from server before creating owned "
               << "channel for channelId=" << channelId;
    if (owner_.resync->requestOwnerProfile()) return;
    YUL_LOG(2) << messengerName << ": Can't resync the owner profile; ignore the push  message for "
               << "creating owned channel with channelId=" << channelId;
    return owner_.resync->retryLater();
  }
  const Channel channel(core_.db, true, {.status = Channel::Status::Created},
                        owner_.reader->readChannelFields(push, channelId));
  owner_.resync->onMembershipChanged(channelId);
  owner_.publisher->publishChannel({}, *channel.channelId, true);
  if (channel.data.imageUrl && channel.data.needsImageDownload()) {
    owner_.images->requestChannelImage(channelId, *channel.data.imageUrl);
  } else if (!owner_.resync->resyncChannel(channelId)) {
    YUL_LOG(2) << messengerName << ": Can't retrieve channel detail for channelId=" << channelId;
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't handle push message for owned channel creation: " << e.what();
}

}  // namespace kmx::channels
