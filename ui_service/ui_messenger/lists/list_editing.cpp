#include "ui_service/ui_messenger/lists/list_editing.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool ListEditing::requestListAdd(const UiRequest&) {
  yul::unbuilt("kmx::core::ListEditing::requestListAdd");
}

bool ListEditing::requestListChange(const UiRequest&) {
  yul::unbuilt("kmx::core::ListEditing::requestListChange");
}

bool ListEditing::requestListRemove(const UiRequest&) {
  yul::unbuilt("kmx::core::ListEditing::requestListRemove");
}

}  // namespace kmx::core
