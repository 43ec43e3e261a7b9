/*
 * Merges channel details from the service into the stored record and then carries out what follows
 * from the change. A full response and a push both end in applyChannelDetails, which loads the old
 * state, stores the new one in a transaction of its own, and afterwards deals with the picture,
 * the UI and the chats by comparing with the old state. Pushes count as partial and can be dropped
 * as outdated. For channels that need not have a record, cache decides whether the details are
 * stored or just held in memory.
 */
#include "channels/messenger/directory/channel_details.h"

#include "channels/messenger/chats/channel_chats.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/service/image_lists.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/chat.h"
#include "ports/ui/transaction.h"
#include "store/people/user.h"
#include "store/query.h"

namespace kmx::channels {

using data::Channel;
using data::ChannelData;

bool ChannelDetails::applyChannelDetails(const Object& details, const Source& source) try {
  const auto channelId = details.get("id").asString();
  // This is the state before the update and is not reloaded. The checks on time and blocking below
  // depend on that.
  const auto channel = source.channelDataId ? Channel(core_.db, *source.channelDataId)
                                            : Channel(core_.db, channelId);
  ChannelData::Fields fields{.id = source.channelDataId, .externalId = channelId};
  owner_.reader->readChannelJson(details, source.isPartial, fields);
  // Only partial details are checked for age. With 2000 stored, a push of 1500 is dropped, while
  // one of 2000 is applied, since equal times pass. Dropping counts as success.
  if (source.isPartial && fields.lastModificationTime &&
      channel.data.lastModificationTime > *fields.lastModificationTime) {
    return true;  // an older edit that was overtaken
  }
  const auto avatar = json::readChannelAvatar(details);
  if (avatar.imageUrl) {
    fields.imageUrl = avatar.imageUrl;
    fields.imageJson.emplace(avatar.imageJson);
  }
  {
    // The transaction ends with this block, so the downloads and messages below start from
    // committed data. Returning early leaves without a commit.
    db::Transaction transaction(core_.db);
    if (!ChannelData::apply(core_.db, fields)) {
      YUL_LOG(2) << messengerName << ": Can't record channel data with channelId=" << channelId;
      return false;
    }
    transaction.commit();
  }
  // The new URL must be stored before the question whether a download is needed. A full-resolution
  // avatar may be settled by promoting a pending one, and then nothing is fetched.
  if (avatar.imageUrl && ChannelData::needsImageDownload(core_.db, channelId) &&
      !(avatar.isFullResolution &&
        owner_.images->promotePendingAvatar(channel.data, channelId, *avatar.imageUrl))) {
    channel.isOwner() ? owner_.images->requestChannelImage(channelId, *avatar.imageUrl)
                      : owner_.images->requestUnasked(channelId, *avatar.imageUrl);
  }
  if (channel.uri.first()) owner_.publisher->publishChannel(source.cookie, *channel.data.id, false);
  // An absent chatEnabled is not equal to false, so only details that expressly switch the chat
  // off end it.
  if (!channel.isOwner() && fields.chatEnabled == false) prv_endOwnersChat(channel, details);
  // Chats are told only when the details mention blocking and the value differs from the old one.
  if (fields.isBlocked && fields.isBlocked != channel.data.isBlocked) {
    owner_.chats->onBlockedChanged(channelId);
  }
  return true;
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't update details of channel:" << e.what();
  return false;
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse details of channel: " << e.what();
  return false;
}

void ChannelDetails::readChannelDetailsResponse(const std::string& entity) try {
  // The default Source means full details, so they are applied whatever their modification time.
  // The catch below is for an entity that can't be read at all, as applyChannelDetails handles its
  // own errors.
  applyChannelDetails(JsonReader(entity), {});
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse details of channel:" << e.what();
}

// A chat that is going on, with the owner's address known, may be finished.
void ChannelDetails::prv_endOwnersChat(const Channel& channel, const Object& details) try {
  core::UiTransaction transaction(core_.db, core_.ui);
  std::unique_ptr<kmx::data::User> owner;
  data::Chat chat(core_.db, details.get("id").asString(), std::nullopt, nullptr, &owner);
  // The owner was filled in by the chat's constructor through the pointer passed to it. Returning
  // here leaves the transaction uncommitted.
  if (!channel.ownerId || owner->channelOwnerPin) return;
  std::optional<std::int64_t> time;
  if (const auto modified = details.find("lastModifiedTime")) {
    time = modified->asValue().asOptional<std::int64_t>();
  }
  // The division happens inside the condition and changes the time for good: 1700000000000 becomes
  // 1700000000, which fits. 3000000000000 becomes 3000000000, above the limit of 2147483647, so
  // the time is dropped and recordLeaving gets none.
  if (time && (*time /= 1000) > std::numeric_limits<std::int32_t>::max()) {
    YUL_LOG(6) << messengerName << ": Timestamp is greater than 32 bits. Will proceed to use "
               << "current timestamp of user: " << *time;
    time.reset();
  }
  owner_.chats->recordLeaving(chat, *owner, time);
  transaction.commit();
} catch (const not_found& e) {
  YUL_LOG(6) << messengerName
             << ": Couldn't retrieve channel chat or channel owner user: " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Couldn't load/update conversation between local user and channel owner: "
             << e.what();
}

void ChannelDetails::onChannelPush(const Object& details) {
  const auto channelId = details.get("id").asString();
  applyChannelDetails(details, {.isPartial = true});
  // An owner's statistics are refreshed even if the details were dropped as outdated or could not
  // be stored.
  if (Channel::isOwner(core_.db, channelId)) owner_.publisher->refreshStats(channelId);
}

// The externalId must be set. An existing record is updated and read back, so the result also has
// what the fields leave out. Without a record, one is created only if something refers to the
// channel; otherwise the result lives in memory alone. A failed update throws db_error, which the
// caller has to handle.
Channel ChannelDetails::cache(const ChannelData::Fields& fields) {
  auto& db = core_.db;
  const auto& channelId = *fields.externalId;
  if (ChannelData::exists(db, channelId)) {
    if (ChannelData::apply(db, fields)) return Channel(db, channelId);
    throw db_error("Can't update ChannelData record with channelId=" + channelId);
  }
  return Channel(
      db, ChannelData::isReferenced(db, channelId) ? ChannelData(db, fields) : ChannelData(fields));
}

}  // namespace kmx::channels
