#pragma once

#include <functional>
#include <vector>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::data {
class Conversation;
struct Participant;
}  // namespace kmx::data

namespace kmx::core {

// Things other than texts, sent to several chats at once. Texts are sent by the conversations.
class SharingRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void locationSend(const UiRequest& request);  // uiId, [ephemeral: {viewTime}], to
  // path, description, [metaData], [ephemeral: {viewTime}], [ownershipPolicy], to
  void fileTransferSend(const UiRequest& request);
  void stickerMessage(const UiRequest& request);  // stickerId, alternativeText, to

 private:
  // Sends to the active participants of each chat that "to" names, and skips one that isn't there.
  // True when there were chats and it was sent to all.
  using Send = std::function<bool(data::Conversation&, const std::vector<data::Participant>&)>;
  bool prv_sendToEach(const data::JsonReader& body, const char* what, const Send& send);
};

}  // namespace kmx::core
