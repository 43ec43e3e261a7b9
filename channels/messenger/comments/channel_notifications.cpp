#include "channels/messenger/comments/channel_notifications.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelNotifications::channelMarkNotificationsAsRead(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelNotifications::channelMarkNotificationsAsRead");
}

void ChannelNotifications::channelMarkNotificationAsReadById(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelNotifications::channelMarkNotificationAsReadById");
}

void ChannelNotifications::channelClearNotifications(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelNotifications::channelClearNotifications");
}

void ChannelNotifications::remove(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::channels::ChannelNotifications::remove");
}

void ChannelNotifications::removeForTarget(const std::string&, const std::vector<std::int32_t>&,
                                           const std::optional<std::string>&,
                                           const std::optional<std::string>&) {
  yul::unbuilt("kmx::channels::ChannelNotifications::removeForTarget");
}

}  // namespace kmx::channels
