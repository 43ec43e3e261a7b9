#pragma once

#include <optional>
#include <string>

#include "groups/media/pictures/group_picture.h"
#include "groups/media/pictures/picture_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Puts pictures together from their records and files; their captions and favourite marks.
class Gallery : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  std::optional<data::GroupPicture> getGroupPicture(const std::string& uri);
  // Completes what the database knows of one, and brings back its files. False: it can't be shown.
  bool getGroupPictureRestoringFiles(data::GroupPicture& picture);
};

}  // namespace kgx::core
