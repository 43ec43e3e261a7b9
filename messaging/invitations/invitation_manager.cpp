#include "messaging/invitations/invitation_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

InvitationManager::InvitationManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

void InvitationManager::inviteByPin(const data::Pin&, const Details&) {
  yul::unbuilt("kmx::core::InvitationManager::inviteByPin");
}

void InvitationManager::inviteByEcoId(const std::string&, const Details&) {
  yul::unbuilt("kmx::core::InvitationManager::inviteByEcoId");
}

void InvitationManager::inviteByEmail(const EmailAddress&, const std::string&, const Details&) {
  yul::unbuilt("kmx::core::InvitationManager::inviteByEmail");
}

InvitationManager::CachedInvitation InvitationManager::createCachedInvitation(
    data::Invitation::Method::type, const std::optional<Security>&) {
  yul::unbuilt("kmx::core::InvitationManager::createCachedInvitation");
}

void InvitationManager::resendPendingInvitations() {
  yul::unbuilt("kmx::core::InvitationManager::resendPendingInvitations");
}

void InvitationManager::rejectInvitation(const data::Invitation&) {
  yul::unbuilt("kmx::core::InvitationManager::rejectInvitation");
}

void InvitationManager::withdrawInvitation(const data::Invitation&) {
  yul::unbuilt("kmx::core::InvitationManager::withdrawInvitation");
}

void InvitationManager::sendPendingContacts(kmxds::ListMessage::type,
                                            const std::vector<data::Invitation>&,
                                            const kmxds::SendArgs&) {
  yul::unbuilt("kmx::core::InvitationManager::sendPendingContacts");
}

void InvitationManager::publishRemoved(const std::vector<std::int64_t>&) {
  yul::unbuilt("kmx::core::InvitationManager::publishRemoved");
}

void InvitationManager::clearHasNewInvite() {
  yul::unbuilt("kmx::core::InvitationManager::clearHasNewInvite");
}

}  // namespace kmx::core
