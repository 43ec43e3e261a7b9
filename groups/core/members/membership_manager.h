#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"

namespace kgx::core {

// Asks the profile service who is in a group when this device's view may be stale, and has the
// group follow the answer.
class MembershipManager {
 public:
  struct RequestReason {
    enum type : std::uint32_t { Nack, Member, Ooc };
  };
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Outside& outside;
    database::DatabaseManager& db;
    GroupManager& groups;
  };
  struct Options {  // milliseconds
    std::uint64_t joinPeriod;
    std::uint64_t requestDelay;
    std::uint64_t requestThreshold;
    std::uint64_t requestTimeout;
  };

  MembershipManager(Neighbours neighbours, Options options);
  MembershipManager(const MembershipManager&) = delete;
  MembershipManager& operator=(const MembershipManager&) = delete;

  // Whether a request will go out.
  bool checkMembership(std::uint32_t groupId, const std::string& serverGroupId,
                       RequestReason::type reason);
  void checkOutOfCoverageThreshold();  // all groups, when the device was away for long

  const Options options;

 private:
  const Neighbours core_;
};

}  // namespace kgx::core
