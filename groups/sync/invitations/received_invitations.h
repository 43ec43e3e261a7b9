#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/storage/device/group_invitation.h"
#include "groups/storage/records/group.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/invitations/qr_codes.h"
#include "runtime/concern.h"

namespace kgx::invite {

// The invitations that wait for the user's answer: one of each inviter to a group at most.
class ReceivedInvitations : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;
  using Invitation = data::GroupInvitation;
  struct Outcome {
    std::int64_t rowId;  // 0: it wasn't kept, or was accepted at once
    data::GroupQRCodeScanned::Status status;
  };

  // From a sender it must be his own; a code or a link has none.
  Outcome onInvitationReceived(std::string bytes, bool fromQRCode,
                               const std::optional<Pin>& sender = {});
  // For a host that reads mail; this one doesn't.
  void receiveEmailMessage(std::string invitationBytes);
  void notifyInvitationReceived(const Invitation& invitation);

  // Only the first tells the inviter. To give up a recovery's invitation is to give up its group.
  void declineInvitation(std::int64_t rowId, bool giveUpRestore = true);
  bool ignoreInvitation(std::int64_t rowId);
  bool handleInvitationRemoveRequest(std::int64_t rowId);

  // For the steps of a join.
  bool updateInviteStatus(Invitation& invitation, Invitation::Status::type status);
  bool removeGroupInvitationAndInformUI(Invitation& invitation);
  void removeOthers(const Invitation& chosen, bool restoresOnly);  // to the same group
  void abandon(Invitation& invitation);  // removes it with its placeholder
  std::optional<data::Group> placeholderOf(const Invitation& invitation);  // while its join runs
  void deleteIncompleteGroup(const Invitation& invitation);
  void cleanupGroupRestore(const Invitation& invitation);

 private:
  Outcome prv_keep(Invitation invitation, bool fromQRCode, bool isJoining);
  bool prv_refuse(const char* name, std::int64_t rowId, bool tellInviter, bool giveUpRestore);
};

}  // namespace kgx::invite
