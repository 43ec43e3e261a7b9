#include "ui_service/ui_messenger/lists/list_reading.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool ListReading::requestListAll(const UiRequest&) {
  yul::unbuilt("kmx::core::ListReading::requestListAll");
}

bool ListReading::requestListElements(const UiRequest&) {
  yul::unbuilt("kmx::core::ListReading::requestListElements");
}

bool ListReading::requestListMatching(const UiRequest&) {
  yul::unbuilt("kmx::core::ListReading::requestListMatching");
}

}  // namespace kmx::core
