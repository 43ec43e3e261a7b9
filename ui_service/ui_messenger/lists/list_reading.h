#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Answers requests for a list: for all of it, for elements by key, or for those that match. False
// for a type that isn't the core's.
class ListReading : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  bool requestListAll(const UiRequest& request);       // type, [id]
  bool requestListElements(const UiRequest& request);  // type, [id], [cookie], elements
  bool requestListMatching(const UiRequest& request);  // type, criteria, [id], [cookie]
};

}  // namespace kmx::core
