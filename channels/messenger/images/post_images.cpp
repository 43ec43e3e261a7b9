#include "channels/messenger/images/post_images.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void PostImages::postImage(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostImages::postImage");
}

void PostImages::sharedChannelPostImage(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::PostImages::sharedChannelPostImage");
}

}  // namespace kmx::channels
