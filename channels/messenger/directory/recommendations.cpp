/*
 * Looks after the channels recommended to the user: it lists the stored ones, takes in new ones
 * pushed by the service, and drops those the user ignores. sendRecommendedChannels also has their
 * details fetched again once detailsExpiry_ has passed, and each response updates the channel
 * cache and the interface by itself. Storing or removing a recommendation can leave channels
 * dropped, and these are handed to removal's reportRemoved. The push and ignore handlers change
 * the store in a transaction and tell the interface after the commit.
 */
#include "channels/messenger/directory/recommendations.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/recommendation.h"

namespace kmx::channels {

using data::Channel;
using data::ChannelRecommendation;

void Recommendations::sendRecommendedChannels(const SendArgs& args) {
  std::vector<ChannelRecommendation> recommendations;
  if (!ChannelRecommendation::loadAll({core_.db}, recommendations, kmxChannelExternalId)) {
    YUL_LOG(2) << messengerName
               << ": Can't process requestListAll for recommende channals; return an empty list";
    return sendNone(core_.ui, listAll, list::recommendedChannel, args);
  }
  sendList(core_.ui, listAll, list::recommendedChannel, recommendations, args);

  std::vector<Channel> channels;
  for (const auto& recommendation : recommendations) {
    const auto& id = recommendation.channelExternalId;
    // A channel that can't be loaded is logged and missing from the list below; its recommendation
    // has already been sent.
    kmx::data::succeeds(
        messengerName, ": Failed to retrieve cached channel data for channelId " + id + ": ",
        [&] { channels.emplace_back(core_.db, id); }, 3);
  }
  sendList(core_.ui, listAdd, list::channel, channels, args);

  const auto now = yul::io::Clock::now();
  if (now < detailsExpiry_) return;
  // Tells whether each request could be started, not whether it was answered. If one of three
  // can't be, the expiry stays as it was and the next call asks for all three again; a bad
  // response later doesn't bring that forward.
  bool areAllRequested = true;
  for (const auto& recommendation : recommendations) {
    const auto& id = recommendation.channelExternalId;
    // The id is copied into the callback because the list of recommendations ends with this
    // method.
    if (!core_.client.get(core_.client.channelDetailsPath(id), [id, this](const auto& response) {
          prv_onRecommendedChannelDetails(id, response);
        })) {
      YUL_LOG(2) << messengerName << ": Can't request channelId=" << inQuotes(id)
                 << " details for recommended channel";
      areAllRequested = false;
    }
  }
  if (areAllRequested) detailsExpiry_ = now + owner_.options.minRecommendedChannelsCacheTime;
}

void Recommendations::prv_onRecommendedChannelDetails(const std::string& channelId,
                                                      const Response& response) try {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Can't parse details of channelId=" << inQuotes(channelId)
               << ": " << response.status;
    return;
  }
  // Storing comes first, and what is sent is the channel that cache returns. If it throws, neither
  // the interface nor the image request sees the new details.
  const auto channel = owner_.details->cache(
      owner_.reader->readChannelFields(JsonReader(response.entity), channelId));
  sendOne(core_.ui, listAdd, list::channel, channel);
  owner_.images->requestIfNeeded(channel.data);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't update the channel cache data for channelId=" << inQuotes(channelId)
             << ": " << e.what();
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse details of channel:" << e.what();
}

void Recommendations::onChannelRecommendationPush(const JsonReader& object) {
  // Stands outside the try, which handles database errors alone: a push with missing or malformed
  // members ends in a json_error for the caller.
  const auto channelId = object.get("id").asString();
  try {
    Transaction transaction(core_.db.database());
    // Checked within the transaction that would store the recommendation. Returning here leaves it
    // uncommitted, with nothing written.
    if (Channel::exists(core_.db, channelId)) {
      YUL_LOG(4) << messengerName
                 << ": Receive channel recommendation request for channelId=" << inQuotes(channelId)
                 << " which is already owned or subscribed by the user; ignore";
      return;
    }
    const auto fields = owner_.reader->readChannelFields(object, channelId);
    std::vector<ChannelExternalUri> dropped;
    // Constructing this object stores the recommendation. The limit is applied at the same time,
    // and the channels that had to make way come back in dropped.
    const ChannelRecommendation recommendation(core_.db, channelId,
                                               owner_.options.maxChannelRecommendations, dropped,
                                               kmxChannelExternalId);
    const auto channel = owner_.details->cache(fields);
    // The messages below wait for this: a db_error up to here goes to the handler before anything
    // has been announced.
    transaction.commit();
    for (const auto& uri : dropped) owner_.removal->reportRemoved(uri);
    // The channel goes out ahead of the recommendation that refers to it.
    sendOne(core_.ui, listAdd, list::channel, channel);
    sendOne(core_.ui, listAdd, list::recommendedChannel, recommendation);
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Can't process channel recommendation request for channelId="
               << inQuotes(channelId) << ": " << e.what();
  }
}

void Recommendations::channelIgnoreRecommended(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  try {
    Transaction transaction(core_.db.database());
    // Decides at the end whether the channel may leave the interface's channel list as well. One
    // that the user owns or subscribes to loses its recommendation and stays listed.
    const bool isStored = Channel::exists(core_.db, channelId);
    if (isStored) {
      YUL_LOG(4) << messengerName << ": Receive channelIgnoreRecommended request for channelId="
                 << inQuotes(channelId) << " but it is already owned or subscribed by the user; "
                 << "continue to remove the recommended channel";
    }
    std::optional<ChannelExternalUri> dropped;
    // False ends the request without a commit and without a message to the interface.
    if (!ChannelRecommendation::remove(core_.db, channelId, dropped)) return;
    transaction.commit();
    owner_.removal->reportRemoved(dropped);
    const Emittable key("uri", uriOf(channelId));
    sendOne(core_.ui, listRemove, list::recommendedChannel, key);
    if (!isStored) sendOne(core_.ui, listRemove, list::channel, key);
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Can't process channelIgnoreRecommended request for channelId="
               << inQuotes(channelId) << ": " << e.what();
  }
}

void Recommendations::removeRecommendation(const std::string& channelId) {
  std::optional<ChannelExternalUri> dropped;
  // The KMX channel is ruled out first because its record, made by markAutoSubscribed, has to
  // outlast the removal of recommendations. Database errors aren't caught here and reach the
  // caller.
  if (channelId != kmxChannelExternalId && ChannelRecommendation::exists(core_.db, channelId) &&
      ChannelRecommendation::remove(core_.db, channelId, dropped)) {
    sendOne(core_.ui, listRemove, list::recommendedChannel, Emittable("uri", uriOf(channelId)));
    owner_.removal->reportRemoved(dropped);
  }
}

void Recommendations::markAutoSubscribed() try {
  std::vector<ChannelExternalUri> dropped;
  // The object is discarded at once; it is constructed for the record it stores. The usual limit
  // applies, so this can push out other recommendations, which are reported below.
  ChannelRecommendation(core_.db, kmxChannelExternalId, owner_.options.maxChannelRecommendations,
                        dropped, kmxChannelExternalId);
  for (const auto& uri : dropped) owner_.removal->reportRemoved(uri);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't create a record for auto subscribing KMX channel: " << e.what();
}

}  // namespace kmx::channels
