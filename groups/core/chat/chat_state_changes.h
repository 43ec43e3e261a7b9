/*
 * Declares the part of ChatManager that answers requests to change the state of one message, named
 * by its conversation and record key, or to clear a conversation. Both entry points return a bool,
 * false when the database refuses the change.
 */
#pragma once

#include <cstdint>
#include <string>

#include "groups/core/chat/chat_manager.h"
#include "groups/forward.h"
#include "groups/storage/records/record.h"
#include "runtime/concern.h"

namespace kgx::core {

// Takes messages away: from this device, or the user's own from all members.
class ChatStateChanges : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  bool handleStateChangeRequest(const std::string& conversationUri, const std::string& key,
                                const std::string& text, database::Record::State::type state,
                                const protocol::Request& request);
  bool handleClearConversationRequest(const std::string& conversationUri, std::uint64_t before);

 private:
  bool prv_recall(const data::GroupConversation& conversation, const database::ChatRecord& row,
                  const data::GroupMessage::Common& recalled);
  // The row comes by value, so the caller's copy stays as it was.
  bool prv_delete(database::ChatRecord row);
  void prv_refreshSummary(data::GroupConversation& conversation);
};

}  // namespace kgx::core
