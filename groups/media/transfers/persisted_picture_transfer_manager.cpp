#include "groups/media/transfers/persisted_picture_transfer_manager.h"

#include "groups/common/files.h"
#include "groups/core/host/outside.h"
#include "groups/storage/database_manager.h"
#include "runtime/unbuilt.h"

namespace kgx::core {

PersistedPictureTransferManager::PersistedPictureTransferManager(Neighbours neighbours,
                                                                 Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, unsent::curl, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours) {}

bool PersistedPictureTransferManager::preparePictureDirectory(std::uint32_t groupId) const {
  return !utils::paths::createAndReturnPhotosDir(options.photosDirectory, options.directoryMode,
                                                 groupId)
              .empty();
}

void PersistedPictureTransferManager::handleGroupTokenAdded(
    const yul::yul_im::SharedGroupAccessResponse& response) {
  yul::unbuilt("kgx::core::PersistedPictureTransferManager::handleGroupTokenAdded", response,
               core_);
}

bool PersistedPictureTransferManager::pro_retry() {
  yul::unbuilt("kgx::core::PersistedPictureTransferManager::pro_retry");
}

}  // namespace kgx::core
