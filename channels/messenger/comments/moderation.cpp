#include "channels/messenger/comments/moderation.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Moderation::flagChannel(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::flagChannel");
}

void Moderation::flagChannelPost(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::flagChannelPost");
}

void Moderation::flagChannelPostComment(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::flagChannelPostComment");
}

void Moderation::unflagChannel(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::unflagChannel");
}

void Moderation::unflagChannelPost(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::unflagChannelPost");
}

void Moderation::unflagChannelPostComment(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::unflagChannelPostComment");
}

void Moderation::channelIgnorePostFlag(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::channelIgnorePostFlag");
}

void Moderation::channelIgnorePostCommentFlag(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::channelIgnorePostCommentFlag");
}

void Moderation::channelBlockUser(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Moderation::channelBlockUser");
}

void Moderation::sendFlaggedChannelPosts(const kmx::kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::Moderation::sendFlaggedChannelPosts");
}

void Moderation::sendFlaggedChannelPostComments(const kmx::kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::Moderation::sendFlaggedChannelPostComments");
}

void Moderation::onReportedFeedPush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Moderation::onReportedFeedPush");
}

void Moderation::onReportedCommentPush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Moderation::onReportedCommentPush");
}

void Moderation::setChannelBlocked(const std::string&, bool, const std::optional<std::string>&,
                                   const std::string&) {
  yul::unbuilt("kmx::channels::Moderation::setChannelBlocked");
}

}  // namespace kmx::channels
