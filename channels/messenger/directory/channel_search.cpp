#include "channels/messenger/directory/channel_search.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelSearch::searchedChannel(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelSearch::searchedChannel");
}

void ChannelSearch::searchedChannelSubscriber(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelSearch::searchedChannelSubscriber");
}

}  // namespace kmx::channels
