#pragma once

#include <cstdint>
#include <string>

#include "groups/media/pictures/picture_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Puts a picture of the user's into a gallery, and follows its transfers.
class PictureSharing : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  void corvinaImageCreated(std::uint32_t groupId, std::uint64_t key);  // it has its full size
  void uploadSucceeded(std::uint32_t groupId, std::uint64_t key, const std::string& fileId);
};

}  // namespace kgx::core
