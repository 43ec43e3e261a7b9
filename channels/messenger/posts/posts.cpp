#include "channels/messenger/posts/posts.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Posts::channelPost(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Posts::channelPost");
}

void Posts::post(const core::UiRequest&) { yul::unbuilt("kmx::channels::Posts::post"); }

void Posts::refreshPosts(const std::string&) { yul::unbuilt("kmx::channels::Posts::refreshPosts"); }

void Posts::setHasNewPost(const std::string&, bool) {
  yul::unbuilt("kmx::channels::Posts::setHasNewPost");
}

void Posts::processNewPost(const yul::json::parser::Object&, bool) {
  yul::unbuilt("kmx::channels::Posts::processNewPost");
}

void Posts::processUpdatedPost(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Posts::processUpdatedPost");
}

void Posts::processDeletedPost(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Posts::processDeletedPost");
}

}  // namespace kmx::channels
