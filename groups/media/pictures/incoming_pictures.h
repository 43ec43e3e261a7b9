#pragma once

#include <cstdint>

#include "groups/forward.h"
#include "groups/media/pictures/picture_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Shows the pictures and comments of other members; their records are stored already.
class IncomingPictures : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  void handleIncomingPicture(const sync::ReceivedRecord& in);  // its thumbnail or its caption
  void handleIncomingPictureComment(const sync::ReceivedRecord& in);
  // Its id in the file store.
  bool handleIncomingPhotosORecordMessage(const sync::ReceivedRecord& in);
  void downloadSucceeded(std::uint32_t groupId, std::uint64_t key);
};

}  // namespace kgx::core
