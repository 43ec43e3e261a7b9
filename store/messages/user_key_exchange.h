#pragma once

#include "store/people/user.h"

namespace kmx::data {

// The exchange of keys with a peer, for protected chats.
struct UserKeyExchange {
  struct State {
    YUL_IM_VALUES(std::int32_t, Initiated = 0, Authenticate = 1, Progressing = 2, Success = 4,
                  FailedCancelled = 5, FailedTimedOut = 6, FailedAuthError = 7,
                  FailedCancelledLocal = 8, FailedCancelledRemote = 9);
  };

  struct Removed {
    std::int64_t id;
    std::string externalId;
    State::type state;
    User user;
  };

  static void removeForUser(MasterDb& db, const User& user, std::vector<Removed>& removed);
};

}  // namespace kmx::data
