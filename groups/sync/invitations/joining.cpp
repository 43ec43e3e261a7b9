#include "groups/sync/invitations/joining.h"

#include "runtime/unbuilt.h"

namespace kgx::invite {

bool Joining::acceptInvitation(std::int64_t rowId, const std::string& answer) {
  yul::unbuilt("kgx::invite::Joining::acceptInvitation", rowId, answer);
}

bool Joining::processInviterKeyConfirmation(
    const Pin& inviter, const std::string& groupName,
    const msg::kgxk::InviterKeyConfirmationMessage& message) {
  yul::unbuilt("kgx::invite::Joining::processInviterKeyConfirmation", inviter, groupName, message);
}

}  // namespace kgx::invite
