#include "transfer/file_transfer_manager.h"

#include "transfer/cloud_transfers.h"
#include "transfer/incoming_transfers.h"
#include "transfer/large_pictures.h"
#include "transfer/outgoing_transfers.h"
#include "transfer/transfer_exchange.h"
#include "transfer/transfer_records.h"

namespace kmx::core {

FileTransferManager::FileTransferManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      records(std::make_unique<TransferRecords>(*this, core_)),
      outgoing(std::make_unique<OutgoingTransfers>(*this, core_)),
      incoming(std::make_unique<IncomingTransfers>(*this, core_)),
      exchange(std::make_unique<TransferExchange>(*this, core_)),
      largePictures(std::make_unique<LargePictures>(*this, core_)),
      cloud(std::make_unique<CloudTransfers>(*this, core_)) {}

FileTransferManager::~FileTransferManager() = default;

}  // namespace kmx::core
