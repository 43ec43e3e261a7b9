#include "groups/core/chat/chat_manager.h"

#include "groups/core/chat/chat_ordering.h"
#include "groups/core/chat/chat_receiving.h"
#include "groups/core/chat/chat_sending.h"
#include "groups/core/chat/chat_state_changes.h"
#include "groups/core/chat/chats_table_upgrade.h"
#include "groups/core/chat/pending_sticker_manager.h"

namespace kgx::core {

ChatManager::ChatManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      sending(std::make_unique<ChatSending>(*this, core_)),
      receiving(std::make_unique<ChatReceiving>(*this, core_)),
      ordering(std::make_unique<ChatOrdering>(*this, core_)),
      stateChanges(std::make_unique<ChatStateChanges>(*this, core_)),
      stickers(std::make_unique<PendingStickerManager>(*this, core_)),
      upgrade(std::make_unique<ChatsTableUpgrade>(*this, core_)) {}

ChatManager::~ChatManager() = default;

}  // namespace kgx::core
