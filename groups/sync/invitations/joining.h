/*
 * Declares the part of the invitation manager that answers an invitation and follows the join to
 * its end, keeping its progress in stored invitations rather than in members.
 */
#pragma once

#include <cstdint>
#include <optional>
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
  // True also after a wrong password, once that has been recorded or the legacy keys are being
  // tried.
  bool processInviterKeyConfirmation(const Pin& inviter, const std::string& groupName,
                                     const msg::kgxk::InviterKeyConfirmationMessage& message);

  // What became of its two messages on the relay.
  void sendFailureCallback(const std::string& rowId);
  // The name is what was attached to the confirmation when it was sent.
  void joinerKeyConfirmationDeliveryCallback(const utils::PinSet& delivered,
                                             const std::string& groupName);

 private:
  using Invitation = data::GroupInvitation;

  bool prv_makeKeys(Invitation& invitation, const std::string& answer);
  void prv_endRestore(const Invitation& invitation);
  // Does nothing if the placeholder is there; sets groupUri if it makes one.
  bool prv_makePlaceholder(Invitation& invitation);
  bool prv_sendJoin(Invitation& invitation);
  std::optional<std::string> prv_confirmationKey(
      const Invitation& invitation, const msg::kgxk::InviterKeyConfirmationMessage& message);
  // May call acceptInvitation again.
  bool prv_handleWrongPassword(Invitation& invitation);
  bool prv_completeJoin(const Invitation& invitation,
                        const msg::kgxk::InviterKeyConfirmationMessage& message);
};

}  // namespace kgx::invite
