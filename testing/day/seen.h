#pragma once

#include <deque>
#include <map>
#include <string>

#include "programs/server/json.h"

namespace testing_support {

// What a user knows from one screen: the newest elements of each type of list as they stand after
// all changes, and under their names the newest messages that belong to no list.
struct Seen {
  struct Element {
    std::string listId, key;
    std::map<std::string, std::string> members = {};  // as JSON
    std::map<std::string, std::string> values = {};   // as texts; also those of inner objects

    std::string json() const;
  };

  void take(const server::Json& message);

  std::map<std::string, std::deque<Element>> byType;  // what changed last comes first
};

}  // namespace testing_support
