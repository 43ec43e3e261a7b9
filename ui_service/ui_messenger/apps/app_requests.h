#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// Other applications: what they show in profiles, and invitations to download them.
class AppRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;
  void profileBoxesRead(const UiRequest& request);        // [id], ids
  void profileBoxItemsRead(const UiRequest& request);     // [id], ids
  void requestProfileBoxItems(const UiRequest& request);  // userUri
  void requestProfileBoxImage(const UiRequest& request);  // streamId, itemId
  void removeAppBoxItems(const data::ListRequest& request,
                         const yul::json::parser::Array& elements);
  void tagClicked(const UiRequest& request);             // tpaUri
  void profileBoxClicked(const UiRequest& request);      // [id]
  void profileBoxItemClicked(const UiRequest& request);  // itemId
  void requestTpaIcon(const UiRequest& request);         // tpaUri, streamId
  void tpaDownloadAccept(const UiRequest& request);
  void tpaDownloadDecline(const UiRequest& request);
  void requestPicker(const UiRequest& request);                // tpaUri, payload
  void contactPickerChoiceSelected(const UiRequest& request);  // tpaUri, [cancelled], [choices]
};

}  // namespace kmx::core
