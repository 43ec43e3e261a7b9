/*
 * Gives sticker messages the local id of their sticker, which exists only once its pack is there.
 * A message whose sticker has no id yet waits in pending_, sorted by pack, sticker and
 * conversation, while the pack is fetched. When the pack is ready its whole entry is taken out,
 * each sticker is looked up again, and the user interface is told the ids for the waiting
 * messages. Stickers that the pack turns out not to contain go into lacking_, which stops further
 * fetching on their account.
 */
#include "groups/core/chat/pending_sticker_manager.h"

#include "groups/core/host/outside.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

constexpr auto& logName = ChatManager::logName;

// The id of a message's sticker, for each of the two lists.
struct GroupStickerMsgUpdate {
  static constexpr auto& listType = data::GroupMessage::listType;
  void toJson(JsonWriter& element) const {
    element.add("messageId", messageId).addQuoted("stickerId", stickerId);
  }

  // The record key here, but the order id as text in the derived type; prv_announce fills both.
  std::string messageId;
  std::int64_t stickerId;
};

struct GroupStickerChatUpdate : GroupStickerMsgUpdate {
  static constexpr auto& listType = data::GroupChat::listType;
  void toJson(JsonWriter& element) const {
    GroupStickerMsgUpdate::toJson(element.add("conv", conv));
  }

  std::string conv;
};

}  // namespace

// Returns 0 for no id, and the callers treat 0 that way. With fetch the outside may also be asked
// to get the pack.
std::int64_t PendingStickerManager::prv_getInternalStickerId(const std::string& pack,
                                                             const std::string& sticker,
                                                             bool fetch) {
  const auto id = core_.outside.internalStickerId(pack, sticker, fetch);
  if (id) {
    YUL_LOG(6) << logName << "::prv_getInternalStickerId: fetched stickerId: " << *id
               << ", stickerPackName=" << pack << ", stickerName=" << sticker;
  }
  return id.value_or(0);
}

void PendingStickerManager::setInternalStickerId(std::uint32_t conversationId,
                                                 const std::string& conversationUri,
                                                 data::GroupStickerMessage& message) {
  const std::string &pack = message.stickerPackName, &sticker = message.stickerName;
  if (pack.empty() || sticker.empty()) return;
  const bool mayFetch = !lacking_.contains({pack, sticker});
  // Looks without fetching first, so a sticker that is already here uses up nothing of the quota.
  message.stickerId = prv_getInternalStickerId(pack, sticker, false);
  if (!message.stickerId && mayFetch) {
    // All packs share one quota, 100 an hour, and a pack with messages waiting isn't charged
    // again. A message refused here isn't queued either, so it gets another chance only when this
    // is called for it again.
    if (!pending_.contains(pack) && !newPacks_.take("")) return;
    message.stickerId = prv_getInternalStickerId(pack, sticker, true);
  }
  if (message.stickerId) return;
  YUL_LOG(6) << logName << "::prv_setInternalStickerId: add pending stickerPackName=" << pack
             << ", conversationUri " << conversationUri
             << ", groupMessageId=" << message.common.recordKey;
  // Also reached by a sticker in lacking_, without a fetch, so that it still gets its id if the
  // pack is announced once more.
  prv_pushBack(pack, sticker, conversationId, conversationUri, message.common.recordKey);
}

void PendingStickerManager::prv_pushBack(const std::string& pack, const std::string& sticker,
                                         std::uint32_t conversationId,
                                         const std::string& conversationUri,
                                         const std::string& key) {
  // Creates the pack's entry if there is none, which is why an empty map below means a new pack.
  auto& stickers = pending_[pack];
  YUL_LOG(6) << "KGX::core::PendingStickerManager::push_back: "
             << (stickers.empty()              ? "insert new StickerChatsList for sticker pack: "
                 : !stickers.contains(sticker) ? "new PendingSticker for stickerPackName: "
                                               : "new Chat for stickerPackName: ")
             << pack << ", stickerName=" << sticker;
  Chat& chat = stickers[sticker][conversationUri];
  chat.conversationId = conversationId;
  chat.messages.add(key);
}

void PendingStickerManager::stickerPackReady(const std::string& packId) {
  constexpr char operation[] = "::stickerPackReady: ";
  YUL_LOG(5) << logName << operation << "stickerPackName=" << packId;
  // Taking the entry out first means that messages arriving later start a new one and that no
  // message is announced twice. A pack that nobody waits for ends here.
  const auto pack = pending_.extract(packId);
  if (!pack) return;
  for (const auto& [sticker, chats] : pack.mapped()) {
    const std::int64_t id = prv_getInternalStickerId(packId, sticker, false);
    if (!id) {
      YUL_LOG(2) << logName << operation
                 << "unable to fetch internalStickerId for stickerPackName: " << packId
                 << ", stickerName: " << sticker;
      // The messages waiting for this sticker are dropped with the extracted entry; the other
      // stickers of the pack go on.
      lacking_.emplace(packId, sticker);
      continue;
    }
    for (const auto& [uri, chat] : chats) {
      YUL_LOG(6) << logName << operation << "fetching messages for stickerName=" << sticker
                 << ", conversationUri: " << uri
                 << ", message count: " << chat.messages.keys().size();
      prv_announce(uri, chat, id);
    }
  }
  YUL_LOG(5) << logName << operation << "remove stickerPackName=" << packId;
}

// Tells each message twice, as two lists name it differently. With key K at place 12 and sticker
// 7, the first list gets K with 7, sent for the conversation's URI, and the second gets 12 with 7
// and the conversation's tag.
void PendingStickerManager::prv_announce(const std::string& conversationUri, const Chat& chat,
                                         std::int64_t id) {
  std::vector<GroupStickerMsgUpdate> byKey;
  std::vector<GroupStickerChatUpdate> byPlace;
  for (const auto& key : chat.messages.keys()) {
    byKey.push_back({key, id});
    // An order id of 0 means that the message has no place in the chat, so only the list by key
    // mentions it.
    if (const auto orderId = core_.db.getChatOrderId(chat.conversationId, key))
      byPlace.push_back(
          {{std::to_string(orderId), id}, utils::getConversationTag(conversationUri)});
  }
  core_.ui.sendList(ListKind::listChange, byKey, conversationUri);
  core_.ui.sendList(ListKind::listChange, byPlace);
}

}  // namespace kgx::core
