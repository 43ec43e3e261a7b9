#include "channels/messenger/comments/comments.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Comments::channelPostComment(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Comments::channelPostComment");
}

void Comments::comment(const core::UiRequest&) { yul::unbuilt("kmx::channels::Comments::comment"); }

void Comments::postChannelComment(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Comments::postChannelComment");
}

void Comments::requestChannelCommentDelete(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Comments::requestChannelCommentDelete");
}

void Comments::requestNestedComments(const std::string&, const std::string&, const std::string&) {
  yul::unbuilt("kmx::channels::Comments::requestNestedComments");
}

void Comments::onCommentPush(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Comments::onCommentPush");
}

}  // namespace kmx::channels
