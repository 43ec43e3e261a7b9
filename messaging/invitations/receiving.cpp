// Invitations and answers that come in, and which of them are accepted unasked.

#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/invitations/rules.h"
#include "ports/ui/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "store/people/blocking.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::Invitation;
using data::Pin;
using yul::db::db_error;
using yul::string::printed;

// The mail of ours whose token an invitation brings back.
struct InvitationManager::TokenMatch {
  // The outbound record that was found by the token. prv_receiveNew reads its question and its
  // accepted flag before prv_spendToken changes or deletes it.
  Invitation mail;
  // Fixed once in prv_matchToken, so that admits() and prv_spendToken judge the same invitation
  // alike even if the time runs out between them.
  bool isExpired;

  // Whoever reads a mail late may still be the first. A token doesn't answer a question.
  bool admits() const {
    // An expired token that was never accepted passes once: prv_spendToken then deletes the mail,
    // and the next reader finds no match.
    return (!isExpired || !mail.isTokenAccepted) && mail.securityQuestion.empty();
  }
};

namespace {

// Takes what a barcode says, "kmx:", a hash and our PIN, out of a greeting; answers the hash.
std::optional<std::string> takeBarcode(std::string& greeting, const Pin& ownPin) {
  // Given "kmx:0123abcd2B000002hello" and the PIN 2b000002, start is 0, hashAt 4 and pinAt 12. The
  // hash is "0123abcd", 12 + 8 - 0 = 20 characters are erased, and "hello" is left. Without the
  // scheme or the PIN the greeting stays untouched.
  constexpr std::string_view scheme = "KMX:";
  // Scheme and PIN are searched in either case. The positions are then used on the original
  // greeting, which relies on toUpper keeping its length. The hash keeps the case in which it was
  // written.
  const auto upper = yul::pin::toUpper(greeting);
  const auto start = upper.find(scheme);
  if (start == upper.npos) return std::nullopt;
  const auto hashAt = start + scheme.size();
  const auto pinAt = upper.find(yul::pin::toUpper(ownPin.text()), hashAt);
  if (pinAt == upper.npos) return std::nullopt;
  auto hash = greeting.substr(hashAt, pinAt - hashAt);
  greeting.erase(start, pinAt + ownPin.text().size() - start);
  return hash;
}

// Empty when all is there. Each name brings its own leading space, so that the result can be
// appended to a log line as it is. The answer proof isn't asked for, since older clients don't
// send one.
std::string missingOfAccept(const invitation::InvitationData& accept) {
  return printed(accept.publicKey ? "" : " PublicKey", accept.encryptedPin ? "" : " EncryptedPin",
                 accept.confirm ? "" : " Confirm",
                 accept.encryptedPassword ? "" : " EncryptedPassword");
}

}  // namespace

// Sorts what arrives into three paths: text without data, a new invitation, or an answer to one of
// ours.
void InvitationManager::onCmimeInvitation(const invitation::CmimeInvitation& invitation,
                                          const yul::hvx::MessageIn& packet) {
  const auto& [from, text, payload] = invitation;
  const auto id = payload ? payload->registrationId : std::nullopt;
  // This has to come first. A packet that is postponed must leave no trace in the database, as it
  // is handed over whole, with its content type.
  if (core_.hvxMessenger.accountPins->postpone(id, yul::hvx::content_type::cmime, packet)) return;
  if (!payload) {
    prv_receivePlainText(from, text);
  } else if (payload->type == Data::Type::New) {
    prv_receiveNew(from, invitation::firstLine(text), *payload);
  } else {
    prv_receiveAnswer(from, *payload);
  }
}

// Answers.

