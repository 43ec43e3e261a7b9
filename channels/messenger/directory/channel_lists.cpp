#include "channels/messenger/directory/channel_lists.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

bool ChannelLists::requestListAll(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestListAll");
}

bool ChannelLists::requestListAdd(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestListAdd");
}

bool ChannelLists::requestListChange(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestListChange");
}

bool ChannelLists::requestListRemove(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestListRemove");
}

bool ChannelLists::requestListElements(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestListElements");
}

bool ChannelLists::requestSparseElements(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestSparseElements");
}

void ChannelLists::requestAllLocalChannels(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelLists::requestAllLocalChannels");
}

std::optional<ChannelLists::Range> ChannelLists::parseSparseRequest(const core::UiRequest&,
                                                                    kmx::kmxds::SendArgs&) {
  yul::unbuilt("kmx::channels::ChannelLists::parseSparseRequest");
}

}  // namespace kmx::channels
