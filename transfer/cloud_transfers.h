#pragma once

#include "transfer/file_transfer_manager.h"

namespace kmx::core {

// Files that go through a store in the cloud.
class CloudTransfers : public yul::Concern<FileTransferManager> {
 public:
  using Concern::Concern;

  void retry();  // what the network had stopped
};

}  // namespace kmx::core
