/*
 * Builds the parts that handle invitations and connects them to the two relay connections. Each
 * part gets the manager and the shared neighbours, and reaches the other parts through the
 * manager. Once they exist, the delivery and failure listeners are registered and stored
 * invitations without tries are mended. The remaining methods send small service messages.
 */
#include "groups/sync/invitations/invitation_manager.h"

#include "groups/common/profile.h"
#include "groups/common/profiler.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/admission.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/qr_codes.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/rejections.h"
#include "groups/sync/invitations/returning_members.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "groups/sync/relay/persisted_hvx_connection.h"

namespace kgx::invite {

InvitationManager::InvitationManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      sent(std::make_unique<SentInvitations>(*this, core_)),
      received(std::make_unique<ReceivedInvitations>(*this, core_)),
      codes(std::make_unique<QRCodes>(*this, core_)),
      joining(std::make_unique<Joining>(*this, core_)),
      admission(std::make_unique<Admission>(*this, core_)),
      returning(std::make_unique<ReturningMembers>(*this, core_)),
      rejections(std::make_unique<Rejections>(*this, core_)) {
  utils::ServiceProfiler profiler("InvitationManager");
  // Has to wait for the body, because the listeners take the raw pointers of admission and
  // joining. The parts are made in the order of the header's declarations, and while that goes on
  // a part can't rely on those after it.
  prv_listen();
  prv_repairTries();
  profiler.log("ready");
}

// Defined here because the header only forward-declares the parts, and unique_ptr needs their
// complete types to delete them.
InvitationManager::~InvitationManager() = default;

void InvitationManager::prv_listen() {
  core_.kgxd.addDeliveryListener(
      unsent::kick, std::bind_front(&Admission::kickDeliveryCallback, admission.get()));
  core_.kgxk.addDeliveryListener(
      unsent::joinerKeyConfirmation,
      std::bind_front(&Joining::joinerKeyConfirmationDeliveryCallback, joining.get()));
  core_.kgxd.addDeliveryListener(
      unsent::keyDistribution,
      std::bind_front(&Admission::keyDistributionCallback, admission.get()));
  // The rowId is the foreignKeyData that prv_sendJoin attached to its message. Failures of other
  // subtypes are passed over.
  core_.kgxk.setSendFailedListener([this](const std::string& subtype, const std::string& rowId) {
    if (subtype == unsent::accept) joining->sendFailureCallback(rowId);
  });
}

// Old versions stored invitations without any.
void InvitationManager::prv_repairTries() {
  constexpr auto at = operation("::InvitationManager: ");
  std::vector<data::GroupInvitation> invitations;
  if (!core_.db.getReceivedGroupInvitations(invitations)) return;
  for (auto& invitation : invitations) {
    // Zero is a fault only in an invitation that is still New; in one already answered it means
    // that the tries are used up and must stay.
    if (invitation.numTries || invitation.status != data::GroupInvitation::Status::New) continue;
    YUL_LOG(5) << at << "fixing numTries for rowId=" << invitation.rowId;
    invitation.numTries = 1;
    if (!core_.db.updateGroupInvitationNumberOfTries(invitation))
      at.fail("unable to update numTries");
  }
}

std::string InvitationManager::groupLogName(const std::string& uniqueName) const {
  return core_.db.getHashedName(uniqueName, true);
}

void InvitationManager::onDeliveryNotificationReceived() const {
  YUL_LOG(6) << logName << "::onDeliveryNotificationReceived";
}

void InvitationManager::sendSelfPingDatum() {
  YUL_LOG(5) << logName << "::sendSelfPingDatum: sending";
  // Goes to the own PIN, where onMessageReceived knows it by its first byte and drops it after
  // logging.
  sendKeyMessage(core_.kgxk, core_.profile.pin, msg::kgxk::OutgoingSelfPingMessage(),
                 {.noDeliveryConfirmation = true});
}

void InvitationManager::sendNackDatum(const std::string& uniqueName, const Pin& to) {
  // A default Pin means that the profile isn't set up yet.
  if (core_.profile.pin != Pin())
    return rejections->sendRejectionMessage(to, uniqueName, Rejections::Reason::NoGroup);
  YUL_LOG(2) << logName
             << "::sendNackDatum received a KGXD message before profile was initialised - skipping"
                " nack";
}

}  // namespace kgx::invite