void InvitationManager::prv_receivePlainText(const Pin& from, const std::string& text) {
  // An exact comparison: any other text without data is dropped. The log gets its size, not its
  // words.
  if (text != invitation::incorrectAnswerText) {
    YUL_LOG(4) << *this << ": Can't process Invite from pin=" << from
               << "; unable to interpret message from just the plaintext provided: " << text.size()
               << " bytes";
    return;
  }
  YUL_LOG(5) << *this << ": Received incorrect answer Invite from pin=" << from;
  const auto failure =
      printed(*this, ": Unable to process incorrect answer Invite from pin=", from);
  // The text names no cookie, so it can't be told which invitation is meant, and all inbound ones
  // from this PIN are marked.
  std::vector<Invitation> invitations;
  if (!Invitation::loadByPin(core_.db, from, Invitation::Direction::Inbound, invitations)) {
    YUL_LOG(2) << failure << "; failed to load all existing inbound invitations";
    return;
  }
  if (invitations.empty()) {
    YUL_LOG(4) << failure << "; No inbound invitation exists from this contact";
    return;
  }
  data::succeeds(failure, ": ", [&] {
    // One transaction for all of them: if one status can't be set, the return skips the commit for
    // those before it too.
    UiTransaction transaction(core_.db, core_.ui);
    for (auto& invitation : invitations) {
      if (!prv_setStatus(invitation, Status::BadPassword)) return;
    }
    transaction.commit();
  });
}

// Looks for PIN and cookie together first. An Accept or a Reject may then match by the cookie
// alone, because a tag or a mail is recorded without a PIN. The answer is nullopt when nothing
// fits or the database fails, with the reason logged.
std::optional<Invitation> InvitationManager::prv_findAnswered(const Pin& from, const Data& answer) {
  const auto what = printed(" Invite from pin=", from, " with cookie=", answer.cookie);
  try {
    try {
      return Invitation::loadByPinAndCookie(core_.db, from, answer.cookie);
    } catch (const data::not_found&) {
      // The other types must come from the PIN that is on record. Thrown again here, the error
      // goes to the outer handler.
      if (answer.type != Data::Type::Accept && answer.type != Data::Type::Reject) throw;
    }
    // Of a tag or a mail we don't know who got it.
    auto invitation = Invitation::loadOutboundByCookie(core_.db, answer.cookie);
    // A record that has a PIN was not found under the sender's, so it belongs to somebody else,
    // and knowing its cookie isn't enough.
    if (!invitation.pin) {
      YUL_LOG(5) << *this << ": Received " << answer.type << " to" << what;
      // Two who touch phones accept each other's tags; the acceptance of the lower PIN counts.
      if (answer.type == Data::Type::Accept && invitation.method == Method::Nfc &&
          answer.clientVersion == 0x0A00 && core_.profile.pin() < from &&
          Invitation::existsAcceptedNfcFrom(core_.db, from)) {
        YUL_LOG(5) << *this << ": Ignoring " << answer.type << what
                   << "; awaiting response to already accepted NFC invitation";
        return std::nullopt;
      }
      return invitation;
    }
    YUL_LOG(3) << *this << ": Ignoring " << answer.type << what
               << ": No matching outbound Invite found";
  } catch (const db_error& error) {
    // An answer that matches nothing is logged at 4, a database that fails at 2.
    YUL_LOG(dynamic_cast<const data::not_found*>(&error) ? 4 : 2)
        << *this << ": Can't process " << answer.type << what << ": " << error.what();
  }
  YUL_LOG(4) << *this << ": Ignoring " << answer.type << what
             << ": Unable to find matching recorded invitation";
  return std::nullopt;
}

// Acts on the invitation that prv_findAnswered gives back; without one the answer has no effect.
void InvitationManager::prv_receiveAnswer(const Pin& from, const Data& answer) {
  auto invitation = prv_findAnswered(from, answer);
  if (!invitation) return;
  switch (answer.type) {
    case Data::Type::Accept:
      // Checked before prv_processAccept is called, so that it is given an answer with all four
      // fields present.
      if (const auto missing = missingOfAccept(answer); !missing.empty()) {
        YUL_LOG(4) << *this << ": Can't process " << answer.type << " Invite from pin=" << from
                   << "; missing required fields:" << missing;
        return;
      }
      return prv_processAccept(*invitation, from, answer);
    case Data::Type::Reject:
    case Data::Type::IncorrectAnswer:
      YUL_LOG(5) << *this << ": Received " << answer.type << " for " << *invitation;
      if (invitation->status == Status::Cached) return;  // the screen doesn't have it yet
      prv_setStatus(*invitation,
                    answer.type == Data::Type::Reject ? Status::Rejected : Status::BadPassword);
      return;
    case Data::Type::Delete:
      YUL_LOG(5) << *this << ": Received delete for " << *invitation;
      // Needs no check of the sender here: prv_findAnswered lets a Delete match by PIN and cookie
      // together, not by the cookie alone.
      return prv_deleteInvitation(invitation->id);
    default:
      YUL_LOG(3) << *this << ": Can't process Invite from pin=" << from
                 << "; received unsupported Invite type=" << answer.type;
  }
}

