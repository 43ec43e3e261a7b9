/*
 * Turns channel state and failed requests into messages for the user interface: list entries and
 * flag changes go out through sendOne, replies as a JSON object under a single name. The two error
 * replies just lay out their members and leave building, logging and sending to respond. Nothing
 * is kept here between calls, so they depend on no order among themselves.
 */
#include "channels/messenger/directory/channel_publisher.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/featured_channel.h"
#include "store/people/user.h"

namespace kmx::channels {

// The handler covers the whole body: a channel that can't be loaded is logged, and the caller
// isn't told.
void ChannelPublisher::publishChannel(const Text& cookie, std::int64_t channelId, bool isNew) try {
  const data::Channel channel(core_.db, channelId);
  const SendArgs args{.cookie = cookie};
  sendOne(core_.ui, isNew ? listAdd : listElements, list::channel, channel, args);
  if (isNew) {
    // A new channel goes on the local list too. For a known one that isn't the user's own, the
    // user entry belonging to its channel id follows instead.
    sendOne(core_.ui, listAdd, list::localChannel, data::LocalChannel{channel.uri}, args);
  } else if (!channel.isOwner()) {
    const auto user = kmx::data::User::find(core_.db, {.channelId = channelId});
    sendOne(core_.ui, listElements, kmxds::list::user, user, args);
  }
} catch (const db_error& e) {
  YUL_LOG(3) << messengerName << ": Can't load channel id=" << channelId
             << " to push via KMXDS: " << e.what();
}

void ChannelPublisher::publishFlag(const std::string& channelId, const char* name, bool value) {
  sendOne(core_.ui, listChange, list::channel, changeOf("uri", uriOf(channelId), name, value));
}

void ChannelPublisher::refreshStats(const std::string& channelId,
                                    data::ChannelStats::TimeRange::type range) {
  // The answer can come after this method has returned, so the callback holds its own copy of
  // channelId.
  core_.client.requestChannelStats(
      [=, this](const auto& entity) { owner_.removal->handleChannelNotFound(entity, channelId); },
      ChannelExternalUri(channelId), range);
}

void ChannelPublisher::respond(const char* name, const std::string& client,
                               const std::function<void(JsonWriter&)>& write, int logLevel) {
  const auto message = jsonText([&](JsonWriter& text) {
    auto members = text.addObject(name);
    write(members);
  });
  YUL_LOG(logLevel) << messengerName << ": Responding with " << message
                    << " to clientId=" << client;
  core_.ui.sendMessage(message, name, client);
}

void ChannelPublisher::respondError(const char* name, const SendArgs& to, const Text& channelId,
                                    const char* error) {
  // With neither channel id nor cookie, an error "E" under the name "n" becomes {"n": {"error":
  // "E"}}.
  respond(name, to.destination, [&](JsonWriter& members) {
    if (channelId) members.add("channelUri", uriOf(*channelId));
    members.addOptional("cookie", to.cookie).add("error", error);
  });
}

void ChannelPublisher::respondPostError(const char* name, const SendArgs& to,
                                        const std::string& channelId, const std::string& postId,
                                        const Text& commentId, const char* error) {
  const auto write = [&](JsonWriter& members) {
    members.addOptional("cookie", to.cookie)
        .add("channelUri", uriOf(channelId))
        .add("postId", postId)
        .addOptional("commentId", commentId)
        .add("error", error);
  };
  respond(name, to.destination, write, 5);
}

}  // namespace kmx::channels
