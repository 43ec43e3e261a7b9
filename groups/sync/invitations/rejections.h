#pragma once

#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

// Says no to an invitation, a join or a group's data, and hears it.
class Rejections : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  bool processInvitationRejection(const Pin& sender, const std::string& groupName,
                                  const msg::kgxk::InvitationRejectionMessage& message);
};

}  // namespace kgx::invite
