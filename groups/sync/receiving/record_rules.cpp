#include "groups/sync/receiving/record_rules.h"

#include "runtime/unbuilt.h"

namespace kgx::sync {

void RecordRules::handleRecordMessage(ReceivedRecord in) {
  yul::unbuilt("kgx::sync::RecordRules::handleRecordMessage", in);
}

}  // namespace kgx::sync