// New invitations over the relay.

void InvitationManager::prv_receiveNew(const Pin& from, std::string greeting, const Data& payload) {
  // Must stay ahead of the rest: the comparison with earlier invitations and
  // prv_recordInboundInvitation both dereference the key.
  if (!payload.publicKey) {
    YUL_LOG(4) << *this << ": Can't process " << payload.type << " Invite from pin=" << from
               << "; missing required field PublicKey";
    return;
  }
  // takeBarcode stands on the left so that it runs in any case and cleans the greeting, even when
  // no barcode is shown. The check for an empty barcodeHash_ matters because "kmx:" directly
  // followed by our PIN yields an empty hash, which would equal it.
  const bool isBarcode =
      takeBarcode(greeting, core_.profile.pin()) == barcodeHash_ && !barcodeHash_.empty();
  std::optional<TokenMatch> token;
  const auto failure = printed(": Can't process Invite received from pin=", from,
                               "; failed to verify AutoAcceptToken provided: ");
  // A token that isn't known comes back as nullopt and the invitation goes on without it. What
  // fails here is the lookup itself, and then the invitation is dropped.
  if (!data::succeeds(printed(*this), failure, [&] { token = prv_matchToken(from, payload); })) {
    return;
  }
  const bool isBlocked = !isBarcode && prv_isBlocked(from);
  // A blocked sender gets past this with the token of a mail that nobody has used yet, but the
  // token then gives no reason to accept unasked. Since prv_spendToken marks or deletes the mail,
  // his second try with the same token ends here.
  if (isBlocked && !(token && !token->mail.isTokenAccepted)) {
    YUL_LOG(5) << *this << ": Refusing to process Invite received from pin=" << from
               << "; currently blocking contact invitations from the sender";
    return;
  }

  // Loaded before the new invitation is recorded, so that the cleanup below can't meet and delete
  // that one.
  std::vector<Invitation> earlier;
  Invitation::loadByPin(core_.db, from, Invitation::Direction::Inbound, earlier);
  for (const auto& known : earlier) {
    // The same cookie and key, already accepted, mean a repetition: the acceptance is sent again,
    // nothing is recorded and no token is spent. With another key it counts as new. The cast
    // brings the cookie to the signed form of the record, where 0xFFFFFFFF is -1.
    if (known.status != Status::Accepted || known.cookie != std::int32_t(payload.cookie) ||
        known.remotePublicKey != *payload.publicKey) {
      continue;
    }
    YUL_LOG(5) << *this << ": Received Invite from pin=" << from << " again, accepting it again";
    return prv_sendAccept(known);
  }

  // Doubles as the condition and the words for the log: null means that the user has to be asked.
  // The first ground that holds is the one logged.
  const char* const reason = prv_isKnownContact(from, payload) ? " whom is already a contact"
                             : isBarcode ? " with a valid QR auto-accept token"
                             : !isBlocked && token && token->admits()
                                 ? " with a valid AutoAcceptToken"
                                 : nullptr;
  // A security question rules out accepting unasked on all three grounds, since somebody has to
  // type the answer.
  const bool autoAccept = prv_mayAutoAccept() && reason && payload.securityQuestion.empty();
  const auto method = isBarcode ? Method::Barcode : token ? Method::Email : Method::Pin;
  auto invitation = prv_recordInboundInvitation(
      {.pin = from, .greeting = greeting, .method = method, .accepted = autoAccept}, payload);
  // Leaving here keeps the token unspent, so an invitation that couldn't be stored doesn't use up
  // the mail.
  if (!invitation) return;
  if (token) prv_spendToken(*token, from);
  // Nobody needs to answer more than the last one that came over the relay.
  for (const auto& old : earlier) {
    // Invitations from tags and mails stay, and so do those that have already been answered.
    const bool isOfRelay = old.method == Method::Pin || old.method == Method::Barcode;
    if (isOfRelay && old.status == Status::New) prv_deleteInvitation(old.id);
  }
  if (!autoAccept) return;
  YUL_LOG(5) << *this << ": Received Invite from pin=" << from << reason
             << ". Accepting automatically";
  acceptInvitation(*invitation);
}

