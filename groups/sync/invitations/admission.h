#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::invite {

// The inviter's side of a join.
class Admission : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;
  ~Admission();

  bool processJoin(const Pin& joiner, const std::string& groupName,
                   const msg::kgxk::JoinMessage& message);
  bool processJoinerKeyConfirmation(const Pin& joiner, const std::string& groupName,
                                    const msg::kgxk::JoinerKeyConfirmationMessage& message);

  // A joiner who still counts as a member is removed first. Without PINs: the wait for that is
  // over.
  void kickDeliveryCallback(const utils::PinSet& delivered, const std::string& rowId);
  // These members have a joiner's keys; now he may hear of them.
  void keyDistributionCallback(const utils::PinSet& delivered, const std::string& groupAndJoiner);

 private:
  using Invitation = data::GroupInvitationSent;

  bool prv_hasJoinedSince(const data::Group& group, const Invitation& invitation);
  bool prv_admit(Invitation& invitation, const Pin& joiner, const msg::kgxk::JoinMessage& message);
  void prv_kick(const data::Group& group, const Pin& joiner, std::int64_t rowId);
  bool prv_sendInviterKeyConfirmation(Invitation& invitation);
  bool prv_createInviterKeyConf(Invitation& invitation, const Pin& joiner,
                                msg::kgxk::InviterKeyConfirmationMessage& message);
  void prv_welcome(const data::Group& group, const Pin& joiner);
  void prv_sendMemberDisplayInfo(const data::Group& group, const Pin& joiner);

  std::map<std::int64_t, std::shared_ptr<yul::io::TimerTask>> kicks_;  // by the invitation's row
  yul::Quota joins_{100, std::chrono::hours(1)};                       // of each who asks
};

}  // namespace kgx::invite
