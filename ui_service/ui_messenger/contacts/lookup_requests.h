#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Looks something up, here or at a server.
class LookupRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void requestPin(const UiRequest& request);              // regIds, cookie
  void searchCloudDirectory(const UiRequest& request);    // cookie, query, [includeNonKMXUsers]
  void getVirtualGoodsContent(const UiRequest& request);  // cookie, type
  void search(const UiRequest& request);  // cookie, text, [returnIdentifier], [suggestedMaxResults]
  void sendAuthTokenState();              // where the user interface supplies tokens
};

}  // namespace kmx::core
