#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Changes the elements of a list. False for a type that isn't the core's.
class ListEditing : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  bool requestListAdd(const UiRequest& request);     // type, elements, [id]
  bool requestListChange(const UiRequest& request);  // type, elements, [id], [cookie]
  bool requestListRemove(const UiRequest& request);  // type, elements, [id]
};

}  // namespace kmx::core
