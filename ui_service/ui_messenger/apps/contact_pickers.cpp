#include "ui_service/ui_messenger/apps/app_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void AppRequests::requestPicker(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::requestPicker");
}

void AppRequests::contactPickerChoiceSelected(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::contactPickerChoiceSelected");
}

}  // namespace kmx::core
