/*
 * Defines the picture's JSON member outside its header of plain fields.
 */
#include "groups/media/pictures/group_picture.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupPicture::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupPicture::toJson", element);
}

}  // namespace kgx::data
