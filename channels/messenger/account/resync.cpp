/*
 * Fetches the lists of owned and subscribed channels from the service and makes the local ones
 * match. resync decides by nextResyncTime_ whether it is time and sends both requests; each answer
 * adds the channels that are missing, asks for the details of those that may have changed, and
 * then removes local channels that the list lacks. Membership may change while a list is under
 * way, so changeCount_ is noted with each request and compared when the answer comes. Failures
 * mostly bring the next attempt forward through retryLater, which still needs somebody to call
 * resync.
 */
#include "channels/messenger/account/resync.h"

#include <algorithm>

#include "channels/client/channels_client.h"
#include "channels/messenger/chats/channel_invitations.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/categories.h"
#include "store/people/user.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using data::Channel;
using data::ChannelData;
using data::ChannelOwnerProfile;

// With twelve channels to refresh, five requests go out at once and seven ids wait in
// pendingChannelResyncs_. Each list counts for itself.
constexpr unsigned maxRequestsAtOnce = 5;  // for the details of one list's channels

// Only the ASCII letters are folded, independent of the locale, so the order of the sets can't
// shift at run time.
char lowerCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; }

// That the user isn't blocked any more is no change of the channel.
bool isUnchanged(db::MasterDb& db, const std::string& channelId, std::uint64_t time) try {
  // A channel that is still marked as blocked counts as changed even if the times agree, so that
  // its details are fetched and applied again.
  return ChannelData::getLastModificationTime(db, channelId) == time &&
         !ChannelData(db, channelId).isBlocked;
} catch (const not_found& e) {
  YUL_LOG(6) << messengerName
             << ": Can't find channel data for channel externalId=" << inQuotes(channelId) << ": "
             << e.what();
  return false;
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't load channel data for channel externalId=" << inQuotes(channelId) << ": "
             << e.what();
  return false;
}

}  // namespace

// One of the service's two lists, while it is taken over.
struct Resync::List {
  bool isOwnerList;
  // The value of changeCount_ when the request was sent, not when its answer came.
  std::uint64_t asked;
  // Ids that the service named. Whatever is missing here may be removed, so an id must be added
  // even if handling its channel fails later.
  std::set<std::string, IgnoringCase> seen = {};
  unsigned requests = 0;
  std::vector<kmx::data::User> newOwners = {};
};

bool Resync::IgnoringCase::operator()(std::string_view a, std::string_view b) const {
  return std::ranges::lexicographical_compare(a, b, {}, lowerCase, lowerCase);
}

Resync::Resync(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core)
    : Concern(owner, core) {
  // The listener captures this, so the destructor has to take it off again.
  if (core_.tagToken) tokenListener_ = core_.tagToken->addListener([this] { resyncIfDue(); });
}

Resync::~Resync() {
  if (core_.tagToken) core_.tagToken->removeListener(tokenListener_);
}

// When.

void Resync::onSetupStateChanged(kmx::data::SyncState::type state) {
  if (state != kmx::data::SyncState::Success) return;
  nextResyncTime_ = {};
  resync(false);
}

void Resync::retryLater() { nextResyncTime_ = Clock::now() + owner_.options.resyncRetryDelay; }

bool Resync::prv_isDue(bool hasChannels) const {
  const auto& options = owner_.options;
  const auto remaining = nextResyncTime_ - Clock::now();
  // The default time point lies in the past, so setting nextResyncTime_ to {} makes a resync due
  // at once.
  if (remaining <= Clock::duration::zero()) return true;
  // The first channel pulls the long interval forward to the short one.
  return hasChannels && remaining > options.resyncInterval &&
         remaining <= options.resyncIntervalWithoutChannels - options.resyncInterval;
}

