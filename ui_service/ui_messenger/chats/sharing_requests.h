#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Things other than texts, sent to several chats at once. Texts are sent by the conversations.
class SharingRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void locationSend(const UiRequest& request);  // uiId, [ephemeral: {viewTime}], to
  // path, description, [metaData], [ephemeral: {viewTime}], [ownershipPolicy], to
  void fileTransferSend(const UiRequest& request);
  void stickerMessage(const UiRequest& request);  // stickerId, alternativeText, to
};

}  // namespace kmx::core
