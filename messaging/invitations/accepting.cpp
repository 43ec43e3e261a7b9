// From an acceptance to the contact, on both sides.

#include <charconv>

#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/invitations/rules.h"
#include "messaging/users/user_manager.h"
#include "ports/analytics/emitter.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/contacts/contact_messages.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "security/kp_crypto.h"
#include "security/shared_values.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::Contact;
using data::Invitation;
using data::Pin;
using yul::crypto::crypto_error;
using yul::db::db_error;
using yul::string::printed;
using yul::yul_im::InviteAcceptedDataBlob;

// What the new contact has told of himself.
struct InvitationManager::Peer {
  Pin pin;
  std::string registrationPassword = {};
  std::string encryptionKey = {};
  std::optional<std::string> displayName;
  std::optional<std::int64_t> registrationId;
  std::optional<std::uint32_t> clientVersion;
};

namespace {

// An InviteAcceptedDataBlob has the cookie's bytes the other way round, as a signed decimal number.
std::int32_t reversed(std::int32_t cookie) { return __builtin_bswap32(cookie); }

std::optional<std::int32_t> parseCookie(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  std::int32_t number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return reversed(number);
}

bool hasInvited(db::MasterDb& db, const Pin& pin) {
  std::vector<Invitation> own;
  return Invitation::loadByPin(db, pin, Invitation::Direction::Outbound, own) && !own.empty();
}

}  // namespace

// The invitee.

void InvitationManager::acceptInvitation(Invitation& invitation,
                                         const std::optional<std::string>& securityAnswer,
                                         std::optional<std::int64_t> categoryId) {
  if (invitation.method == Method::Email && invitation.pin && !invitation.token.empty()) {
    return prv_answerEmailInvitation(*invitation.pin, invitation.token, invitation.id,
                                     invitation.displayName, {});
  }
  if (!prv_agreeOnKey(invitation, securityAnswer.value_or(options_.defaultPassphrase),
                      categoryId)) {
    return;
  }
  if (invitation.status != Status::Accepted && !prv_setStatus(invitation, Status::Accepted)) return;
  YUL_LOG(5) << *this << ": Accepted " << invitation;
  prv_sendAccept(invitation);
}

bool InvitationManager::prv_agreeOnKey(Invitation& invitation, const std::string& passphrase,
                                       std::optional<std::int64_t> categoryId) {
  if (invitation.remotePublicKey.empty()) {
    YUL_LOG(2) << *this << ": Unable to accept " << invitation
               << "; missing contact's public key required to generate an encryption key";
    return false;
  }
  const char* failure = "; failed to generate key pair: ";
  try {
    const invitation::KeyPair own(core_.crypto, passphrase);
    failure = "; failed to generate shared secret: ";
    const invitation::SharedKey key(core_.crypto, invitation.remotePublicKey, own.privateKey);
    if (invitation.recordKeys(core_.db, own.publicKey, key.encryptionKey,
                              key.confirm + key.answerProof, categoryId)) {
      return true;
    }
    YUL_LOG(2) << *this << ": Unable to send accept " << invitation
               << "; failed to record the shared encryption key";
  } catch (const crypto_error& error) {
    YUL_LOG(2) << *this << ": Unable to accept " << invitation << failure << error.what();
  }
  return false;
}

void InvitationManager::prv_sendAccept(const Invitation& invitation) {
  const auto& key = invitation.encryptionKey;
  if (key.empty() || invitation.localPublicKey.empty() || invitation.confirm.empty()) {
    YUL_LOG(2) << *this << ": Unable to accept " << invitation
               << "; missing encryption, public key, or confirm";
    return;
  }
  auto accept = prv_payload(Data::Type::Accept, invitation);
  accept.confirm = invitation.confirm.substr(0, invitation::confirmSize);
  if (invitation.confirm.size() > invitation::confirmSize) {
    accept.answerProof = invitation.confirm.substr(invitation::confirmSize);
  }
  const char* failure = "; failed to encrypt profile pin: ";
  try {
    core_.crypto.encryptWithCounterIv(key, core_.profile.pin().text(),
                                      accept.encryptedPin.emplace());
    failure = "; failed to encrypt password: ";
    core_.crypto.encryptWithCounterIv(key, core_.profile->registrationPassword,
                                      accept.encryptedPassword.emplace());
  } catch (const crypto_error& error) {
    YUL_LOG(2) << *this << ": Unable to accept " << invitation << failure << error.what();
    return;
  }
  prv_reply(invitation, std::move(accept));
}

