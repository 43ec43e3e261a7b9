#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Requests to send something to several chats.
class MessageRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void locationSend(const UiRequest& request);
  void fileTransferSend(const UiRequest& request);
  void stickerMessage(const UiRequest& request);
};

}  // namespace kmx::core
