#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Requests that a server answers, or that search.
class ServiceRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void requestPin(const UiRequest& request);
  void searchCloudDirectory(const UiRequest& request);
  void getVirtualGoodsContent(const UiRequest& request);
  void search(const UiRequest& request);
  void sendAuthTokenState();
};

}  // namespace kmx::core
