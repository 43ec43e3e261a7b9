/*
 * Hands GroupRestore's JSON output to yul::unbuilt, together with the method's name.
 */
#include "groups/sync/backup/group_restore.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupRestore::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupRestore::toJson", element);
}

}  // namespace kgx::data
