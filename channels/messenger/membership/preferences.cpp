/*
 * Carries out the user's settings for a single channel. The favourite flag goes to the service
 * first and is recorded from its answer, while hiding updates and switching notifications change
 * the local store directly. The user interface is told of a new value after the store has taken
 * it. Favourite requests use the same request slot as subscribing and leaving, through
 * Subscriptions, so they are refused while such a change is pending. Their failures go back to the
 * requesting client as channelFavouriteError.
 */
#include "channels/messenger/membership/preferences.h"

#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/subscriptions.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/post.h"

namespace kmx::channels {

using data::Channel;
using data::ChannelData;
using data::ChannelPost;

// The favourite flag is the service's.

void Preferences::channelFavourite(const UiRequest& request) {
  // These values are copied into the response callback below, which runs when the request object
  // may no longer exist.
  const auto channelId = channelIdOf(request.body);
  const bool wanted = request.body.get("isFavourite").asBool();
  const auto& client = request.source;
  const auto refuse = [&](const char* error) {
    prv_respondFavouriteError(client, channelId, error);
  };
  // sendFavourite() doesn't test this itself. A second request sent now would share the pending
  // flag with the first, and whichever answer came first would clear it for both.
  if (owner_.subscriptions->isChangePending()) {
    YUL_LOG(4) << messengerName
               << ": Refusing to modify favourite of channel=" << inQuotes(channelId)
               << " while other requests are pending";
    return refuse("ChannelListChanging");
  }
  try {
    const Channel channel(core_.db, channelId);
    if (!channel.isSubscriber) {
      YUL_LOG(6) << messengerName << ": User is not subscribed to channel=" << inQuotes(channelId);
      return refuse("NotSubscribed");
    }
    // Nothing to ask of the service. If the channel is a favourite and isFavourite is true, the
    // stored channel is simply published again, which serves as the answer.
    if (channel.isFavourite == wanted) {
      YUL_LOG(6) << messengerName << ": Local channel=" << inQuotes(channelId) << " is already "
                 << (wanted ? "" : "not ") << "a favourite";
      return owner_.publisher->publishChannel({}, *channel.channelId, false);
    }
  } catch (const not_found&) {
    YUL_LOG(6) << messengerName << ": Local channel=" << inQuotes(channelId) << " cannot be found";
    return refuse("ChannelNotFound");
  } catch (const db_error&) {
    return refuse("GeneralFailure");
  }
  // False means that the request wasn't sent and the callback won't run, so the client has to be
  // answered here.
  if (!owner_.subscriptions->sendFavourite(channelId, wanted, [=, this](const Response& response) {
        prv_onFavouriteResponse(client, channelId, response);
      })) {
    YUL_LOG(2) << messengerName << ": Can't request favourite=" << (wanted ? "true" : "false")
               << " update to channel=" << inQuotes(channelId);
    refuse("GeneralFailure");
  }
}

// Ends in publishChannel() on success and in a channelFavouriteError otherwise, also when the
// answer can't be parsed or the database throws.
void Preferences::prv_onFavouriteResponse(const std::string& client, const std::string& channelId,
                                          const Response& response) try {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName
               << ": Can't change favourite flag of channelId=" << inQuotes(channelId) << ": "
               << response;
    // failureCode() does more than name the error: on a 404 that says the channel is gone, it also
    // removes the local channel.
    return prv_respondFavouriteError(client, channelId,
                                     owner_.removal->failureCode(channelId, response));
  }
  // What the service answers is recorded, not what was asked for. If true was requested and the
  // answer says false, false is stored and published.
  const bool isFavourite = JsonReader(response.entity).get("favourite").asBool();
  if (!Channel::exists(core_.db, channelId)) {
    YUL_LOG(2) << messengerName << ": channelId=" << inQuotes(channelId) << " doesn't exist in db";
    // The channel may have been removed while the request was under way. The service's flag is
    // known by now, so it goes along with the error, as it does when the update fails.
    return prv_respondFavouriteError(client, channelId, "NotFoundFailure", isFavourite);
  }
  const auto id = Channel::getId(core_.db, channelId);
  if (Channel::update(core_.db, {.id = id, .isFavourite = isFavourite})) {
    return owner_.publisher->publishChannel({}, id, false);
  }
  YUL_LOG(2) << messengerName << ": Can't record favourite in channelId=" << inQuotes(channelId);
  prv_respondFavouriteError(client, channelId, "GeneralFailure", isFavourite);
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse response in channelId=" << inQuotes(channelId)
             << ": " << e.what();
  prv_respondFavouriteError(client, channelId, "GeneralFailure");
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't record favourite in channelId=" << inQuotes(channelId)
             << ": " << e.what();
  prv_respondFavouriteError(client, channelId, "GeneralFailure");
}

