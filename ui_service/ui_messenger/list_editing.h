#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// False for a list that isn't the core's.
class ListEditing : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  bool requestListAdd(const UiRequest& request);
  bool requestListChange(const UiRequest& request);
  bool requestListRemove(const UiRequest& request);
};

}  // namespace kmx::core
