/*
 * Declares the part of the InvitationManager that sends refusals and matches those received to an
 * invitation, a join or a member.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/wire/kgxk_messages.h"
#include "runtime/concern.h"

namespace kgx::invite {

// Says no to an invitation, a join or a group's data, and hears it.
class Rejections : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;
  using Reason = msg::kgxk::InvitationRejectionMessage::Reason;

  // Without an id the other side acts on NoGroup alone; its processInvitationRejection fails for
  // other reasons.
  void sendRejectionMessage(const Pin& to, const std::string& groupName, Reason reason,
                            std::optional<std::uint16_t> invitationId = {});
  // False if nothing stored fits the sender and id, or the change can't be saved.
  bool processInvitationRejection(const Pin& sender, const std::string& groupName,
                                  const msg::kgxk::InvitationRejectionMessage& message);

 private:
  // Takes only Declined or NoAttemptsLeft: whatever isn't Declined is noted as a password failure.
  bool prv_onInvitationRejected(const Pin& invitee, std::uint16_t invitationId, Reason reason);
  bool prv_onJoinRejected(const Pin& inviter, std::uint16_t invitationId, Reason reason);
};

}  // namespace kgx::invite
