#include "ui_service/ui_messenger/contacts/invitation_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void InvitationRequests::contactInvitation(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::contactInvitation");
}

void InvitationRequests::contactEmailInvitation(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::contactEmailInvitation");
}

void InvitationRequests::contactInvitationAccept(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::contactInvitationAccept");
}

void InvitationRequests::barcodeScreenState(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::barcodeScreenState");
}

void InvitationRequests::inviteCreate(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::inviteCreate");
}

void InvitationRequests::inviteSent(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::inviteSent");
}

void InvitationRequests::inviteCancelled(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::inviteCancelled");
}

void InvitationRequests::inviteReceived(const UiRequest&) {
  yul::unbuilt("kmx::core::InvitationRequests::inviteReceived");
}

}  // namespace kmx::core
