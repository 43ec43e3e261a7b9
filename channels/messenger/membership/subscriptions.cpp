/*
 * Subscribes to and leaves channels, on the user's request, automatically, or because a
 * restriction applies. All these changes, and the favourite flag, go through prv_sendChange(),
 * which allows for one request at a time by means of channelListChangePending_. The public
 * operations refuse work while it is set; restricted channels wait in restricted_ instead and are
 * taken up after each answer. The local store changes only when the service has answered with 200
 * or says that the channel is gone. A request without a client, such as an automatic one, fails
 * without a message to the user interface.
 */
#include "channels/messenger/membership/subscriptions.h"

#include "ads/ads.h"
#include "channels/messenger/account/resync.h"
#include "channels/messenger/chats/channel_invitations.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/directory/featured_channels.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/posts/posts.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/featured_channel.h"
#include "channels/store/recommendation.h"
#include "ports/ui/transaction.h"
#include "runtime/guarded.h"
#include "runtime/json/logged_json.h"
#include "store/people/user.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using data::Channel;
using data::ChannelData;
using Reason = data::ChannelJoinReason;
using yul::http::Method;

// Writes a list with this one device, as in {"devices":[{"pin":"..."}]}.
void addDevices(JsonWriter& body, const kmx::data::Profile& profile) {
  body.addArray("devices").addObject().add("pin", profile.pin().text());
}

void logRefusal(const char* what, const std::string& channelId, const char* why) {
  YUL_LOG(4) << messengerName << ": Refusing to " << what << " to channel=" << inQuotes(channelId)
             << why;
}
constexpr char whilePending[] = " while other subscription/create requests are pending";

}  // namespace

// Doesn't test whether a change is pending, so callers must do so first. True means that
// completion will get the answer; on false the caller has to report the failure itself.
bool Subscriptions::prv_sendChange(Method::type method, const std::string& channelId,
                                   std::string body, ChannelsClient::Completion completion) {
  const auto onResponse = [this, completion](const Response& response) {
    // Cleared before completion runs, so that completion finds the slot free and the waiting
    // restricted channels can be taken up below.
    channelListChangePending_ = false;
    if (!response.status) owner_.resync->retryLater();  // the service may have done it
    // The guard keeps an exception in completion from skipping the next restricted channel, which
    // would then wait for another change.
    yul::guarded(messengerName, [&] { completion(response); });
    prv_unsubscribeNextRestricted();
  };
  // The flag takes the result of send(): a request that couldn't be sent leaves nothing pending
  // and doesn't block later ones.
  channelListChangePending_ = core_.client.send(
      {method, core_.client.channelPath(channelId) + "/subscriptions/asserted?channelInfo=true",
       std::move(body), onResponse});
  return channelListChangePending_;
}

// Uses the same method and path as a subscription; the body differs in having "favourite" and no
// "joinMethod".
bool Subscriptions::sendFavourite(const std::string& channelId, bool favourite,
                                  ChannelsClient::Completion completion) {
  const auto body = jsonText([&](JsonWriter& body) {
    addDevices(body, core_.profile);
    body.add("favourite", favourite);
  });
  return prv_sendChange(Method::PUT, channelId, body, std::move(completion));
}

// Subscribing.

void Subscriptions::channelSubscribe(const UiRequest& request) {
  const auto& body = request.body;
  const bool isByAd = body.get("reason").asString() == "ad";
  // "ad" is not read as a join reason but stands for promotedPost here, and is changed to
  // promotedInvite below if the ad turns out to be an invitation.
  Subscription subscription{
      .channelId = channelIdOf(body),
      .reason = isByAd ? Reason::promotedPost : body.get("reason").as<Reason::type>(),
      .client = replyTo(request),
      .minAge = body.getOptionalUint32("minAge")};
  if (isByAd) {
    const auto ad = body.get("ad").asObject();
    std::string type;
    // emplace() makes empty strings for the lookup to fill in. On failure the subscription is
    // given up, as the service would otherwise get empty ad details.
    if (!core_.ads.lookUpAdForContext(ad, type, subscription.placementId.emplace(),
                                      subscription.trackingUrls.emplace())) {
      YUL_LOG(3) << messengerName
                 << ": Failed to get ad details for: " << yul::json::loggedJson(ad);
      return prv_sendSubscribeError(subscription, "GeneralFailure");
    }
    YUL_LOG(6) << messengerName << ": Found ad with placementId=" << *subscription.placementId
               << " and trackingUrls=*sensitive*";
    if (subscription.trackingUrls->empty()) subscription.trackingUrls.reset();  // that is no JSON
    if (type == "Invite") subscription.reason = Reason::promotedInvite;
    // Kept as text for onSuccessfulSubscription(), which is called when the service has answered.
    ad.write(subscription.ad.emplace());
  }
  subscribe(subscription);
}

