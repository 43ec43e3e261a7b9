#pragma once

#include <chrono>
#include <cstdint>
#include <map>

#include "groups/common/pin_set.h"
#include "groups/forward.h"
#include "runtime/io/clock.h"

namespace kgx::sync {

// Who of a group can be reached. An admin's device removes those who couldn't for too long.
class InactiveMemberChecker {
 public:
  struct Neighbours {
    const core::Profile& profile;
    database::DatabaseManager& db;
    core::ResponseManager& ui;
    metrics::Emitter& emitter;
    core::GroupManager& groups;
    core::ContactManager& contacts;
    core::GroupUpdateManager& updates;
    GroupSyncSender& syncSender;
  };
  struct Options {  // 0: never
    std::chrono::milliseconds checkInterval;
    std::chrono::milliseconds questionableThreshold;
    std::chrono::milliseconds offlineThreshold;
  };

  InactiveMemberChecker(Neighbours neighbours, Options options);
  InactiveMemberChecker(const InactiveMemberChecker&) = delete;
  InactiveMemberChecker& operator=(const InactiveMemberChecker&) = delete;

  // The reachable.
  utils::PinSet checkMembers(const data::Group& group, const utils::PinSet& members);
  // Shows it.
  void memberReady(const data::Group& group, const Pin& member, bool isAdmin, bool joinedAfterSelf);
  void setOutOfCoverage(const Pin& member, bool outOfCoverage);
  bool deleteInactiveGroupContact(std::uint32_t groupId, const utils::Uri& contact);

  const Options options;

 private:
  bool prv_isTimeForCheck(std::uint32_t groupId);
  void prv_kickInactiveMembers(const data::Group& group, utils::PinSet& reachable);
  utils::PinSet prv_longOffline(const utils::PinSet& members) const;
  void prv_removeGroupMember(const data::Group& group, const Pin& member, const char* state);
  void prv_checkAdminStatus(const data::Group& group, const utils::PinSet& inactive);

  const Neighbours core_;
  bool checkInProgress_ = false;                                    // a removal sends, too
  std::map<std::uint32_t, yul::io::Clock::time_point> lastChecks_;  // by group
};

}  // namespace kgx::sync
