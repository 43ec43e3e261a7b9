#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::data {
struct AppBoxItem;
}

namespace kmx::core {

// Other applications: what they show in profiles, and invitations to download them.
class AppRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  // Their boxes in profiles.
  void profileBoxesRead(const UiRequest& request);        // ids
  void profileBoxItemsRead(const UiRequest& request);     // ids
  void requestProfileBoxItems(const UiRequest& request);  // userUri
  void requestProfileBoxImage(const UiRequest& request);  // streamId, itemId
  void removeAppBoxItems(const data::ListRequest& request,
                         const yul::json::parser::Array& elements);

  // The user taps something of theirs.
  void tagClicked(const UiRequest& request);             // tpaUri
  void profileBoxClicked(const UiRequest& request);      // boxId
  void profileBoxItemClicked(const UiRequest& request);  // itemId
  void requestTpaIcon(const UiRequest& request);         // tpaUri, streamId

  // Contacts invite to download them.
  void tpaDownloadAccept(const UiRequest& request);   // id
  void tpaDownloadDecline(const UiRequest& request);  // id, [ignoreApplication], [ignoreContact]

  // They let the user pick contacts.
  void requestPicker(const UiRequest& request);                // tpaUri, payload
  void contactPickerChoiceSelected(const UiRequest& request);  // tpaUri, [cancelled], [choices]

 private:
  bool prv_removeAppBoxItem(const data::AppBoxItem& item);
  bool prv_removeIncomingDownloadInvitations(std::int64_t pcid);
};

}  // namespace kmx::core
