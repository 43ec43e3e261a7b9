#pragma once

#include "transfer/file_transfer_manager.h"

namespace kmx::core {

// Requests of the user interface.
class LargePictures : public yul::Concern<FileTransferManager> {
 public:
  using Concern::Concern;

  void pictureRequestHigherQuality(std::int64_t pictureId);  // by the receiver
  void pictureAcceptHigherQuality(std::int64_t pictureId);   // by the sender
  void pictureAcceptSend(std::int64_t pictureId);            // by the receiver, for one that comes
};

}  // namespace kmx::core
