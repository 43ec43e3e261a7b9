#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "runtime/pin/pin.h"

namespace kgx::utils {

struct Member {
  std::int64_t registrationId;
  yul::pin::Pin pin;

  friend bool operator==(const Member&, const Member&) = default;
};

// The members of a group, each registration once, in the order in which they came.
class MemberSet {
 public:
  std::string serverGroupId = {};

  void push_back(std::int64_t registrationId, const std::string& pin);  // logs what is no PIN
  const std::vector<Member>& members() const { return members_; }
  const Member* find(std::int64_t registrationId) const;  // null when there is none

  // Adds to the lists who is new since the older set, and whose PIN changed. False when the sets
  // are of different groups.
  bool getDelta(const MemberSet& older, std::vector<Member>& added,
                std::vector<Member>& updated) const;

 private:
  std::vector<Member> members_;
};

}  // namespace kgx::utils