void InvitationManager::receiveInviteAcceptedDataBlob(const EnvelopeIn&,
                                                      const InviteAcceptedDataBlob& message,
                                                      const Pin& from) {
  const auto refuse = [&](int level, const auto&... why) {
    YUL_LOG(level) << *this
                   << ": Unable to process InviteAcceptedDataBlob from contact pin=" << from
                   << printed(why...);
  };
  const auto cookie = parseCookie(message.cookie);
  if (!cookie) return refuse(3, "; received invalid numeric cookie value: ", message.cookie);
  const auto& address = message.originalContactInfo;
  try {
    const auto invitation = yul::pin::isValid(address)
                                ? Invitation::loadByPinAndCookie(core_.db, Pin(address), *cookie)
                                : Invitation::loadByEmailAndCookie(core_.db, address, *cookie);
    if (invitation.direction != Invitation::Direction::Inbound) {
      return refuse(3, "; message refers to existing ", invitation,
                    ", however it can only be an acceptance of an existing ",
                    Invitation::Direction::Inbound, " invitation");
    }
    if (invitation.pin && *invitation.pin != from) {
      return refuse(3, "; ", invitation, " is from another PIN");
    }
    if (invitation.encryptionKey.empty()) {
      return refuse(2, "; missing the shared encryption key required to insert the contact");
    }
    const auto contact =
        prv_addOrUpdateContact(invitation, {.pin = from,
                                            .registrationPassword = message.registrationPassword,
                                            .encryptionKey = invitation.encryptionKey,
                                            .displayName = message.displayName,
                                            .registrationId = invitation.regId,
                                            .clientVersion = message.clientVersion});
    if (!contact) return refuse(2, "; failed to add or update contact");
    prv_introduceTo(*contact);
    core_.hvxMessenger.profileBroadcast->sendProfileApps(contact->user.address(), 1);
    // Where two acceptances cross, each side is left with the key of the other's invitation.
    if (!contact->isNew && hasInvited(core_.db, from)) {
      core_.hvxMessenger.contactKeys->sendContactKeyExchange(*contact);
    }
  } catch (const data::not_found& error) {
    YUL_LOG(4) << *this << ": No existing invitation found for pin=" << from
               << " using original contact info=" << address << ": " << error.what();
    // The user has tidied it away. A contact counts on its key by now.
    data::succeeds([&] {
      core_.hvxMessenger.contactKeys->sendContactKeyExchange(Contact::byPin(core_.db, from));
    });
  } catch (const db_error& error) {
    refuse(2, " using original contact info=", address, ": ", error.what());
  }
}

// The inviter.

void InvitationManager::prv_processAccept(Invitation& invitation, const Pin& from,
                                          const Data& accept) {
  const auto refuse = [&](const auto&... why) {
    YUL_LOG(2) << *this << ": Unable to process accept for " << invitation << printed(why...);
  };
  if (invitation.direction != Invitation::Direction::Outbound) {
    return refuse("; wrong direction for receiving an accept message");
  }
  if (invitation.status == Status::Cached) return refuse("; invite has not been marked as sent");
  YUL_LOG(5) << *this << ": Received " << accept.type << " for " << invitation;
  if (invitation.localPrivateKey.empty()) {
    return refuse("; no local private key in initiating invitation with id=", invitation.id);
  }

  Peer peer{.pin = from,
            .displayName = accept.displayName,
            .registrationId = accept.registrationId,
            .clientVersion = accept.clientVersion};
  const char* failure = "; failed to generate shared secret: ";
  try {
    const invitation::SharedKey key(core_.crypto, *accept.publicKey, invitation.localPrivateKey);
    const bool isOtherAnswer =
        accept.answerProof && !key.answerProof.empty() && *accept.answerProof != key.answerProof;
    if (key.confirm != *accept.confirm || isOtherAnswer) {
      YUL_LOG(4) << *this << ": Rejecting accept for " << invitation
                 << "; contact entered the incorrect security answer";
      prv_setStatus(invitation, Status::BadPassword);
      return prv_sendOverRelay(from, invitation,
                               {.type = Data::Type::IncorrectAnswer, .cookie = accept.cookie});
    }
    peer.encryptionKey = key.encryptionKey;
    failure = "; failed to decrypt contact's pin: ";
    std::string pin;
    core_.crypto.decryptWithCounterIv(key.encryptionKey, *accept.encryptedPin, pin);
    if (Pin(pin) != from) return refuse("; it names another PIN than its sender's, ", from);
    failure = "; failed to decrypt contact's registration password: ";
    core_.crypto.decryptWithCounterIv(key.encryptionKey, *accept.encryptedPassword,
                                      peer.registrationPassword);
  } catch (const crypto_error& error) {
    return refuse(failure, error.what());
  } catch (const yul::pin::invalid_pin& error) {
    return refuse("; while decrypting contact's pin received: ", error.what());
  }
  const auto contact = prv_addOrUpdateContact(invitation, peer);
  if (!contact) return refuse("; failed to add or update contact");
  prv_confirmAcceptance(invitation, *contact);
}

