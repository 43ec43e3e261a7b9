#include "groups/media/pictures/picture_comments.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::GroupPictureComment> PictureComments::addPictureComment(
    const std::string& pictureUri, const std::string& text, bool isLike) {
  yul::unbuilt("kgx::core::PictureComments::addPictureComment", pictureUri, text, isLike);
}

}  // namespace kgx::core
