#include "messaging/invitations/invitation_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void InvitationManager::acceptInvitation(data::Invitation&, const std::optional<std::string>&,
                                         std::optional<std::int64_t>) {
  yul::unbuilt("kmx::core::InvitationManager::acceptInvitation");
}

void InvitationManager::receiveInviteAcceptedDataBlob(const EnvelopeIn&,
                                                      const yul::yul_im::InviteAcceptedDataBlob&,
                                                      const data::Pin&) {
  yul::unbuilt("kmx::core::InvitationManager::receiveInviteAcceptedDataBlob");
}

}  // namespace kmx::core
