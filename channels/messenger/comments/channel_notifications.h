#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/notification.h"

namespace kmx::channels {

// What the user is told of posts in his favourite channels, and of comments on his posts and
// comments. One notification counts all events about the same thing.
class ChannelNotifications : public yul::Concern<ChannelMessenger> {
 public:
  using Notification = data::ChannelNotification;
  using Text = std::optional<std::string>;

  using Concern::Concern;

  void channelMarkNotificationsAsRead(const core::UiRequest& request);     // timestamp
  void channelMarkNotificationAsReadById(const core::UiRequest& request);  // id
  void channelClearNotifications(const core::UiRequest& request);  // channelUri, type, [postId]
  void removeChannelNotifications(const yul::json::parser::Array& elements);  // id
  void removeChannelNotification(const std::string& syncId);  // as the handset names it

  // Those of some types about a channel, a post or a comment.
  void removeNotificationsForTarget(const std::string& channelId,
                                    const std::vector<Notification::Type::type>& types,
                                    const Text& postId = {}, const Text& commentId = {});

  void onCommentPush(const yul::json::parser::Object& push);

  // Stored first, shown after the commit.
  using Raised = std::variant<Notification, Notification::Changes>;
  Raised raiseForPost(const std::string& channelId, const std::string& postId,
                      std::uint64_t timePosted);
  void publish(const Raised& raised);

 private:
  Raised prv_raiseForComment(const std::string& postId,
                             const data::ChannelComment::Fields& comment);
  Notification::Changes prv_count(const Notification& notification, Notification::Changes event);
  void prv_publishRemoved(const std::vector<kmxds::Emittable>& ids);
};

}  // namespace kmx::channels
