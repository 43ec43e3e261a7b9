#pragma once

#include <chrono>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <memory>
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
  struct Options {
    std::chrono::milliseconds joinPeriod;
    std::chrono::milliseconds requestDelay;
    std::chrono::milliseconds requestThreshold;
    std::chrono::milliseconds requestTimeout;
  };

  MembershipManager(Neighbours neighbours, Options options);
  ~MembershipManager();
  MembershipManager(const MembershipManager&) = delete;
  MembershipManager& operator=(const MembershipManager&) = delete;

  // Whether a request will go out.
  bool checkMembership(std::uint32_t groupId, const std::string& serverGroupId,
                       RequestReason::type reason);
  void checkOutOfCoverageThreshold();  // all groups, when the device was away for long
  // Without an answer, the user is no member.
  void handleMembershipResponse(const std::string& serverGroupId, const JsonObject* answer);

  const Options options;

 private:
  bool prv_isDue(std::uint64_t lastRequest, std::uint64_t lastResponse) const;
  void prv_sendMembershipRequest(std::uint32_t groupId, const std::string& serverGroupId,
                                 RequestReason::type reason, std::uint64_t lastRequest);
  void prv_setInterval(std::uint64_t interval);
  void prv_follow(const utils::MemberSet& listed);

  const Neighbours core_;
  std::uint64_t requestInterval_;                                          // the server may set it
  std::map<std::uint32_t, std::shared_ptr<yul::io::TimerTask>> requests_;  // to come, by group
};

std::ostream& operator<<(std::ostream& out, MembershipManager::RequestReason::type reason);

}  // namespace kgx::core
