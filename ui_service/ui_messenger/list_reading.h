#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// False for a list that isn't the core's.
class ListReading : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  bool requestListAll(const UiRequest& request);
  bool requestListElements(const UiRequest& request);
  bool requestListMatching(const UiRequest& request);
};

}  // namespace kmx::core
