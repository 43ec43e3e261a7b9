#include "channels/messenger/posts/post_marks.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void PostMarks::channelMarkAsRead(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostMarks::channelMarkAsRead");
}

void PostMarks::channelMarkAsVisited(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostMarks::channelMarkAsVisited");
}

void PostMarks::channelMarkPostsAsRead(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostMarks::channelMarkPostsAsRead");
}

void PostMarks::channelMarkPostAsHyped(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostMarks::channelMarkPostAsHyped");
}

void PostMarks::channelRefreshStatsForPosts(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostMarks::channelRefreshStatsForPosts");
}

void PostMarks::clearRecentChannelPostsNewFlag(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostMarks::clearRecentChannelPostsNewFlag");
}

void PostMarks::requestPostCounts(const std::string&, const std::string&, const std::string&) {
  yul::unbuilt("kmx::channels::PostMarks::requestPostCounts");
}

}  // namespace kmx::channels
