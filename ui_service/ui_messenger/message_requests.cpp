#include "ui_service/ui_messenger/message_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void MessageRequests::locationSend(const UiRequest&) {
  yul::unbuilt("kmx::core::MessageRequests::locationSend");
}

void MessageRequests::fileTransferSend(const UiRequest&) {
  yul::unbuilt("kmx::core::MessageRequests::fileTransferSend");
}

void MessageRequests::stickerMessage(const UiRequest&) {
  yul::unbuilt("kmx::core::MessageRequests::stickerMessage");
}

}  // namespace kmx::core
