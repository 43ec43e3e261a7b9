#include "groups/sync/invitations/invitation_manager.h"

#include "groups/sync/invitations/admission.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/rejections.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "runtime/unbuilt.h"

namespace kgx::invite {

InvitationManager::InvitationManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      sent(std::make_unique<SentInvitations>(*this, core_)),
      received(std::make_unique<ReceivedInvitations>(*this, core_)),
      joining(std::make_unique<Joining>(*this, core_)),
      admission(std::make_unique<Admission>(*this, core_)),
      rejections(std::make_unique<Rejections>(*this, core_)) {}

InvitationManager::~InvitationManager() = default;

void InvitationManager::sendSelfPingDatum() {
  yul::unbuilt("kgx::invite::InvitationManager::sendSelfPingDatum", core_);
}

void InvitationManager::sendNackDatum(const std::string& uniqueName, const Pin& to) {
  yul::unbuilt("kgx::invite::InvitationManager::sendNackDatum", uniqueName, to);
}

}  // namespace kgx::invite