// Answers nullopt for a token that is absent, empty or unknown. Other database errors pass through
// to prv_receiveNew, which then gives up the invitation.
std::optional<InvitationManager::TokenMatch> InvitationManager::prv_matchToken(
    const Pin& from, const Data& payload) try {
  if (!payload.autoAcceptToken) return std::nullopt;
  if (payload.autoAcceptToken->empty()) {
    YUL_LOG(4) << *this << ": Received Invite from pin=" << from
               << " with an invalid AutoAcceptToken, ignoring token received";
    return std::nullopt;
  }
  auto mail = Invitation::loadOutboundEmailByToken(core_.db, *payload.autoAcceptToken);
  // No time left counts as expired, so a lifetime of 0 expires at once. It is worked out before
  // the mail is moved into the result.
  const bool isExpired = prv_tokenTimeLeft(mail).count() <= 0;
  return TokenMatch{std::move(mail), isExpired};
} catch (const data::not_found&) {
  YUL_LOG(5) << *this << ": Received Invite from pin=" << from
             << " with an AutoAcceptToken no longer known (perhaps expired), ignoring token "
                "received";
  return std::nullopt;
}

// Called for each recorded invitation with a matched token, accepted unasked or not. An expired
// mail is deleted, a first use is marked, and a later use within the time changes nothing.
void InvitationManager::prv_spendToken(TokenMatch& match, const Pin& from) {
  if (match.isExpired) {
    YUL_LOG(5) << *this << ": Received Invite from pin=" << from
               << " with an AutoAcceptToken that has expired, deleting original Invite to prevent "
                  "any similar Invites from being auto-accepted";
    prv_deleteInvitation(match.mail.id);
  } else if (!match.mail.isTokenAccepted) {
    data::succeeds(printed(*this), ": Failed to mark AutoAcceptToken as used: ", [&] {
      match.mail.markTokenAccepted(core_.db);
    });
    prv_deleteWhenExpired(match.mail);
  }
}

// New invitations from a tag or a mail.

void InvitationManager::processInviteData(const std::string& base64, Method::type method,
                                          bool autoAccept, const ClientCookie& cookie) try {
  std::string bytes;
  yul::string::base64::decode(invitation::base64For(method), bytes, base64);
  // Empty output stands for a failed decoding, and empty input ends here as well.
  if (bytes.empty()) {
    YUL_LOG(2) << *this << ": Can't process Invite; failed to base64 decode data=*sensitive*";
    return;
  }
  const auto payload = Data::parse(bytes);
  if (payload.type != Data::Type::New) {
    YUL_LOG(3) << *this << ": Received Invite with type=" << payload.type
               << ". Only type=" << Data::Type::New << " is allowed";
    return;
  }
  // No packet brings a sender here, so the data has to name him itself. Pin's constructor may
  // throw, which the last handler catches.
  if (!payload.senderPin) {
    YUL_LOG(4) << *this
               << ": Can't process Invite data from unknown PIN; missing required field SenderPin";
    return;
  }
  const Pin from(*payload.senderPin);
  if (!payload.publicKey) {
    YUL_LOG(4) << *this << ": Can't process Invite data from pin=" << from
               << "; missing required field PublicKey";
    return;
  }
  prv_takeInviteData(from, payload, method, autoAccept, cookie);
} catch (const invitation::invalid_invitation& error) {
  YUL_LOG(2) << *this << ": Can't process Invite from data=*sensitive*, received: " << error.what();
} catch (const yul::pin::invalid_pin& error) {
  YUL_LOG(4) << *this << ": Can't process Invite data from invalid PIN: " << error.what();
}

