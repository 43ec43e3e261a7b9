#include "groups/core/tasks/group_task_item.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupTaskItem::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupTaskItem::toJson", element);
}

}  // namespace kgx::data
