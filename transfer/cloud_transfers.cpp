#include "transfer/cloud_transfers.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void CloudTransfers::retry() { yul::unbuilt("kmx::core::CloudTransfers::retry"); }

}  // namespace kmx::core
