#pragma once

#include <string>
#include <vector>

#include "ports/ui/message_sender.h"
#include "store/profile/profile.h"
#include "store/profile/server_requests_state.h"
#include "testing/master_db.h"

namespace testing_support {

// The database and the profile of a user with the PIN 2a000001 and the registration id 1001, for
// tests of one component in the test's own process.
struct LocalUser {
  struct Options {
    std::string registrationKey = "secret";  // empty: he hasn't registered
    std::string whitelabelId = {};
  };

  LocalUser() : LocalUser(Options()) {}
  explicit LocalUser(const Options& options);

  TestDb db;
  kmx::data::ServerRequestsState dueRequests{db};
  kmx::data::Profile profile;
  std::vector<std::string> shown;
  kmx::kmxds::MessageSender ui{"ui", [this](auto& json, auto&) { shown.push_back(json); }};
};

}  // namespace testing_support
