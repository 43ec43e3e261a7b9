#include "transfer/transfer_records.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void TransferRecords::applyUpdate(const data::FileTransfer::Changes&, std::int64_t) {
  yul::unbuilt("kmx::core::TransferRecords::applyUpdate");
}

void TransferRecords::publishNew(const data::FileTransfer&, const data::PictureTransfer*,
                                 data::Conversation&, data::TextMessage*) {
  yul::unbuilt("kmx::core::TransferRecords::publishNew");
}

void TransferRecords::fileTransferCancel(std::int64_t) {
  yul::unbuilt("kmx::core::TransferRecords::fileTransferCancel");
}

void TransferRecords::pictureCancel(std::int64_t) {
  yul::unbuilt("kmx::core::TransferRecords::pictureCancel");
}

void TransferRecords::cancelAndRemoveUnreferenced(AbortReason, const TransferFilter&, bool) {
  yul::unbuilt("kmx::core::TransferRecords::cancelAndRemoveUnreferenced");
}

}  // namespace kmx::core
