#include "groups/core/requests/handlers.h"
#include "runtime/unbuilt.h"

namespace kgx::core::requests {

bool groupConversationStart(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupConversationStart", in);
}

bool groupConversationOpen(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupConversationOpen", in);
}

bool groupConversationClear(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupConversationClear", in);
}

bool groupConversationDelete(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupConversationDelete", in);
}

bool groupConversationOptionsEdit(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupConversationOptionsEdit", in);
}

bool groupConversationTypingStarted(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupConversationTypingStarted", in);
}

bool groupMessageSend(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMessageSend", in);
}

bool groupStickerSend(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupStickerSend", in);
}

bool groupMessageDelete(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMessageDelete", in);
}

bool groupMessageRecall(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMessageRecall", in);
}

}  // namespace kgx::core::requests
