#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

#include "groups/forward.h"

namespace kgx::data {

// A group that comes back from the server's backup.
struct GroupRestore {
  struct State {
    enum type : std::uint32_t {
      SharedGroupRecoveryRequestSent,
      ProtectedGroupRequiresJoin,
      NegotiatingReEntryWithDevice,
      RecoveryFailedSuggestManualRetry,
      RecoveryFailed,
      RecoverySuccessful,
      InternalError,
    };
  };

  static constexpr char listType[] = "groupRestoreStatus";
  void toJson(JsonWriter& element) const;

  std::string restoreStatusId;
  std::string groupName;
  std::string groupUniqueName;
  State::type state;
  State::type previousState;
  std::uint64_t timestamp;  // milliseconds since 1970: of the last change of state
};

std::ostream& operator<<(std::ostream& out, GroupRestore::State::type state);

}  // namespace kgx::data
