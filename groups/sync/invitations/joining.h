#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

// The invitee's side of a join.
class Joining : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  // Whether the join went out.
  bool acceptInvitation(std::int64_t rowId, const std::string& answer);
  bool processInviterKeyConfirmation(const Pin& inviter, const std::string& groupName,
                                     const msg::kgxk::InviterKeyConfirmationMessage& message);
};

}  // namespace kgx::invite