void Subscriptions::autoSubscribe(const std::string& configuration) try {
  const auto refuse = [](const char* why) { YUL_LOG(6) << messengerName << why; };
  const std::string channelId = kmxChannelExternalId;
  // Compares an optional with true, so a missing setting counts as disabled, just like false.
  if (JsonReader(configuration).getOptionalBool("enableAutoSubscribe") != true) {
    refuse(": Auto subscription of KMX Channel is not enabled");
  } else if (!core_.profile.areChannelsAllowed()) {
    refuse(": Channel feature is not enabled so no need to auto subscribe");
  } else if (Channel::isSubscribed(core_.db, channelId) || Channel::isOwner(core_.db, channelId)) {
    refuse(
        ": No need to auto subscribe KMX Channel since the user has already owned or subscribed to "
        "it");
  } else if (data::ChannelRecommendation::exists(core_.db, channelId)) {
    refuse(": KMX Channel has previously been auto-subscribed");
  } else {
    // No client is given, so a failure on the way is logged at most and not shown.
    subscribe({.channelId = channelId, .reason = Reason::autoSubscribe, .favourite = true});
  }
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse channel configuration from server: " << e.what()
             << ". The received config: " << sizeOf(configuration);
}

// The refusals are tested locally, from the pending change to the minimum age, and each has its
// own error code. Nothing is sent to the service until all of them have passed.
void Subscriptions::subscribe(const Subscription& subscription) {
  const auto& channelId = subscription.channelId;
  if (isChangePending()) {
    logRefusal("subscribe", channelId, whilePending);
    return prv_sendSubscribeError(subscription, "ChannelListChanging");
  }
  YUL_LOG(5) << messengerName << ": Subscribing to channel=" << inQuotes(channelId)
             << " isPushedChannel="
             << (subscription.reason == Reason::pushedChannel ? "true" : "false");
  if (Channel::isOwner(core_.db, channelId)) {
    logRefusal("subscribe", channelId, " because not allowed to subscribe to own channel");
    return prv_sendSubscribeError(subscription, "GeneralFailure");
  }
  if (Channel::isSubscribed(core_.db, channelId)) {
    return prv_sendSubscribeError(subscription, "AlreadySubscribed");
  }
  if (owner_.restrictions->failsMinimumAge(prv_minAgeOf(subscription))) {
    return prv_sendSubscribeError(subscription, "ChannelMinAgeVerificationFailure");
  }
  // "favourite" is written only when true. The tracking URLs are JSON already and go in raw, which
  // is why an empty text was reset before.
  const auto body = jsonText([&](JsonWriter& body) {
    addDevices(body, core_.profile);
    body.add("joinMethod", printed(subscription.reason));
    if (subscription.favourite) body.add("favourite", true);
    body.addOptional("adPlacementId", subscription.placementId);
    if (subscription.trackingUrls) body.addRaw("adTrackingUrls", *subscription.trackingUrls);
  });
  // The subscription is copied into the callback, since the caller's object is gone by the time of
  // the answer.
  if (!prv_sendChange(Method::PUT, channelId, body, [=, this](const Response& response) {
        prv_onSubscribeResponse(subscription, response);
      })) {
    YUL_LOG(2) << messengerName
               << ": Can't request subscription to channel=" << inQuotes(channelId);
    prv_sendSubscribeError(subscription, "GeneralFailure");
  }
}

// The stored age limit has precedence; the one from the request is used only when the lookup
// throws, as for a channel that isn't cached.
std::optional<std::uint32_t> Subscriptions::prv_minAgeOf(const Subscription& subscription) const {
  const auto failure =
      ": Fail to retrieve minAge for channelId=" + inQuotes(subscription.channelId);
  try {
    return ChannelData::getMinAge(core_.db, subscription.channelId);
  } catch (const not_found&) {
    YUL_LOG(6) << messengerName << failure << " ; ignore since the channel may not be cached";
  } catch (const db_error& e) {
    YUL_LOG(3) << messengerName << failure << "; ignore and use input minAge:" << e.what();
  }
  return subscription.minAge;
}

