#include "groups/core/chat/pending_sticker_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void PendingStickerManager::stickerPackReady(const std::string& packId) {
  yul::unbuilt("kgx::core::PendingStickerManager::stickerPackReady", packId);
}

}  // namespace kgx::core
