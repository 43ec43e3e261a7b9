#include "groups/media/pictures/gallery.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::GroupPicture> Gallery::getGroupPicture(const std::string& uri) {
  yul::unbuilt("kgx::core::Gallery::getGroupPicture", uri);
}

bool Gallery::getGroupPictureRestoringFiles(data::GroupPicture& picture) {
  yul::unbuilt("kgx::core::Gallery::getGroupPictureRestoringFiles", picture);
}

}  // namespace kgx::core
