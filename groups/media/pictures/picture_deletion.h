#pragma once

#include <string>

#include "groups/core/ui/request.h"
#include "groups/media/pictures/picture_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Takes pictures away: on request, with their chat messages, and when a gallery is full.
class PictureDeletion : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  bool handleDeletePictureRequest(const std::string& uri, bool localOnly,
                                  const protocol::Request& request = {});
  bool cleanupPicturePostMessageRecall(const std::string& uri, const protocol::Request& request);
};

}  // namespace kgx::core
