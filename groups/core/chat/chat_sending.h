#pragma once

#include <cstdint>
#include <string>

#include "groups/core/chat/chat_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Stores, sends and shows what the user writes.
class ChatSending : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  // A sticker's id, or else the request's body, says of what kind it is; without both it is a text.
  bool handleAddChatMessageRequest(const std::string& conversationUri, const std::string& text,
                                   std::int64_t stickerId, const protocol::Request& request,
                                   const JsonObject* body);

 private:
  using Common = data::GroupMessage::Common;
  using Conversation = ChatManager::Conversation;
  using Message = ChatManager::Message;

  Common prv_makeCommon(const data::Group& group, const Conversation& conversation,
                        const std::string& text);
  // These are null for what is refused.
  Message prv_makeMessage(const std::string& type, std::uint32_t groupId, Common common,
                          const JsonObject& body);
  Message prv_makeSticker(Common common, std::int64_t id);
  Message prv_makePicture(std::uint32_t groupId, Common common, const JsonObject& picture);
  bool prv_storeAndSend(const data::Group& group, const Conversation& conversation,
                        const data::GroupMessage& message);
};

}  // namespace kgx::core