// Without this the invitee has no contact. When the process ends before the relay has it, the
// invitation goes again, and the same acceptance comes back.
void InvitationManager::prv_confirmAcceptance(Invitation& invitation, const Contact& contact) {
  const auto& profile = core_.profile;
  const auto to = contact.user.address();
  invitation.markSent(core_.db, false);
  const auto sent = core_.sender.send(
      InviteAcceptedDataBlob(std::to_string(reversed(invitation.cookie)), profile.pin().text(),
                             profile->registrationPassword, profile.pin().text(),
                             profile->displayName,
                             yul::yul_im::ClientVersion::type(profile.clientVersion()), nullptr),
      to);
  if (sent) prv_awaitReport(sent.id, {invitation.id, contact.user.pin});
  prv_introduceTo(contact);
  if (contact.user.clientVersion) return;
  core_.sender.send(
      yul::yul_im::ContactVerification(true, std::string(yul::crypto::shared::clientVersionRequest),
                                       {}, {}, {}, {}, {}, {}, {}, nullptr),
      to);
}

// Both.

std::string InvitationManager::prv_keyForRecord(const std::string& key) const {
  std::string encrypted;
  try {
    core_.crypto.encryptToBase64(core_.profile.contactEncryptionKey(), key, encrypted, false);
    return encrypted;
  } catch (const crypto_error& error) {
    YUL_LOG(4) << *this << ": Unable to encrypt the encryption key: " << error.what()
               << "; will continue to update contact";
    return {};
  }
}

// Between contacts nothing is left to answer, nor to be sent again.
void InvitationManager::prv_settleInvitations(const Invitation& accepted, const Pin& peer) {
  std::vector<Invitation> invitations;
  Invitation::loadByPin(core_.db, peer, Invitation::Direction::Inbound, invitations);
  if (accepted.direction == Invitation::Direction::Outbound) {
    data::succeeds([&] { invitations.emplace_back(core_.db, accepted.id); });
  }
  for (auto& invitation : invitations) {
    if (invitation.status != Status::Accepted) prv_setStatus(invitation, Status::Accepted);
    if (!invitation.isSent) invitation.markSent(core_.db);
  }
}

std::optional<Contact> InvitationManager::prv_addOrUpdateContact(const Invitation& invitation,
                                                                 const Peer& peer) try {
  const auto encryptedKey = prv_keyForRecord(peer.encryptionKey);
  auto contact = Contact::addOrUpdate(core_.db, invitation, peer.pin, peer.displayName.value_or(""),
                                      peer.clientVersion, peer.registrationId, encryptedKey,
                                      peer.registrationPassword);
  YUL_LOG(5) << *this << ": Progressed " << invitation << " to " << contact;
  // A contact isn't blocked any more, and the profile service must hear of that.
  core_.users.addBlockedUserRequests(contact.user.uri(),
                                     contact.user.collateral().removedBlockedItems);
  core_.users.process(contact);
  if (contact.user.changes & data::User::RegIdChanged) {
    core_.hvxMessenger.accountPins->ask(*contact.user.regId, peer.pin);
  }
  prv_settleInvitations(invitation, peer.pin);
  core_.hvxMessenger.contactList->processContactListRequests();
  if (contact.isNew) {
    YUL_LOG(6) << *this << ": Emitting metrics for contact added for remote pin=" << peer.pin;
    core_.emitter.contactAdded(peer.pin, contact.user.displayName,
                               contact.user.details.personalMessage,
                               contact.user.details.currentStatus);
  }
  return contact;
} catch (const db_error& error) {
  YUL_LOG(3) << *this << ": Unable to add or update contact with pin=" << peer.pin << ' '
             << invitation << ": " << error.what();
  return std::nullopt;
}

void InvitationManager::prv_introduceTo(const Contact& contact) const {
  const auto& broadcast = *core_.hvxMessenger.profileBroadcast;
  const ProfileBroadcast::Addresses to{contact.user.address()};
  broadcast.makeProfileNotification(to, yul::yul_im::NotificationSource::Client,
                                    broadcast.ownProfile());
  broadcast.sendChangeInfo(to);
  broadcast.sendAvatarNotification(to);
}

}  // namespace kmx::core