void Subscriptions::prv_onSubscribeResponse(const Subscription& subscription,
                                            const Response& response) {
  const auto& channelId = subscription.channelId;
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Can't subscribe to channelId=" << inQuotes(channelId) << ": "
               << response;
    // The body is searched for the limit code only with a 403. Other failures go to failureCode(),
    // which removes the local channel if a 404 says that it is gone.
    const bool isFull =
        response.status == 403 && forbiddenCode(response.entity, 2) == code::privateChannelLimit;
    return prv_sendSubscribeError(
        subscription,
        isFull ? "PrivateChannelLimitReached" : owner_.removal->failureCode(channelId, response));
  }
  // The subscription has to be stored before the steps below, which act on a channel that the user
  // now reads. If that fails they are skipped.
  try {
    prv_recordSubscription(subscription, response.entity);
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName
               << ": Can't record subscription to channelId=" << inQuotes(channelId) << ": "
               << e.what();
    return prv_sendSubscribeError(subscription, "GeneralFailure");
  }
  owner_.resync->onMembershipChanged(channelId);
  owner_.posts->refreshPosts(channelId);
  core_.ads.onSuccessfulSubscription(channelId, subscription.ad);
}

// Throws db_error if the subscription can't be stored, which the caller turns into an error for
// the client. On return the channel is stored and published.
void Subscriptions::prv_recordSubscription(const Subscription& subscription,
                                           const std::string& entity) {
  auto& db = core_.db;
  const auto& channelId = subscription.channelId;
  const auto client = subscription.client.value_or(SendArgs());
  ChannelData::Fields details{.externalId = channelId};
  Channel::Fields fields{.isSubscriber = true, .isFavourite = false};
  // The details are optional. The service has accepted the subscription, so it is recorded even if
  // they can't be read, with isFavourite staying false.
  try {
    const JsonReader answer(entity);
    owner_.reader->readChannelFields(answer.get("channel").asObject(), details);
    fields.isFavourite = answer.getOptionalBool("favourite").value_or(false);
  } catch (const json_error& e) {
    YUL_LOG(2) << messengerName << ": Can't find channels details; ignoring " << e.what();
  }

  core::UiTransaction transaction(db, core_.ui);
  // Filled only when a new channel is created and its owner wasn't known as a user before.
  std::unique_ptr<kmx::data::User> newOwner;
  if (Channel::exists(db, channelId)) {
    fields.id = Channel::getId(db, channelId);
    // Leaves before commit(), so the transaction isn't completed. Failing to apply the details, in
    // contrast, is only logged and the subscription stands.
    if (!Channel::update(db, fields)) throw db_error("The channel wasn't updated");
    if (!ChannelData::apply(db, details)) {
      YUL_LOG(2) << messengerName << ": Can't update channelId=" << inQuotes(channelId);
    }
  } else {
    fields.status = Channel::Status::Created;
    // Set for a new record only; a channel that was already stored keeps the mark it has.
    fields.isNewPushedChannel = subscription.reason == Reason::pushedChannel;
    const Channel channel(db, false, fields, details, &newOwner);
    // Both branches set the id, so it can be dereferenced for publishing at the end.
    fields.id = channel.channelId;
    owner_.images->requestIfNeeded(channel.data);
  }
  owner_.invitations->acceptChannelInvitations(channelId);
  owner_.recommendations->removeRecommendation(channelId);
  // Comes after the recommendation has been removed. autoSubscribe() looks for a stored one to
  // tell whether it has run before, and the removal would take away a mark set earlier.
  if (channelId == kmxChannelExternalId && subscription.reason == Reason::autoSubscribe) {
    owner_.recommendations->markAutoSubscribed();
  }
  if (data::FeaturedChannel::exists(db, channelId))
    owner_.featured->sendCachedFeaturedChannels(client);
  transaction.commit();

  // Sent after the commit, and the owner ahead of the channel, so that the user interface has the
  // user when the channel arrives.
  if (newOwner) sendOne(core_.ui, listAdd, kmxds::list::user, *newOwner, {.cookie = client.cookie});
  owner_.publisher->publishChannel(client.cookie, *fields.id, bool(newOwner));
}

void Subscriptions::prv_sendSubscribeError(const Subscription& subscription, const char* error) {
  if (!subscription.client) return;
  owner_.publisher->respondError("channelSubscribeError", *subscription.client,
                                 subscription.channelId, error);
}

// Leaving.

void Subscriptions::channelUnsubscribe(const UiRequest& request) {
  prv_unsubscribe(replyTo(request), channelIdOf(request.body), false);
}

