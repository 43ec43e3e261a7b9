#include "groups/media/pictures/picture_sharing.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void PictureSharing::corvinaImageCreated(std::uint32_t groupId, std::uint64_t key) {
  yul::unbuilt("kgx::core::PictureSharing::corvinaImageCreated", groupId, key);
}

void PictureSharing::uploadSucceeded(std::uint32_t groupId, std::uint64_t key,
                                     const std::string& fileId) {
  yul::unbuilt("kgx::core::PictureSharing::uploadSucceeded", groupId, key, fileId);
}

}  // namespace kgx::core
