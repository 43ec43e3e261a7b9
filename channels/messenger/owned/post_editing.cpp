#include "channels/messenger/owned/post_editing.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void PostEditing::addPendingPosts(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::channels::PostEditing::addPendingPosts");
}

void PostEditing::removePendingPosts(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::channels::PostEditing::removePendingPosts");
}

void PostEditing::requestChannelPostUpdate(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostEditing::requestChannelPostUpdate");
}

void PostEditing::requestChannelPostDelete(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostEditing::requestChannelPostDelete");
}

}  // namespace kmx::channels
