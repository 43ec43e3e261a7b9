#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "groups/common/key_set.h"
#include "groups/core/chat/chat_manager.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::core {

// The messages whose stickers wait for their packs.
class PendingStickerManager : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  // Gives it its local id; else its pack is fetched, and the user interface hears of the id then.
  void setInternalStickerId(std::uint32_t conversationId, const std::string& conversationUri,
                            data::GroupStickerMessage& message);
  void stickerPackReady(const std::string& packId);

 private:
  struct Chat {
    std::uint32_t conversationId;
    utils::KeySet messages;
  };
  using Chats = std::map<std::string, Chat>;  // by conversation URI

  std::int64_t prv_getInternalStickerId(const std::string& pack, const std::string& sticker,
                                        bool fetch);
  void prv_pushBack(const std::string& pack, const std::string& sticker,
                    std::uint32_t conversationId, const std::string& conversationUri,
                    const std::string& key);
  void prv_announce(const std::string& conversationUri, const Chat& chat, std::int64_t id);

  std::map<std::string, std::map<std::string, Chats>> pending_;  // by pack and sticker
  // Stickers that their pack came without; it isn't fetched again for them.
  std::set<std::pair<std::string, std::string>> lacking_;
  yul::Quota newPacks_{100, std::chrono::hours(1)};  // to be fetched; the others when shown later
};

}  // namespace kgx::core
