#include "groups/sync/sending/sync_queue.h"
#include "runtime/unbuilt.h"

namespace kgx::sync {

void SyncQueue::prv_sendRecordMessages(bool allDelivered) {
  yul::unbuilt("kgx::sync::SyncQueue::prv_sendRecordMessages", allDelivered);
}

}  // namespace kgx::sync
