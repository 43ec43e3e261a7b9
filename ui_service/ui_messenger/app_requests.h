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
  void profileBoxesRead(const UiRequest& request);
  void profileBoxItemsRead(const UiRequest& request);
  void requestProfileBoxItems(const UiRequest& request);
  void requestProfileBoxImage(const UiRequest& request);
  void removeAppBoxItems(const data::ListRequest& request,
                         const yul::json::parser::Array& elements);
  void tagClicked(const UiRequest& request);
  void profileBoxClicked(const UiRequest& request);
  void profileBoxItemClicked(const UiRequest& request);
  void requestTpaIcon(const UiRequest& request);
  void tpaDownloadAccept(const UiRequest& request);
  void tpaDownloadDecline(const UiRequest& request);
  void requestPicker(const UiRequest& request);
  void contactPickerChoiceSelected(const UiRequest& request);
};

}  // namespace kmx::core
