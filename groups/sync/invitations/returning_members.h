#pragma once

#include <cstdint>
#include <optional>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

// What is kept of a member who joins again, by hand or on a new device, until that join is complete
// or he is invited anew. It outlasts the run, and never leaves this device.
class ReturningMembers : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  // The server's word that this PIN is the new device of that account.
  bool vouchFor(std::uint32_t groupId, const Pin& joiner, std::int64_t registrationId);
  bool isVouchedFor(std::uint32_t groupId, const Pin& joiner, std::int64_t registrationId);

  // He is being removed, to join again.
  void noteRemoval(std::uint32_t groupId, const Pin& joiner, bool wasAdmin);
  // Whether he was an admin; nothing when he wasn't removed for a join.
  std::optional<bool> getRestoreMemberFlag(std::uint32_t groupId, const Pin& joiner);

  bool restoreAdminRights(std::uint32_t groupId, const Pin& joiner);  // he is back; true: as admin
  bool forget(std::uint32_t groupId, const Pin& joiner);
};

}  // namespace kgx::invite
