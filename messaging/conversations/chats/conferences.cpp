// What the user does with conferences.

#include "messaging/conversations/chats/conferences.h"

#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/users/user_manager.h"
#include "protocol/chats/conference_messages.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "security/kp_crypto.h"
#include "security/shared_values.h"
#include "store/messages/conversations/conf_invite_request.h"

namespace kmx::core {

using namespace chat;

// The conference is committed before the invitees are looked at, so it exists even if none of them
// can be added. Missing or malformed members of the JSON throw before the try block and reach the
// caller.
void Conferences::startConference(const data::JsonReader& body) {
  const auto uri = conversationUriFromJson(body);
  const auto invitees = body.get("invitees").asArray();
  const auto subject = body.getOptionalString("subject").value_or("");
  const bool protect = body.getOptionalBool("protect").value_or(false);
  const bool teamChat = body.getOptionalBool("teamChat").value_or(false);
  try {
    Transaction transaction(core_.db);
    auto conference = Conversation::createOwnConference(core_.db, uri);
    conference.setSubject(subject, true);
    // No key is given here, unlike for an invitation, which brings the one to use.
    if (protect) conference.setProtected(true);
    if (teamChat) conference.setTeamChat();
    transaction.commit();
    addParticipants(prv_parseInvitees(invitees), conference);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_
               << ": Error handling JSON startConference object with conversationUri=" << uri
               << ": " << e.what();
  }
}

void Conferences::inviteToConference(const data::JsonReader& body) {
  const auto uri = conversationUriFromJson(body);
  const auto invitees = body.get("invitees").asArray();
  try {
    auto conversation = Conversation::loadByUri(core_.db, uri);
    requireOpenToMembers(conversation);
    // Comes before the invitees are parsed: the chat stays a conference even if all of them are
    // ignored. Without a key for it nobody is invited.
    if (!prv_turnIntoConference(conversation, "inviteToConference")) return;
    addParticipants(prv_parseInvitees(invitees), conversation);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_
               << ": Error handling JSON inviteToConference object with conversationUri=" << uri
               << e.what();
  }
}

// The key of a protected chat is the secret of two: a conference needs one of its own. When both
// invite somebody at the same moment, they must come to the same.
bool Conferences::prv_turnIntoConference(Conversation& chat, const char* request) try {
  // Not only a shortcut: the derived key takes the place of the secret below, and a second run
  // would derive another key from it and part the members.
  if (chat.has(Conversation::Conference)) return true;
  Transaction transaction(core_.db);
  if (chat.has(Conversation::Protected)) {
    constexpr std::size_t keySize = 32;
    std::string secret, key;
    core_.db.keyStore().load(chat.keyName(), secret);
    // Both partners hold the same secret and the same externalId, so each derives the same 32
    // bytes without sending anything. A random key would differ on the two sides, and isTheSame
    // would refuse the invitation that crosses.
    core_.db.crypto().deriveKey(std::string(yul::crypto::shared::conferenceLabel) + chat.externalId,
                                secret, keySize, key);
    // Stored under the name of the old secret, which is replaced.
    core_.db.keyStore().store(chat.keyName(), key);
  }
  chat.makeConference();
  transaction.commit();
  return true;
} catch (const yul::crypto::crypto_error& e) {
  YUL_LOG(2) << owner_ << ": Could not generate symmetric key for protected " << chat << ": "
             << e.what() << "; ignoring " << request;
  return false;
}

// Takes a plain URI, an object with userUri, or an object with a pin; userUri wins if both are
// there. A URI must lead to a stored user, while a pin goes through getUser with the name and the
// options that the object gives.
std::unique_ptr<data::User> Conferences::userFromInvitee(const yul::json::parser::Node& invitee) {
  const auto load = [this](const yul::json::parser::Node& uri) {
    return std::make_unique<data::User>(core_.db, uri.as<data::UserUri>().value());
  };
  if (!invitee.isObject()) return load(invitee);
  const auto object = invitee.asObject();
  if (const auto uri = object.find("userUri")) return load(*uri);
  const auto pin = object.getOptional<data::Pin>("pin");
  if (!pin) throw JsonError("userUri or pin must be provided");
  GetUserOptions options;
  options.registrationId = object.getOptionalInt64("regId");
  options.displayName = object.getOptionalString("displayName");
  options.sameOrganisation = object.getOptionalBool("applyProtected").value_or(false);
  return core_.users.getUser(*pin, options);
}

std::vector<std::unique_ptr<data::User>> Conferences::prv_parseInvitees(
    const yul::json::parser::Array& invitees) {
  std::vector<std::unique_ptr<data::User>> users;
  for (const auto& invitee : invitees) {
    const auto ignore = [&](const std::exception& e) {
      YUL_LOG(3) << owner_ << ": Ignoring invitee URI=" << invitee
                 << " for conference: " << e.what();
    };
    // Each invitee has a try block of his own, so one who is malformed or unknown is left out and
    // the others still come.
    try {
      users.push_back(userFromInvitee(invitee));
    } catch (const JsonError& e) {
      ignore(e);
    } catch (const db_error& e) {
      ignore(e);
    }
  }
  return users;
}

// Each invitee is added in his own transaction, and notes collects those who succeeded. The
// invitation and the publishing follow once for all of them.
void Conferences::addParticipants(std::vector<std::unique_ptr<data::User>> invitees,
                                  Conversation& conversation) {
  std::optional<Participant> owner;
  if (conversation.has(Conversation::Restricted)) {
    owner = Participant::loadById(core_.db, conversation.ownerId.value_or(0));
  }
  Notes notes;
  for (const auto& user : invitees) {
    auto &added = *conversation.added, &changed = *conversation.changed;
    // The sizes mark where this invitee's entries begin. If there were 2 added ones and he became
    // the third before the failure, erasing from index 2 leaves the first 2. The rollback restores
    // the database but not these lists in memory.
    const auto addedBefore = added.size(), changedBefore = changed.size();
    try {
      prv_addParticipant(*user, conversation, owner ? &*owner : nullptr, notes);
    } catch (const db_error& e) {
      YUL_LOG(3) << owner_ << ": Unable to add participant to " << conversation << " for " << *user
                 << ": " << e.what() << "; ignoring";
      added.erase(added.begin() + addedBefore, added.end());  // rolled back
      changed.erase(changed.begin() + changedBefore, changed.end());
    }
  }
  // With an owner the invitation waits for his consent, and prv_takeAnswer sends it.
  if (!owner) prv_sendConfInvite(conversation, notes);
  publishConferenceChange(conversation, notes);
}

// With an owner, the user waits for his consent; without keys for a protected conference, for a key
// exchange, after which he comes here again. Throws db_error when he can't be added.
void Conferences::prv_addParticipant(const data::User& user, Conversation& conversation,
                                     const Participant* owner, Notes& notes) {
  // Somebody who has left, or who still waits, goes on from here; only an active member needs
  // nothing.
  const auto entry = findParticipant(core_.db, conversation, user);
  if (entry && entry->state == Participant::State::Active) return;
  if (conversation.has(Conversation::Protected) && !user.protectionEnabled) {
    if (core_.protection.keyExchanges->initiateAutoPassphrase(user)) {
      // Gets neither note nor invitation yet; his entry only marks that he is to be added once the
      // keys are there.
      conversation.addParticipant(user, Participant::State::KeyExchange);
    } else {
      YUL_LOG(3) << owner_ << ": Unable to add participant to " << conversation << " for " << user
                 << "; could not start an auto passphrase key exchange with local user flags="
                 << Capabilities::type(core_.profile->clientCapabilities) << "; ignoring";
    }
    return;
  }

  Transaction transaction(core_.db);
  // Empty if he has the entry already. Without an owner that leaves nothing to do, but with one
  // the request below is sent again.
  const auto newcomer = conversation.addParticipant(user);
  if (!newcomer && !owner) return;
  if (owner && user.pin) {  // again if he hasn't answered
    const yul::yul_im::ConfAllowInvite request(conversation.externalId, user.pin->text(),
                                               user.displayName, core_.profile->displayName,
                                               nullptr);
    // Sent before the commit on purpose: if it fails, the exception takes back the new entry, and
    // nobody is left waiting for an answer to a question never asked.
    if (!owner_.sending->sendUntracked(request, {owner->user.address()}, conversation)) {
      throw db_error("the owner could not be asked");
    }
  }
  // A repeated request ends here, so the conversation shows it once.
  if (!newcomer) return;
  data::TextMessage note(core_.db, conversation, newcomer.get(),
                         owner ? MessageType::ConfOutgoingInviteReq : MessageType::ConfUserJoined,
                         {.externalId = static_cast<std::int32_t>(core_.ids.next()),
                          .ttl = owner_.sending->lifetimeIn(conversation),
                          .state = MessageState::Sent,
                          .forceOutbound = true});
  // The note joins the others only after the commit, so addParticipants never invites or publishes
  // somebody who was rolled back.
  transaction.commit();
  notes.push_back(std::move(note));
}

// The member who has asked invites the newcomer, not the owner.
void Conferences::conferenceInvitationResponse(const data::JsonReader& body) try {
  const auto id = data::idMember(body, "requestId");
  const auto response = body.get("response").asString();
  // Compared letter for letter: "accept" is neither answer, and the request stays unanswered.
  const bool allow = response == "Accept";
  if (!allow && response != "Deny") {
    YUL_LOG(2) << owner_ << ": Received invalid 'response' value \"" << response
               << "; expected 'Accept' or 'Deny'; ignoring conferenceInvitationResponse for id="
               << id;
    return;
  }
  // The answer is stored first. If the invited user has no pin, nothing is sent, yet the changed
  // request is still published below.
  const auto request = data::ConfInviteRequest::answer(core_.db, id, allow);
  if (const auto pin = data::User(core_.db, request.invited.value()).pin) {
    const auto invitor = Participant::loadById(core_.db, request.invitorId);
    auto conference = Conversation::loadById(core_.db, invitor.conversationId);
    owner_.sending->sendUntracked(
        yul::yul_im::ConfAllowInviteResponse(conference.externalId, pin->text(), allow, nullptr),
        {invitor.user.address()}, conference);
  } else {
    YUL_LOG(2) << owner_
               << ": Unable to send conferenceInvitationResponse; invited user has no pins";
  }
  sendList(core_.ui, ListMessage::listChange, kmxds::list::conferenceInvitation,
           std::span(&request, 1));
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to handle conferenceInvitationResponse: " << e.what();
}

void Conferences::publishConferenceChange(Conversation& conversation, Notes& notes) {
  // Changes without a note, such as an entry that waits for a key exchange, are published by
  // themselves. Otherwise they go with the notes: of three, the first two pass false and the last
  // true, found by comparing addresses.
  if (notes.empty()) owner_.publisher->publishChanges(conversation);
  for (auto& note : notes) {
    owner_.publisher->publishMessage(conversation, note, &note == &notes.back());
  }
}

}  // namespace kmx::core
