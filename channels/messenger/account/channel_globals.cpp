#include "channels/messenger/account/channel_globals.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

bool ChannelGlobals::handleGlobalRequest(const std::string&, std::string&) {
  yul::unbuilt("kmx::channels::ChannelGlobals::handleGlobalRequest");
}

bool ChannelGlobals::handleGlobalChange(const core::UiRequest&, const std::string&,
                                        const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::ChannelGlobals::handleGlobalChange");
}

void ChannelGlobals::clearHasNewChannelNotification() {
  yul::unbuilt("kmx::channels::ChannelGlobals::clearHasNewChannelNotification");
}

void ChannelGlobals::setHasNewChannelUpdate() {
  yul::unbuilt("kmx::channels::ChannelGlobals::setHasNewChannelUpdate");
}

void ChannelGlobals::clearHasNewChannelUpdate() {
  yul::unbuilt("kmx::channels::ChannelGlobals::clearHasNewChannelUpdate");
}

bool ChannelGlobals::createOwner(std::function<void()>, std::function<void()>) {
  yul::unbuilt("kmx::channels::ChannelGlobals::createOwner");
}

}  // namespace kmx::channels