// Never refused: if a change is pending the channel waits in restricted_, and the answer to that
// change sets it going.
void Subscriptions::unsubscribeRestricted(const std::string& channelId) {
  restricted_.insert(channelId);
  prv_unsubscribeNextRestricted();
}

void Subscriptions::prv_unsubscribeNextRestricted() {
  // Goes on until a request is under way or nothing waits. With A, B and C waiting and A not
  // subscribed, A is passed over, B is sent and ends the loop, and C follows on B's answer. Each
  // pass takes one channel out, so the loop comes to an end even if no request can be sent.
  while (!isChangePending() && !restricted_.empty()) {
    prv_unsubscribe(std::nullopt, restricted_.extract(restricted_.begin()).value(), true);
  }
}

// An empty client means that nobody waits for an answer; errors are then not sent. restricted is
// passed on, so that the channel can be shown as restricted after its removal.
void Subscriptions::prv_unsubscribe(const Client& client, const std::string& channelId,
                                    bool restricted) {
  if (isChangePending()) {
    logRefusal("unsubscribe", channelId, whilePending);
    return prv_sendUnsubscribeError(client, channelId, "ChannelListChanging");
  }
  YUL_LOG(5) << messengerName << ": Unsubscribing from channel=" << inQuotes(channelId);
  if (!Channel::isSubscribed(core_.db, channelId)) {
    return prv_sendUnsubscribeError(client, channelId, "AlreadyUnsubscribed");
  }
  if (!prv_sendChange(Method::DELETE, channelId, {}, [=, this](const Response& response) {
        prv_onUnsubscribeResponse(client, channelId, restricted, response);
      })) {
    YUL_LOG(2) << messengerName
               << ": Can't request unsubscription from channel=" << inQuotes(channelId);
    // The channel has already left restricted_, so nothing here would try it again; that is left
    // to the resync.
    if (restricted) owner_.resync->retryLater();
    prv_sendUnsubscribeError(client, channelId, "GeneralFailure");
  }
}

void Subscriptions::prv_onUnsubscribeResponse(const Client& client, const std::string& channelId,
                                              bool restricted, const Response& response) try {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Can't unsubscribe from channelId=" << inQuotes(channelId)
               << ": " << response;
    // isGone() has then removed the channel here, so the aim is reached: no error is sent and no
    // retry is needed.
    if (owner_.removal->isGone(response, channelId)) return;
    if (restricted) owner_.resync->retryLater();
    return prv_sendUnsubscribeError(client, channelId, failureOf(response, "GeneralFailure"));
  }
  // The channel may have been removed while the request was under way, and then there is nothing
  // to do.
  if (!Channel::exists(core_.db, channelId)) return;
  const Channel channel(core_.db, channelId);
  const auto cookie = client ? client->cookie : std::nullopt;
  constexpr char anyway[] = " after unsubscribing from server; failing unsubscribe anyway";
  // An owner keeps the channel with all its data and only stops being a subscriber.
  if (channel.isOwner()) {
    if (Channel::update(core_.db, {.id = channel.channelId, .isSubscriber = false})) {
      return owner_.publisher->publishChannel(cookie, *channel.channelId, false);
    }
    YUL_LOG(2) << messengerName
               << ": Can't record unsubscription for channelId=" << inQuotes(channelId) << anyway;
    return prv_sendUnsubscribeError(client, channelId, "GeneralFailure");
  }
  // The removal reports to the user interface by itself, so only its failure has to be told here.
  if (!owner_.removal->removeLocalChannel(channel, {.cookie = cookie}, restricted)) {
    YUL_LOG(2) << messengerName << ": Can't remove channelId=" << inQuotes(channelId)
               << " from database" << anyway;
    return prv_sendUnsubscribeError(client, channelId, "GeneralFailure");
  }
  // A featured channel is still on the user interface's featured list, which is sent again to the
  // client that asked.
  if (!data::FeaturedChannel::exists(core_.db, channelId)) return;
  if (client) {
    owner_.featured->sendCachedFeaturedChannels(*client);
  } else {
    YUL_LOG(5) << messengerName << ": ClientId not provided for channelId=" << inQuotes(channelId)
               << "; featured channel cache will not be sent";
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't unsubscribe from channelId=" << inQuotes(channelId)
             << ": " << e.what();
  prv_sendUnsubscribeError(client, channelId, "GeneralFailure");
}

void Subscriptions::prv_sendUnsubscribeError(const Client& client, const std::string& channelId,
                                             const char* error) {
  if (client) owner_.publisher->respondError("channelUnsubscribeError", *client, channelId, error);
}

}  // namespace kmx::channels
