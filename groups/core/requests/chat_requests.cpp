#include "groups/common/text.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/chat/chat_sending.h"
#include "groups/core/chat/chat_state_changes.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/conversations/message_expiry.h"
#include "groups/core/conversations/typing_manager.h"
#include "groups/core/requests/handlers.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core::requests {

namespace {

using State = database::Record::State;

constexpr char logName[] = "KGX::core::RequestManager";

}  // namespace

bool groupConversationStart(const HandleRequest& in) {
  const std::string name = in.written("name");
  if (const auto group = in.group())
    return in.core.conversations.createConversation(*group, name, in.request, true).has_value();
  YUL_LOG(2) << logName << "::groupConversationStart Cannot get group";
  return false;
}

bool groupConversationOpen(const HandleRequest& in) {
  in.core.chats.ordering->resortConversationIfNecessary(in.text("conversationUri"));
  in.core.conversations.expiry->startExpiryTimerIfIdle();
  return true;
}

bool groupConversationClear(const HandleRequest& in) {
  const auto before = in.body.getOptionalString("before");
  return in.core.chats.stateChanges->handleClearConversationRequest(
      in.text("conversationUri"), before ? utils::secondsStringToMs(*before) : utils::nowMs());
}

bool groupConversationDelete(const HandleRequest& in) {
  auto& conversations = in.core.conversations;
  const auto conversation = conversations.getConversation(in.text("conversationUri"));
  const auto group = conversation ? in.core.db.readGroup(conversation->groupId()) : std::nullopt;
  if (group && group->isAdmin())
    return conversations.handleDeleteConversationRequest(conversation->uri());
  YUL_LOG(2) << logName << "::groupConversationDelete: "
             << (group ? "only admins can delete conversations" : "can't load conversation");
  return false;
}

bool groupConversationOptionsEdit(const HandleRequest& in) {
  return in.core.conversations.handleEditConversationOptionsRequest(
      in.uri("conversationUri").text(),
      in.named("keepMessagesFor", data::GroupConversation::convertProtocolStringToKeepMessagesFor));
}

bool groupConversationTypingStarted(const HandleRequest& in) {
  return in.core.typing.handleTypingStartedRequest(in.uri("conversationUri"));
}

bool groupMessageSend(const HandleRequest& in) {
  return in.core.chats.sending->handleAddChatMessageRequest(
      in.uri("conversationMessagesUri").text(), in.written("message"), 0, in.request, &in.body);
}

bool groupStickerSend(const HandleRequest& in) {
  return in.core.chats.sending->handleAddChatMessageRequest(
      in.uri("conversationMessagesUri").text(), in.text("alternativeText"),
      in.body.get("stickerId").asValue().asFromString<std::int64_t>(), in.request, nullptr);
}

bool groupMessageDelete(const HandleRequest& in) {
  return in.core.chats.stateChanges->handleStateChangeRequest(
      in.uri("conversationUri").text(), in.text("messageKey"), "", State::Deleted, in.request);
}

bool groupMessageRecall(const HandleRequest& in) {
  return in.core.chats.stateChanges->handleStateChangeRequest(
      in.uri("conversationUri").text(), in.text("messageKey"),
      in.shortened(in.text("alternateText"), "text"), State::Recalled, in.request);
}

}  // namespace kgx::core::requests
