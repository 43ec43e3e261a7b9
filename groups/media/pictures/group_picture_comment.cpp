#include "groups/media/pictures/group_picture_comment.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupPictureComment::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupPictureComment::toJson", element);
}

}  // namespace kgx::data
