#include "channels/messenger/directory/featured_channels.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void FeaturedChannels::sendFeaturedChannels(const kmx::kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::sendFeaturedChannels");
}

void FeaturedChannels::sendFeaturedPosts(const kmx::kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::sendFeaturedPosts");
}

void FeaturedChannels::sendRecommendedChannels(const kmx::kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::sendRecommendedChannels");
}

void FeaturedChannels::channelIgnoreRecommended(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::channelIgnoreRecommended");
}

void FeaturedChannels::sendCached(const kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::resendCached");
}

void FeaturedChannels::removeRecommendation(const std::string&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::removeRecommendation");
}

void FeaturedChannels::onRecommendationPush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::FeaturedChannels::onRecommendationPush");
}

}  // namespace kmx::channels
