#pragma once

#include <optional>
#include <string>

#include "groups/media/pictures/group_picture_comment.h"
#include "groups/media/pictures/picture_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// The comments and likes of pictures.
class PictureComments : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  std::optional<data::GroupPictureComment> addPictureComment(const std::string& pictureUri,
                                                             const std::string& text, bool isLike);
};

}  // namespace kgx::core
