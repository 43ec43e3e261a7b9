#include "messaging/invitations/invitation_manager.h"

#include <array>
#include <span>

#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/users/user_manager.h"
#include "ports/device/notifier.h"
#include "ports/relay/temporary_errors.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/packet.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "store/people/contact.h"
#include "store/profile/event_flags.h"
#include "store/profile/profile.h"

namespace kmx::core {

using kmxds::ListMessage;
using kmxds::list::pendingContact;
using yul::db::db_error;
using Flags = data::ProfileEventFlags;

InvitationManager::InvitationManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {
  Invitation::deleteCached(core_.db, std::nullopt);
  std::vector<Invitation> mails;
  Invitation::loadUsedEmailTokens(core_.db, mails);
  for (const auto& mail : mails) prv_deleteWhenExpired(mail);
}

// Messages.

// With what the local user tells of himself.
InvitationManager::Data InvitationManager::prv_payload(Data::Type::type type,
                                                       const Invitation& invitation) const {
  return {.type = type,
          .cookie = std::uint32_t(invitation.cookie),
          .displayName = core_.profile->displayName,
          .publicKey = invitation.localPublicKey,
          .registrationId = core_.profile->registrationId,
          .clientVersion = core_.profile.clientVersion()};
}

// It only counts as sent once the relay has reported on it: what waits on this side, be it in the
// transport's library, is lost with the process.
void InvitationManager::prv_sendOverRelay(const data::Pin& to, const Invitation& invitation,
                                          Data payload) {
  const auto type = payload.type;
  const auto greeting = type == Data::Type::New ? invitation.greeting : "";
  const auto [result, messageId] = core_.cmime.sendInvite({to, greeting, std::move(payload)});
  const bool isOnItsWay = result <= yul::hvx::RateLimiter::SendResult::Queued;
  if (isOnItsWay && type != Data::Type::Delete) prv_awaitReport(messageId, {invitation.id});
}

void InvitationManager::prv_awaitReport(std::uint32_t messageId, Sent sent) {
  refused_.erase(sent.invitationId);
  unreported_.add(messageId, std::move(sent));
}

void InvitationManager::onDeliveryInfo(const yul::hvx::DeliveryInfo& info) {
  using Info = yul::hvx::DeliveryInfo;
  const auto sent = unreported_.take(info.id);
  if (!sent) return;
  if (info.status == Info::Status::Error && isTemporary(info.error)) {
    refused_.insert_or_assign(sent->invitationId, *sent);
  } else {  // it may have been deleted meanwhile
    data::succeeds([&] { Invitation(core_.db, sent->invitationId).markSent(core_.db); });
  }
}

bool InvitationManager::prv_sendEmail(const Invitation& invitation, const std::string& body,
                                      Data payload) {
  const auto type = payload.type;
  if (core_.sendEmail({*invitation.accountId, *invitation.remoteEmail, invitation.subject, body,
                       std::move(payload)})) {
    return true;
  }
  YUL_LOG(3) << *this << ": No mail was sent with the " << type << " of " << invitation;
  return false;
}

void InvitationManager::prv_reply(const Invitation& invitation, Data payload) {
  if (invitation.remoteEmail && invitation.accountId) {
    prv_sendEmail(invitation, {}, std::move(payload));
  } else if (invitation.pin) {
    prv_sendOverRelay(*invitation.pin, invitation, std::move(payload));
  } else {
    YUL_LOG(2) << *this << ": Unable to send " << payload.type
               << " Invitation; the invitation has no email address or "
               << (payload.type == Data::Type::Accept ? "PIN to which we can reply."
                                                      : "pin to which we can reply");
  }
}

void InvitationManager::prv_sendResponse(const Invitation& invitation, Data::Type::type type) {
  prv_reply(invitation, {.type = type, .cookie = std::uint32_t(invitation.cookie)});
}

void InvitationManager::rejectInvitation(const Invitation& invitation) {
  if (invitation.user.isContact()) return;  // it is only tidied away
  prv_sendResponse(invitation, Data::Type::Reject);
  // Whoever gets the acceptance first takes the user for a contact.
  if (invitation.pin && invitation.status == Status::Accepted &&
      !invitation.encryptionKey.empty()) {
    core_.hvxMessenger.contactKeys->sendDeleteContactBlob(
        yul::yul_im::RecipientAddress(invitation.pin->text()),
        prv_keyForRecord(invitation.encryptionKey));
  }
}

void InvitationManager::withdrawInvitation(const Invitation& invitation) {
  if (invitation.pin && invitation.direction == Invitation::Direction::Outbound &&
      invitation.status == Status::Accepted) {
    prv_sendResponse(invitation, Data::Type::Delete);
  }
}

void InvitationManager::resendPendingInvitations() {
  std::vector<Invitation> invitations;
  if (!Invitation::loadPendingResend(core_.db, invitations)) {
    YUL_LOG(2) << *this << ": Unable to load invitations for resend";
    return;
  }
  YUL_LOG(5) << *this << ": Resending " << invitations.size() << " pending Invitations";
  for (auto& invitation : invitations) prv_resend(invitation);
}

void InvitationManager::repeatInvitations() {
  for (const auto& refused : std::exchange(refused_, {})) {
    data::succeeds([&, sent = refused.second] {
      Invitation invitation(core_.db, sent.invitationId);
      if (invitation.status != Status::Accepted || invitation.isSent) return;
      if (sent.newContact) {
        // Another acceptance would change the contact list, whose answer leads here again.
        prv_confirmAcceptance(invitation, data::Contact::byPin(core_.db, *sent.newContact));
      } else if (invitation.pin) {
        prv_resend(invitation);
      }
    });
  }
}

void InvitationManager::prv_resend(Invitation& invitation) {
  if (invitation.direction == Invitation::Direction::Outbound) {
    prv_sendOverRelay(*invitation.pin, invitation, prv_newPayload(invitation));
  } else if (invitation.encryptionKey.empty()) {  // the core ended while it was being accepted
    acceptInvitation(invitation);
  } else {
    prv_sendAccept(invitation);
  }
}

// Records.

bool InvitationManager::prv_setStatus(Invitation& invitation, Status::type status) {
  bool isSet = false;
  data::succeeds([&] { isSet = invitation.setStatus(core_.db, status); });
  if (!isSet) {
    YUL_LOG(2) << *this << ": Failed to update status of " << invitation << " to " << status;
    return false;
  }
  std::string change;
  {
    yul::json::Object element(change);
    invitation.changeToJson(element);
  }
  sendList(core_.ui, ListMessage::listChange, pendingContact, std::array{change});
  clearHasNewInvite();  // it is read now
  return true;
}

void InvitationManager::prv_deleteInvitation(std::int64_t id) {
  std::optional<data::RemovedUser> user;
  if (Invitation::remove(core_.db, id, &user)) prv_publishRemoved(id, user);
}

std::chrono::milliseconds InvitationManager::prv_tokenTimeLeft(const Invitation& mail) const {
  return options_.autoAcceptTokenExpiry - std::chrono::seconds(data::now() - mail.timestamp);
}

void InvitationManager::prv_deleteWhenExpired(const Invitation& mail) {
  core_.loop.schedule(
      [this, id = mail.id] { yul::guarded(*this, [&] { prv_deleteInvitation(id); }); },
      "delete_email_invite", std::max(prv_tokenTimeLeft(mail), {}));
}

// The user interface.

void InvitationManager::prv_publishInvitation(Invitation& invitation, const ClientCookie& cookie) {
  core_.users.emitUser(invitation.user);
  sendList(core_.ui, ListMessage::listAdd, pendingContact, std::span(&invitation, 1),
           {.cookie = cookie});
}

void InvitationManager::prv_publishNewInvitation(Invitation& invitation,
                                                 const ClientCookie& cookie) {
  if (core_.profile->isDisabled) return;
  if (invitation.status != Status::Accepted) {
    core_.notifier.addInvitation(invitation.id,
                                 data::cleanDisplayName(invitation.displayName, *invitation.pin));
  }
  prv_publishInvitation(invitation, cookie);
  try {
    if (Flags::count(core_.db, Flags::Invite) && Flags::set(core_.db, Flags::Invite, true)) {
      core_.ui.sendGlobalFlag("hasNewInvite", true);
    }
  } catch (const db_error& error) {
    YUL_LOG(3) << *this << ": Failed to set hasNewInvite flag: " << error.what();
  }
}

void InvitationManager::publishRemoved(const std::vector<std::int64_t>& ids) {
  sendKeys(core_.ui, ListMessage::listRemove, pendingContact, "id", ids);
  for (const auto id : ids) core_.notifier.removeInvitation(id);
  clearHasNewInvite();
}

void InvitationManager::prv_publishRemoved(std::int64_t id,
                                           const std::optional<data::RemovedUser>& user) {
  publishRemoved({id});
  if (user) core_.users.publishRemoved({&*user, 1});
}

void InvitationManager::clearHasNewInvite() {
  if (Flags::clearIfNone(core_.db, Flags::Invite)) core_.ui.sendGlobalFlag("hasNewInvite", false);
}

std::ostream& operator<<(std::ostream& out, const InvitationManager&) {
  return out << "kmx::core::InvitationManager";
}

}  // namespace kmx::core
