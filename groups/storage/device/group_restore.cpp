#include "groups/storage/device/group_restore.h"

#include <algorithm>

#include "runtime/json/writer.h"
#include "runtime/text/printed.h"

namespace kgx::data {

std::ostream& operator<<(std::ostream& out, GroupRestore::State::type state) {
  constexpr const char* names[] = {"SharedGroupRecoveryRequestSent",
                                   "ProtectedGroupRequiresJoin",
                                   "NegotiatingReEntryWithDevice",
                                   "RecoveryFailedSuggestManualRetry",
                                   "RecoveryFailed",
                                   "RecoverySuccessful",
                                   "InternalError"};
  return out << names[std::min(state, GroupRestore::State::InternalError)];
}

void GroupRestore::toJson(JsonWriter& element) const {
  element.add("restoreStatusId", restoreStatusId);
  if (state < State::InternalError) element.add("state", yul::string::printed(state));
  if (!groupName.empty()) element.add("groupName", groupName);
}

}  // namespace kgx::data
