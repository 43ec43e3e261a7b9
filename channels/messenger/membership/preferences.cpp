#include "channels/messenger/membership/preferences.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Preferences::channelFavourite(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Preferences::channelFavourite");
}

void Preferences::channelHideUpdate(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Preferences::channelHideUpdate");
}

void Preferences::channelNotificationsEnabled(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Preferences::channelNotificationsEnabled");
}

void Preferences::channelMarkAsAcknowledged(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Preferences::channelMarkAsAcknowledged");
}

}  // namespace kmx::channels
