#include "messaging/invitations/invitation_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void InvitationManager::onCmimeInvitation(const invitation::CmimeInvitation&) {
  yul::unbuilt("kmx::core::InvitationManager::onCmimeInvitation");
}

void InvitationManager::processInviteData(const std::string&, data::Invitation::Method::type, bool,
                                          const std::optional<std::string>&) {
  yul::unbuilt("kmx::core::InvitationManager::processInviteData");
}

}  // namespace kmx::core