// isFavourite is left out of the message when it is empty, as in refusals that come before the
// service has answered.
void Preferences::prv_respondFavouriteError(const std::string& client, const std::string& channelId,
                                            const char* error, std::optional<bool> isFavourite) {
  owner_.publisher->respond("channelFavouriteError", client, [&](JsonWriter& members) {
    members.add("channelUri", uriOf(channelId))
        .add("error", error)
        .addOptional("isFavourite", isFavourite);
  });
}

// The others stay on the handset.

void Preferences::channelHideUpdate(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  const bool hide = request.body.get("hideUpdate").asBool();
  auto& db = core_.db;
  // The steps depend on their order: the setting is stored and published first, and a failed
  // update ends the handler before any post is touched.
  kmx::data::succeeds(messengerName, ": Can't hide updates for channel=" + channelId + " : ", [&] {
    const auto id = Channel::getId(db, channelId);
    if (!Channel::update(db, {.id = id, .hideUpdate = hide})) return;
    owner_.publisher->publishChannel({}, id, false);
    std::vector<ChannelPost> posts;
    // Hiding also takes the "new" mark off the channel's posts. Showing them again doesn't bring
    // it back.
    if (hide) ChannelPost::setIsNewForChannel(db, channelId, false);
    // One load serves both directions: when updates are shown, the posts themselves are added to
    // the recent ones; when they are hidden, only their sequences are sent, as the keys to remove.
    ChannelPost::loadRange(db, channelId, std::nullopt, false, owner_.options.maxCachedPosts,
                           posts);
    if (!hide) return sendList(core_.ui, listAdd, list::recentChannelPosts, posts);
    std::vector<Emittable> keys;
    for (const auto& post : posts) keys.emplace_back("id", post.sequence);
    sendList(core_.ui, listRemove, list::recentChannelPosts, keys);
    // Reached only when hiding, after the posts have lost their mark and have been taken off the
    // list.
    owner_.globals->clearHasNewChannelUpdate();
  });
}

void Preferences::channelNotificationsEnabled(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  const bool enabled = request.body.get("enabled").asBool();
  const auto failure = ": Failed to set notificationEnabled flag for channelId=" + channelId + ": ";
  kmx::data::succeeds(messengerName, failure, [&] {
    // The flag is published only if the update reports success, so the user interface doesn't show
    // a value that wasn't stored.
    if (Channel::update(core_.db, {.id = Channel::getId(core_.db, channelId),
                                   .notificationsEnabled = enabled})) {
      owner_.publisher->publishFlag(channelId, "notificationsEnabled", enabled);
    }
  });
}

void Preferences::channelMarkAsAcknowledged(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  const auto failure =
      ": Can't update isNewPushedChannel state to false for  channelId=" + inQuotes(channelId) +
      ": ";
  kmx::data::succeeds(messengerName, failure, [&] {
    if (Channel::update(core_.db, {.id = ChannelData::getId(core_.db, channelId),
                                   .isNewPushedChannel = false})) {
      return owner_.publisher->publishFlag(channelId, "isNewPushedChannel", false);
    }
    YUL_LOG(2) << messengerName << ": Can't update isNewPushedChannel flag to false for  channelId="
               << inQuotes(channelId);
  });
}

}  // namespace kmx::channels
