#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

// Makes the user's invitations: to a PIN, to an address, for a group's code, for a recovery.
class SentInvitations : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  // For a member on a new device, in Base64; empty when that failed.
  std::string createInvitationForRecovery(const data::Group& group, const Pin& restorer);
  bool handleSentInvitationRemoveRequest(std::int64_t rowId);
};

}  // namespace kgx::invite
