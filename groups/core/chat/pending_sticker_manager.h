#pragma once

#include <string>

#include "groups/core/chat/chat_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// The messages whose stickers wait for their packs.
class PendingStickerManager : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  void stickerPackReady(const std::string& packId);
};

}  // namespace kgx::core
