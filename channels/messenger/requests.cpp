#include <type_traits>
#include <unordered_map>

#include "channels/location/location_reporter.h"
#include "channels/messenger/chats/channel_chats.h"
#include "channels/messenger/chats/channel_invitations.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/comments/channel_notifications.h"
#include "channels/messenger/comments/comments.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/directory/channel_lists.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/directory/featured_channels.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/membership/preferences.h"
#include "channels/messenger/membership/subscriptions.h"
#include "channels/messenger/owned/channel_editing.h"
#include "channels/messenger/owned/post_editing.h"
#include "channels/messenger/posts/post_marks.h"
#include "channels/steps.h"

namespace kmx::channels {
namespace {

using Core = ChannelMessenger::Neighbours;
using Self = ChannelMessenger;
using Handler = bool (*)(const Core& core, const Self& self, const UiRequest& request);

// Passes a request on. A function may answer false, when it isn't one of its own.
template <auto Concern, auto Handle>
bool to(const Core&, const Self& self, const UiRequest& request) {
  auto& receiver = *(self.*Concern);
  if constexpr (std::is_same_v<decltype((receiver.*Handle)(request)), bool>) {
    return (receiver.*Handle)(request);
  } else {
    (receiver.*Handle)(request);
    return true;
  }
}

bool refreshFeatured(const Core&, const Self& self, const UiRequest&) {
  self.featured->requestFeaturedChannels({});
  return true;
}

bool reportLocation(const Core& core, const Self&, const UiRequest& request) {
  core.location.handleReportLocation(request.body);
  return true;
}

// That there is an answer is the answer.
bool hubIntegrationAllowed(const Core&, const Self& self, const UiRequest& request) {
  const auto cookie = request.body.getOptionalString("cookie");
  self.publisher->respond("qs1021ChannelsHubIntegrationAllowed", request.source,
                          [&](JsonWriter& members) { members.addOptional("cookie", cookie); });
  return true;
}

// Every request of the user interface about channels, and who carries it out.
const std::unordered_map<std::string_view, Handler> table = {
    // Lists.
    {"requestListAll", to<&Self::lists, &ChannelLists::requestListAll>},
    {"requestListAdd", to<&Self::lists, &ChannelLists::requestListAdd>},
    {"requestListChange", to<&Self::lists, &ChannelLists::requestListChange>},
    {"requestListRemove", to<&Self::lists, &ChannelLists::requestListRemove>},
    {"requestListElements", to<&Self::lists, &ChannelLists::requestListElements>},
    {"requestSparseElements", to<&Self::lists, &ChannelLists::requestSparseElements>},
    {"requestAllLocalChannels", to<&Self::lists, &ChannelLists::requestAllLocalChannels>},
    {"refreshFeatured", refreshFeatured},

    // The channels that the user reads.
    {"channelSubscribe", to<&Self::subscriptions, &Subscriptions::channelSubscribe>},
    {"channelUnsubscribe", to<&Self::subscriptions, &Subscriptions::channelUnsubscribe>},
    {"channelFavourite", to<&Self::preferences, &Preferences::channelFavourite>},
    {"channelHideUpdate", to<&Self::preferences, &Preferences::channelHideUpdate>},
    {"channelNotificationsEnabled",
     to<&Self::preferences, &Preferences::channelNotificationsEnabled>},
    {"channelMarkAsAcknowledged", to<&Self::preferences, &Preferences::channelMarkAsAcknowledged>},
    {"channelIgnoreRecommended",
     to<&Self::recommendations, &Recommendations::channelIgnoreRecommended>},
    {"channelMarkAsRead", to<&Self::marks, &PostMarks::channelMarkAsRead>},
    {"channelMarkAsVisited", to<&Self::marks, &PostMarks::channelMarkAsVisited>},
    {"channelMarkPostsAsRead", to<&Self::marks, &PostMarks::channelMarkPostsAsRead>},
    {"channelMarkPostAsHyped", to<&Self::marks, &PostMarks::channelMarkPostAsHyped>},
    {"channelRefreshStatsForPosts", to<&Self::marks, &PostMarks::channelRefreshStatsForPosts>},
    {"clearRecentChannelPostsNewFlag",
     to<&Self::marks, &PostMarks::clearRecentChannelPostsNewFlag>},

    // His own.
    {"channelCreate", to<&Self::editing, &ChannelEditing::channelCreate>},
    {"channelRemoveOwned", to<&Self::editing, &ChannelEditing::channelRemoveOwned>},
    {"channelInvitationSend", to<&Self::invitations, &ChannelInvitations::channelInvitationSend>},
    {"requestChannelPostUpdate", to<&Self::postEditing, &PostEditing::requestChannelPostUpdate>},
    {"requestChannelPostDelete", to<&Self::postEditing, &PostEditing::requestChannelPostDelete>},

    // Comments and chats.
    {"postChannelComment", to<&Self::comments, &Comments::postChannelComment>},
    {"requestChannelCommentDelete", to<&Self::comments, &Comments::requestChannelCommentDelete>},
    {"markChannelConversationRead",
     to<&Self::conversations, &ChannelConversations::markChannelConversationRead>},
    {"startChannelChat", to<&Self::chats, &ChannelChats::startChannelChat>},

    // Notifications.
    {"channelMarkNotificationsAsRead",
     to<&Self::notifications, &ChannelNotifications::channelMarkNotificationsAsRead>},
    {"channelMarkNotificationAsReadById",
     to<&Self::notifications, &ChannelNotifications::channelMarkNotificationAsReadById>},
    {"channelClearNotifications",
     to<&Self::notifications, &ChannelNotifications::channelClearNotifications>},

    // Complaints.
    {"flagChannel", to<&Self::moderation, &Moderation::flagChannel>},
    {"flagChannelPost", to<&Self::moderation, &Moderation::flagChannelPost>},
    {"flagChannelPostComment", to<&Self::moderation, &Moderation::flagChannelPostComment>},
    {"unflagChannel", to<&Self::moderation, &Moderation::flagChannel>},
    {"unflagChannelPost", to<&Self::moderation, &Moderation::flagChannelPost>},
    {"unflagChannelPostComment", to<&Self::moderation, &Moderation::flagChannelPostComment>},
    {"channelIgnorePostFlag", to<&Self::moderation, &Moderation::channelIgnorePostFlag>},
    {"channelIgnorePostCommentFlag",
     to<&Self::moderation, &Moderation::channelIgnorePostCommentFlag>},
    {"channelBlockUser", to<&Self::moderation, &Moderation::channelBlockUser>},

    {"reportLocation", reportLocation},
    {"requestQS1021ChannelsHubIntegrationAllowed", hubIntegrationAllowed},
};

}  // namespace

bool ChannelMessenger::handleUiMessage(const UiRequest& request) {
  YUL_LOG(7) << messengerName << ": Considering KMXDS \"" << request.name << '"';
  const auto entry = table.find(request.name);
  return entry != table.end() && entry->second(core_, *this, request);
}

}  // namespace kmx::channels
