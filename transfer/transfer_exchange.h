#pragma once

#include "ports/relay/message.h"
#include "transfer/file_transfer_manager.h"

namespace kmx::core {

// The talk between both ends of a transfer: offers, answers, and the file in chunks.
class TransferExchange : public yul::Concern<FileTransferManager> {
 public:
  using Concern::Concern;

  // Whether the report was on a chunk; then the next ones go out.
  bool processDeliveryInfo(const yul::hvx::DeliveryInfo& info);
};

}  // namespace kmx::core
