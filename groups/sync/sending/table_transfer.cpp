#include "groups/sync/sending/table_transfer.h"

#include "runtime/unbuilt.h"

namespace kgx::sync {

bool TableTransfer::sendGroupTables(const data::Group& group, const Pin& member,
                                    const Share& share) {
  yul::unbuilt("kgx::sync::TableTransfer::sendGroupTables", group, member, share);
}

}  // namespace kgx::sync
