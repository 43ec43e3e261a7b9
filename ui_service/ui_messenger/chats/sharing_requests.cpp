#include "ui_service/ui_messenger/chats/sharing_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void SharingRequests::locationSend(const UiRequest&) {
  yul::unbuilt("kmx::core::SharingRequests::locationSend");
}

void SharingRequests::fileTransferSend(const UiRequest&) {
  yul::unbuilt("kmx::core::SharingRequests::fileTransferSend");
}

void SharingRequests::stickerMessage(const UiRequest&) {
  yul::unbuilt("kmx::core::SharingRequests::stickerMessage");
}

}  // namespace kmx::core
