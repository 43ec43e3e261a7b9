// The local user invites.

#include <algorithm>

#include "messaging/invitations/invitation_manager.h"
#include "messaging/invitations/rules.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "security/kp_crypto.h"
#include "store/id_generator.h"
#include "store/master_db.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::Invitation;
using data::Pin;
using yul::db::db_error;
using yul::string::printed;

namespace {

constexpr std::size_t tokenSize = 16;

// What a barcode says: "kmx:", a hash and the PIN.
bool isBarcodeText(std::string_view text) {
  return text.size() >= 20 && text.starts_with("kmx:") &&
         std::ranges::all_of(text.substr(4, 16), [](unsigned char c) { return std::isxdigit(c); });
}

Invitation::New fieldsOf(const InvitationManager::Details& details) {
  return {.greeting = details.greeting,
          .nickname = details.nickname.value_or(""),
          .displayName = data::stripDisplayName(details.displayName),
          .vanityPin = details.vanityPin,
          .categoryId = details.categoryId};
}

}  // namespace

// Adds keys, a cookie and, to a mail, a token, and stores it.
std::optional<Invitation> InvitationManager::prv_create(Invitation::New fields,
                                                        const std::optional<Security>& security,
                                                        const std::string& failure) try {
  const invitation::KeyPair keys(core_.crypto,
                                 security ? security->answer : options_.defaultPassphrase);
  fields.localPublicKey = keys.publicKey;
  fields.localPrivateKey = keys.privateKey;
  if (security) fields.securityQuestion = security->question;
  if (fields.method == Method::Email && fields.token.empty()) {
    core_.crypto.randomBytes(tokenSize, fields.token);
  }
  fields.cookie = core_.ids.next();
  auto invitation = Invitation::createOutbound(core_.db, fields);
  YUL_LOG(5) << *this << ": Recorded new " << invitation;
  return invitation;
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(2) << *this << ": Failed to generate key pair: " << error.what();
  YUL_LOG(2) << *this << ": " << (fields.cached ? "Unable to create new cached Invite" : failure);
  return std::nullopt;
} catch (const db_error& error) {
  YUL_LOG(2) << *this << ": " << failure << ": " << error.what();
  return std::nullopt;
}

InvitationManager::Data InvitationManager::prv_newPayload(const Invitation& invitation) const {
  auto payload = prv_payload(Data::Type::New, invitation);
  payload.securityQuestion = invitation.securityQuestion;
  if (!invitation.token.empty()) payload.autoAcceptToken = invitation.token;
  // Only the relay tells who has sent a message.
  if (!invitation.pin) payload.senderPin = core_.profile.pin().text();
  return payload;
}

void InvitationManager::inviteByPin(const Pin& pin, const Details& details) {
  auto fields = fieldsOf(details);
  fields.pin = pin;
  fields.method = isBarcodeText(details.greeting) ? Method::Barcode : Method::Pin;
  auto invitation = prv_create(std::move(fields), details.security,
                               "Unable to create new Invite targeted at pin=" + pin.text());
  if (!invitation) return;
  prv_publishInvitation(*invitation);
  prv_sendOverRelay(pin, *invitation, prv_newPayload(*invitation));
}

void InvitationManager::inviteByEmail(const EmailAddress& address, const std::string& subject,
                                      const Details& details) {
  auto fields = fieldsOf(details);
  fields.remoteEmail = address.remote;
  fields.accountId = address.accountId;
  fields.localEmail = address.local;
  fields.subject = subject;
  fields.greeting = invitation::firstLine(details.greeting);
  fields.method = Method::Email;
  auto invitation = prv_create(std::move(fields), details.security,
                               "Unable to create new Invite targeted to " + address.remote);
  if (!invitation) return;
  if (prv_sendEmail(*invitation, details.greeting, prv_newPayload(*invitation))) {
    invitation->markSent(core_.db);
  }
  prv_publishInvitation(*invitation);
}

InvitationManager::CachedInvitation InvitationManager::createCachedInvitation(
    Method::type method, const std::optional<Security>& security) {
  const auto failure = printed("Unable to create new ", method, " Invite");
  if (method == Method::Email && !data::succeeds(printed(*this), ": " + failure + ": ", [&] {
        Invitation::deleteCached(core_.db, method);
      })) {
    return {};
  }
  const auto invitation = prv_create({.method = method, .cached = true}, security, failure);
  if (!invitation) return {};
  CachedInvitation cached{invitation->id, {}};
  yul::string::base64::encode(invitation::base64For(method), cached.data,
                              prv_newPayload(*invitation).encode());
  return cached;
}

