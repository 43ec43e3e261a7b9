#include "groups/sync/invitations/rejections.h"

#include "runtime/unbuilt.h"

namespace kgx::invite {

bool Rejections::processInvitationRejection(const Pin& sender, const std::string& groupName,
                                            const msg::kgxk::InvitationRejectionMessage& message) {
  yul::unbuilt("kgx::invite::Rejections::processInvitationRejection", sender, groupName, message);
}

}  // namespace kgx::invite
