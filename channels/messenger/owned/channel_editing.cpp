#include "channels/messenger/owned/channel_editing.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelEditing::channelCreate(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelEditing::channelCreate");
}

void ChannelEditing::change(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::channels::ChannelEditing::change");
}

void ChannelEditing::channelRemoveOwned(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelEditing::channelRemoveOwned");
}

void ChannelEditing::onOwnerProfileResponse(const yul::http::Response&) {
  yul::unbuilt("kmx::channels::ChannelEditing::onOwnerProfileResponse");
}

void ChannelEditing::onNewOwnedChannelPush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::ChannelEditing::onNewOwnedChannelPush");
}

void ChannelEditing::onChannelDeletedPush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::ChannelEditing::onChannelDeletedPush");
}

}  // namespace kmx::channels
