#include "groups/media/pictures/picture_deletion.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool PictureDeletion::handleDeletePictureRequest(const std::string& uri, bool localOnly,
                                                 const protocol::Request& request) {
  yul::unbuilt("kgx::core::PictureDeletion::handleDeletePictureRequest", uri, localOnly, request);
}

bool PictureDeletion::cleanupPicturePostMessageRecall(const std::string& uri,
                                                      const protocol::Request& request) {
  yul::unbuilt("kgx::core::PictureDeletion::cleanupPicturePostMessageRecall", uri, request);
}

}  // namespace kgx::core