void InvitationManager::prv_takeInviteData(const Pin& from, Data payload, Method::type method,
                                           bool autoAccept, const ClientCookie& cookie) {
  const bool isKnown = prv_isKnownContact(from, payload);
  // Being a contact counts as much as the caller's wish, but neither helps before the setup has
  // succeeded.
  autoAccept = prv_mayAutoAccept() && (autoAccept || isKnown);
  // On a tag a token is disregarded, and the invitation takes the ordinary path below.
  const auto token = method == Method::Email ? payload.autoAcceptToken : std::nullopt;
  // True for a token that is present but empty; an absent one doesn't equal "". After the log line
  // it goes on like an invitation without a token.
  if (token == "") {
    YUL_LOG(4) << *this << ": Invite data from pin=" << from
               << " included empty AutoAcceptToken field; ignoring";
  } else if (token && autoAccept) {
    YUL_LOG(5) << *this << ": Automatically accepting Invite from pin=" << from
               << (isKnown ? ", whom is already a contact" : "");
    return prv_answerEmailInvitation(from, *token, {}, data::stripDisplayName(payload.displayName),
                                     cookie);
  } else if (token) {
    payload.securityQuestion.clear();  // it will be answered by an invitation, which has no answer
    // The token is kept in the record, and the invitation waits for the user.
    prv_recordInboundInvitation({.pin = from, .method = method, .token = *token}, payload, cookie);
    return;
  }
  autoAccept = autoAccept && payload.securityQuestion.empty();
  auto invitation = prv_recordInboundInvitation(
      {.pin = from, .method = method, .accepted = autoAccept}, payload, cookie);
  if (!invitation || !autoAccept) return;
  YUL_LOG(5) << *this << ": Automatically accepting Invite from pin=" << from;
  acceptInvitation(*invitation);
}

// Both.

bool InvitationManager::prv_mayAutoAccept() const {
  if (core_.profile.setupState() == data::SyncState::Success) return true;
  YUL_LOG(5) << *this << ": Incoming invitations cannot be auto-accepted because KMX "
             << (core_.profile->isDisabled ? "is disabled" : "is not setup");
  return false;
}

// Anybody can name a contact's registration id, so that alone doesn't do.
bool InvitationManager::prv_isKnownContact(const Pin& from, const Data& payload) const try {
  if (!payload.registrationId) return false;
  const auto user = data::User::find(core_.db, {.regId = payload.registrationId});
  return user.isContact() && user.pin == from;
} catch (const data::not_found&) {
  return false;
} catch (const db_error& error) {
  YUL_LOG(2) << *this << ": Failed to verify if registrationId=" << *payload.registrationId
             << " is assigned to a contact: " << error.what();
  return false;
}

bool InvitationManager::prv_isBlocked(const Pin& from) const {
  bool isBlocked = false;
  // A PIN that has no user makes find throw before isBlocked is set, and it stays false.
  data::succeeds([&] {
    const auto user = data::User::find(core_.db, {.pin = from}).uri();
    isBlocked = data::UserBlockedItem::isBlocked(core_.db, user);
  });
  return isBlocked;
}

// The caller fills in PIN, greeting, method, acceptance and token, and the rest is copied from the
// payload. Both fields.pin and payload.publicKey must be set, as they are dereferenced unchecked.
// On a database error the answer is nullopt, and callers must stop there.
std::optional<Invitation> InvitationManager::prv_recordInboundInvitation(
    Invitation::New fields, const Data& payload, const ClientCookie& cookie) try {
  YUL_LOG(5) << *this << ": Received new Invite from pin=" << *fields.pin
             << ", cookie=" << payload.cookie;
  fields.displayName = data::stripDisplayName(payload.displayName);
  fields.securityQuestion = payload.securityQuestion;
  fields.cookie = payload.cookie;
  fields.regId = payload.registrationId;
  fields.clientVersion = payload.clientVersion;
  fields.remotePublicKey = *payload.publicKey;
  auto invitation = Invitation::createInbound(core_.db, fields);
  YUL_LOG(5) << *this << ": Recorded new " << invitation;
  // Comes after the insert, so that what is published is the stored record. The cookie lets the
  // client recognise the entry as the result of its own request.
  prv_publishNewInvitation(invitation, cookie);
  return invitation;
} catch (const db_error& error) {
  YUL_LOG(2) << *this << ": Unable to process new Invite from pin=" << *fields.pin << ": "
             << error.what();
  return std::nullopt;
}

}  // namespace kmx::core