void Resync::resync(bool force) {
  // Done before the set-up is checked, so a forced call that comes too early isn't lost: the next
  // call after the set-up is due.
  if (force) nextResyncTime_ = {};
  YUL_LOG(6) << messengerName << ": " << (force ? "" : "Possibly ")
             << "triggering resync with server";
  if (const auto state = core_.profile.setupState(); state != kmx::data::SyncState::Success) {
    YUL_LOG(5) << messengerName << ": KMX is not setup. Resync is not performed."
               << " KMX Setup State: " << state;
    return;
  }
  bool hasChannels = false;
  // If the count fails, hasChannels stays false and the interval for a user without channels
  // applies.
  kmx::data::succeeds(
      messengerName,
      ": Error counting local channels: ", [&] { hasChannels = Channel::count(core_.db); }, 6);
  if (!prv_isDue(hasChannels)) {
    YUL_LOG(6) << messengerName << ": no resync; not time yet";
    return;
  }
  const auto& options = owner_.options;
  // Set before anything is sent, so that calls arriving while the requests are under way aren't
  // due. Failures below move it again.
  nextResyncTime_ =
      Clock::now() + (hasChannels ? options.resyncInterval : options.resyncIntervalWithoutChannels);
  // The new lists decide afresh which details are needed.
  pendingChannelResyncs_.clear();

  if (!requestOwnerProfile()) {
    YUL_LOG(2) << messengerName << ": Can't request the Owner profile";
    // Nothing was sent, so the very next call may try again without the retry delay.
    nextResyncTime_ = {};
    return;
  }
  owner_.restrictions->recheckRestrictedChannels();  // leaving one may have failed
  // The count is captured now, at the time of asking; taken in the answer it would hide the
  // changes made in between.
  const auto onSubscribedChannels = [this, asked = changeCount_](const Response& response) {
    if (response.status == 200) return prv_onServerChannelList(response.entity, {false, asked});
    YUL_LOG(2) << messengerName << ": Can't resync subscribed channels."
               << " Response status=" << response.status;
    retryLater();
  };
  if (!core_.client.get(core_.client.urlPrefix() + "subscribers/asserted/channels?verbose=true",
                        onSubscribedChannels)) {
    YUL_LOG(2) << messengerName << ": Can't resync the subscribed channels";
    nextResyncTime_ = {};
  }
  // The locale may have been set while there was no token.
  kmx::data::succeeds(messengerName, ": Error looking for categories: ", [&] {
    const auto& locale = core_.profile->locale;
    if (!locale.empty() && !data::ChannelCategory::exist(core_.db, locale)) {
      core_.client.requestCategories();
    }
  });
}

// The user as an owner.

bool Resync::requestOwnerProfile() {
  return core_.client.get(core_.client.channelOwnersPath(),
                          [this, asked = changeCount_](const Response& response) {
                            prv_onOwnerProfileResponse(response, asked);
                          });
}

void Resync::prv_onOwnerProfileResponse(const Response& response, std::uint64_t asked) {
  // Only a 404 with this code means that there is no owner. Any other 404 is an error like the
  // rest, and must not delete the owned channels.
  if (response.status == 404 && notFoundCode(response.entity) == code::ownerGone) {
    return prv_onOwnerGone(asked);
  }
  if (response.status != 200) {
    YUL_LOG(2) << messengerName
               << ": Can't resync Channel Owner profile response status=" << response.status;
    return retryLater();
  }
  try {
    auto profile = ServiceReader::readOwnerProfileJson(JsonReader(response.entity));
    profile.createdOnServer = true;
    if (!ChannelOwnerProfile::update(core_.db, profile)) retryLater();
  } catch (const json_error& e) {
    YUL_LOG(2) << messengerName
               << ": Can't resync Channel Owner Profile.Error on parsing the response entity= "
               << sizeOf(response.entity) << ": " << e.what();
    retryLater();
  }
  // The same answer also holds the owned channels, and they are taken over even if the profile
  // couldn't be stored.
  prv_onServerChannelList(response.entity, {true, asked});
}

void Resync::prv_onOwnerGone(std::uint64_t asked) {
  YUL_LOG(5) << messengerName << ": Channel Owner doesn't exist";
  ChannelOwnerProfile changes;
  changes.createdOnServer = false;
  if (!ChannelOwnerProfile::update(core_.db, changes)) {
    YUL_LOG(2) << messengerName << ": Unable to update owner created flag; continuing anyway";
  }
  // The list has nothing in seen, so all created channels the user owns go, except those whose
  // membership changed after the request.
  prv_removeOthers({true, asked});
}

// The lists.

void Resync::onMembershipChanged(const std::string& channelId) {
  lastChanges_[channelId] = ++changeCount_;
}

bool Resync::prv_changedSince(const std::string& channelId, std::uint64_t asked) const {
  const auto change = lastChanges_.find(channelId);
  // If a request noted 7 and the channel then changed as number 8, 8 > 7 and the list is out of
  // date for it. A change numbered 7 was made before the request, so the list counts.
  return change != lastChanges_.end() && change->second > asked;
}

void Resync::prv_onServerChannelList(const std::string& entity, List list) {
  try {
    for (const auto& element : JsonReader(entity).get("channels").asArray()) {
      if (list.isOwnerList) {
        // The owner's list has bare ids without a modification time, so the details of these
        // channels are always wanted.
        prv_takeChannel(list, element.asString(), false, std::nullopt);
        continue;
      }
      const auto entry = element.asObject();
      prv_takeChannel(list, entry.get("channelId").asString(), entry.get("favourite").asBool(),
                      entry.get("lastModifiedTime").asUint64());
    }
    // Only after the whole list has been read. A parsing error skips this, because channels
    // further down would look as if the service had dropped them.
    prv_removeOthers(list);
  } catch (const json_error& e) {
    YUL_LOG(2) << messengerName << ": Can't parse channels response" << e.what();
    retryLater();
  }
  // Also sent after a parsing error, since the channels taken before it are stored already.
  sendList(core_.ui, listAdd, kmxds::list::user, list.newOwners);
}

