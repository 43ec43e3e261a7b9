#pragma once

#include <cstdint>
#include <string>

#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

// The invitations that wait for the user's answer.
class ReceivedInvitations : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  // Answers the id of its row; 0 when it wasn't kept, or was accepted at once.
  std::int64_t onInvitationReceived(std::string bytes, bool fromQRCode);
  bool handleInvitationRemoveRequest(std::int64_t rowId);
};

}  // namespace kgx::invite
