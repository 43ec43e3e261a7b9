#pragma once

#include <optional>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/untaken.h"
#include "store/messages/conversations/conversation.h"

namespace kmx::data {
class TextMessage;
}

namespace kmx::core {

// How the user interface wants a conversation to stop.
struct StopConversationAction {
  YUL_IM_VALUES(std::int32_t, Remove, Block, Shred);
};

// Removes messages, histories and conversations, with the transfers, key exchanges and users that
// only they referred to. Never call it inside a database transaction: it ends transfers.
class MessageRemoval : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // Requests of the user interface.
  void deleteMessage(const data::ConversationUri& conversation, std::uint64_t ordinal);
  void deleteTransfer(std::optional<std::int64_t> fileTransferId,
                      std::optional<std::int64_t> pictureId);
  void clearMessageHistory(const data::JsonReader& body);  // [conversationUris]
  void stopConversation(const data::ConversationUri& uri, StopConversationAction::type action);

  // Whether a message's contents were cleared; quietly: without telling the user interface.
  bool deleteMessageContents(data::TextMessage& message, bool quiet);
  void markMessagesDeleted(std::vector<data::TextMessage>& messages);  // and clears them
  // Removes what messages referred to whose rows are gone.
  void releaseDroppedMessages(const std::vector<data::TextMessage>& messages);

  void removeContactChats(const data::User& user);  // with somebody who is no contact any more

  struct RemoveOptions {
    bool hide = false;  // keep it for backups
    // Of a private chat that isn't Stopped yet; else its state tells why it ends.
    std::optional<data::Conversation::PrivateStopReason::type> stopReason = {};
    bool stoppedByPeer = false;  // who needn't hear of it
  };
  // Tells those who are in it. Errors are logged, and nothing has changed then.
  void removeConversation(data::Conversation& conversation, const RemoveOptions& options);

  void onDeliveryInfo(const yul::hvx::DeliveryInfo& info) { shreds_.onDeliveryInfo(info); }
  void repeatShreds();

  static bool hasContentsRule(const data::TextMessage& message);  // else it has none to delete

 private:
  struct Removed;  // what went with messages; removed.h

  // message_removal.cpp
  void prv_markMessageDeleted(data::TextMessage& message);
  void prv_publish(const Removed& removed);

  // histories.cpp
  void prv_removeAttachments(const data::Conversation& conversation, Removed& removed);
  std::vector<data::Conversation> prv_clearAll(Removed& removed);
  std::optional<data::Conversation> prv_clear(const yul::json::parser::Node& uri, Removed& removed);

  // chat_removal.cpp
  bool prv_removeRows(data::Conversation& conversation,
                      const std::vector<yul::yul_im::RecipientAddress>& others, Removed& removed);
  void prv_shred(const data::Conversation& conversation);
  void prv_sendShred(const std::string& externalId,
                     const std::vector<yul::yul_im::RecipientAddress>& to);

  yul::hvx::Untaken<std::string> shreds_;  // external ids
};

}  // namespace kmx::core