void Resync::prv_takeChannel(List& list, const std::string& channelId, bool isFavourite,
                             std::optional<std::uint64_t> lastModifiedTime) try {
  list.seen.insert(channelId);
  if (!Channel::exists(core_.db, channelId)) {
    // The user lost this channel after the list was asked for, so the list must not bring it back.
    if (prv_changedSince(channelId, list.asked)) return;
    std::unique_ptr<kmx::data::User> owner;
    const Channel channel(core_.db, list.isOwnerList,
                          {.status = Channel::Status::Created,
                           .isSubscriber = !list.isOwnerList,
                           .isFavourite = isFavourite},
                          ChannelData::Fields{.externalId = channelId}, &owner);
    owner_.publisher->publishChannel({}, *channel.channelId, true);
    if (owner) list.newOwners.push_back(std::move(*owner));
    if (!list.isOwnerList) owner_.invitations->acceptChannelInvitations(channelId);
  }
  owner_.recommendations->removeRecommendation(channelId);

  if (lastModifiedTime && isUnchanged(core_.db, channelId, *lastModifiedTime)) {
    YUL_LOG(7) << messengerName << ": Skip resyncing for channel externalId=" << inQuotes(channelId)
               << ": lastModifiedTime=" << *lastModifiedTime
               << " is not changed since last synchronization";
  } else if (list.requests < maxRequestsAtOnce) {
    // Adds one only if the request was really sent, so a failed one doesn't use up a place.
    list.requests += resyncChannel(channelId);
  } else {
    pendingChannelResyncs_.insert(channelId);
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't record channel externalId=" << inQuotes(channelId) << ": "
             << e.what();
  retryLater();
}

void Resync::prv_removeOthers(const List& list) {
  std::vector<Channel> channels;
  if (!Channel::loadAll(core_.db, channels)) {
    YUL_LOG(2) << messengerName << ": Unable to clear "
               << (list.isOwnerList ? "owned" : "subscribed") << " channels.";
    return;
  }
  for (const auto& channel : channels) {
    const auto& id = channel.data.externalId;
    // Channels that aren't created yet or have no id can't be in the service's list, so their
    // absence means nothing. The same goes for channels of the other role and for those that
    // changed since the request.
    if (channel.status != Channel::Status::Created || !id || list.seen.contains(*id) ||
        !(list.isOwnerList ? channel.isOwner() : channel.isSubscriber) ||
        prv_changedSince(*id, list.asked)) {
      continue;
    }
    YUL_LOG(5) << messengerName << ": Deleting " << (list.isOwnerList ? "owned" : "subscribed")
               << " channel. Uri=" << channel.uri;
    owner_.removal->removeLocalChannel(channel, {});
  }
}

// One channel's details.

bool Resync::resyncChannel(const std::string& channelId) {
  YUL_LOG(5) << messengerName << ": resyncing channelId=" << channelId;
  if (core_.client.get(core_.client.channelDetailsPath(channelId), [=, this](const auto& response) {
        prv_onChannelResynced(channelId, response);
      })) {
    return true;
  }
  YUL_LOG(3) << messengerName << ": Can't resync channelId=" << channelId;
  retryLater();
  return false;
}

void Resync::prv_onChannelResynced(const std::string& channelId, const Response& response) {
  // The next waiting channel is asked for before this answer is looked at, so that the early
  // return for a bad status doesn't break the chain. Taking the id out of the set keeps it from
  // being asked for twice.
  if (!pendingChannelResyncs_.empty()) {
    resyncChannel(pendingChannelResyncs_.extract(pendingChannelResyncs_.begin()).value());
  }
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Can't resync channel: channelId=" << channelId
               << ": response status is " << response.status;
    retryLater();
    owner_.removal->isGone(response, channelId);
    return;
  }
  try {
    const JsonReader details(response.entity);
    // A restricted channel is left instead of updated; details are applied only when
    // unsubscribeIfRestricted returns false.
    if (!owner_.restrictions->unsubscribeIfRestricted(details) &&
        !owner_.details->applyChannelDetails(details, {})) {
      YUL_LOG(2) << messengerName << ": Can't resync channel: channelId=" << channelId;
      retryLater();
    }
  } catch (const json_error& e) {
    YUL_LOG(2) << messengerName << ": Can't parse details of channel:" << e.what();
  }
}

}  // namespace kmx::channels
