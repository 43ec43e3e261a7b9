#include "groups/sync/invitations/received_invitations.h"

#include "runtime/unbuilt.h"

namespace kgx::invite {

std::int64_t ReceivedInvitations::onInvitationReceived(std::string bytes, bool fromQRCode) {
  yul::unbuilt("kgx::invite::ReceivedInvitations::onInvitationReceived", bytes, fromQRCode);
}

bool ReceivedInvitations::handleInvitationRemoveRequest(std::int64_t rowId) {
  yul::unbuilt("kgx::invite::ReceivedInvitations::handleInvitationRemoveRequest", rowId);
}

}  // namespace kgx::invite