// The invitation that is shown meanwhile only holds the place of those to the account's PINs.
void InvitationManager::inviteByEcoId(const std::string& ecoId, const Details& details) {
  if (data::Contact::existsWithEcoId(core_.db, ecoId)) {
    YUL_LOG(4) << *this
               << ": Ignoring request to invite contact for QAID ecoId size=" << ecoId.size()
               << "; contact already exists";
    return;
  }
  auto fields = fieldsOf(details);
  fields.ecoId = ecoId;
  auto placeholder =
      prv_create(std::move(fields), details.security,
                 printed("Unable to create new Invite targeted at QAID ecoId size=", ecoId.size()));
  if (!placeholder) return;
  if (placeholder->user.isNew) YUL_LOG(6) << *this << ": No existing User for QAID ecoId=" << ecoId;
  prv_publishInvitation(*placeholder);

  const auto onPins = [this, ecoId, id = placeholder->id](const std::vector<Pin>& pins) {
    prv_onPinsForEcoId(pins, ecoId, id);
  };
  if (core_.requestPinsForEcoId(ecoId, onPins)) return;
  YUL_LOG(4) << *this << ": Can't initiate request for PINs by ecoId; failing";
  onPins({});
}

void InvitationManager::prv_onPinsForEcoId(const std::vector<Pin>& pins, const std::string& ecoId,
                                           std::int64_t placeholderId) try {
  const Invitation placeholder(core_.db, placeholderId);
  if (data::Contact::existsWithEcoId(core_.db, ecoId)) {
    YUL_LOG(4) << *this
               << ": Aborting attempt to invite contact for QAID ecoId size=" << ecoId.size()
               << "; contact already exists";
    return prv_deleteInvitation(placeholderId);
  }
  if (pins.empty()) {
    YUL_LOG(4) << *this << ": Attempt to request PINs for QAID ecoId size=" << ecoId.size()
               << " failed or returned zero PINs; deleting invitation id=" << placeholderId;
    return prv_deleteInvitation(placeholderId);
  }
  std::string list;
  for (const auto& pin : pins) list += (list.empty() ? "" : ", ") + pin.text();
  YUL_LOG(5) << *this << ": Resolved QAID ecoId size=" << ecoId.size() << " to PIN(s): [" << list
             << "]; sending invitation to each PIN";
  prv_inviteEach(pins, placeholder);
} catch (const data::not_found&) {
  YUL_LOG(6) << *this << ": Ignoring response to request PINs for QAID ecoId=" << ecoId
             << "; invitation id=" << placeholderId << " has since been deleted";
} catch (const db_error& error) {
  YUL_LOG(2) << *this
             << ": Unable to handle response to request PINs for QAID ecoId size=" << ecoId.size()
             << "; failed to create invitation records for each invitation to be sent: "
             << error.what();
}

void InvitationManager::prv_inviteEach(const std::vector<Pin>& pins,
                                       const Invitation& placeholder) {
  yul::db::Transaction transaction(core_.db.database());
  std::optional<data::RemovedUser> removedUser;
  if (!Invitation::remove(core_.db, placeholder.id, &removedUser)) {
    throw db_error("failed to delete initial invitation");
  }
  std::vector<Invitation> invitations;
  for (const auto& pin : pins) {
    invitations.push_back(
        Invitation::createOutbound(core_.db, {.pin = pin,
                                              .greeting = placeholder.greeting,
                                              .nickname = placeholder.nickname,
                                              .displayName = placeholder.displayName,
                                              .securityQuestion = placeholder.securityQuestion,
                                              .cookie = std::int32_t(core_.ids.next()),
                                              .localPublicKey = placeholder.localPublicKey,
                                              .localPrivateKey = placeholder.localPrivateKey,
                                              .categoryId = placeholder.categoryId}));
  }
  transaction.commit();

  prv_publishRemoved(placeholder.id, removedUser);
  for (auto& invitation : invitations) {
    prv_publishInvitation(invitation);
    prv_sendOverRelay(*invitation.pin, invitation, prv_newPayload(invitation));
  }
}

// A mail is accepted by inviting its sender, with the token that makes his client accept unasked.
void InvitationManager::prv_answerEmailInvitation(const Pin& pin, const std::string& token,
                                                  std::optional<std::int64_t> replacedId,
                                                  const std::string& displayName,
                                                  const ClientCookie& cookie) try {
  YUL_LOG(5) << *this << ": Initiating new Invite to pin=" << pin
             << " to accept received email Invite";
  yul::db::Transaction transaction(core_.db.database());
  auto invitation =
      prv_create({.pin = pin, .displayName = displayName, .method = Method::Email, .token = token},
                 std::nullopt, "Unable to send new Invite to pin=" + pin.text());
  if (!invitation || (replacedId && !Invitation::remove(core_.db, *replacedId))) return;
  transaction.commit();

  if (replacedId) publishRemoved({*replacedId});
  prv_publishInvitation(*invitation, cookie);
  prv_sendOverRelay(pin, *invitation, prv_newPayload(*invitation));
} catch (const db_error& error) {
  YUL_LOG(2) << *this << ": Unable to send new Invite to pin=" << pin << ": " << error.what();
}

}  // namespace kmx::core
