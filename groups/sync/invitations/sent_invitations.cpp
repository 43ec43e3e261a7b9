#include "groups/sync/invitations/sent_invitations.h"

#include "runtime/unbuilt.h"

namespace kgx::invite {

std::string SentInvitations::createInvitationForRecovery(const data::Group& group,
                                                         const Pin& restorer) {
  yul::unbuilt("kgx::invite::SentInvitations::createInvitationForRecovery", group, restorer);
}

bool SentInvitations::handleSentInvitationRemoveRequest(std::int64_t rowId) {
  yul::unbuilt("kgx::invite::SentInvitations::handleSentInvitationRemoveRequest", rowId);
}

}  // namespace kgx::invite
