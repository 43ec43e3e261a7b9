// How the members of a conference hear of each other.

#include <algorithm>

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/users/user_manager.h"
#include "protocol/chats/conference_messages.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"

namespace kmx::core {

using namespace chat;
using yul::crypto::crypto_error;
using yul::yul_im::ConfInvite;

namespace {

// Lets a whole list go into a log line. It only refers to the vector, so it should not outlive the
// statement that creates it.
struct Listed {
  const std::vector<Participant>& participants;
};

std::ostream& operator<<(std::ostream& out, const Listed& list) {
  const char* separator = "";
  out << '[';
  for (const auto& participant : list.participants) {
    // exchange hands out the empty string first and the comma from then on, so two participants
    // give [a, b] and none gives [].
    out << std::exchange(separator, ", ") << participant;
  }
  return out << ']';
}

bool contains(const std::vector<Participant>& participants, std::int64_t id) {
  return std::ranges::find(participants, id, &Participant::id) != participants.end();
}

bool isActive(const Participant& participant) {
  return participant.state == Participant::State::Active;
}

}  // namespace

// They get the invitation with all members, and the others a ConfJoin for each of them.
void Conferences::prv_sendConfInvite(Conversation& conversation, const Notes& notes) {
  // Both lists must be set before the call, as they are dereferenced unchecked.
  const auto &added = *conversation.added, &changed = *conversation.changed;
  std::vector<Participant> existing;
  if (!Participant::loadAllActive(core_.db, conversation.id, existing)) {
    YUL_LOG(2) << owner_ << ": Error retrieving participants for " << conversation
               << "; cannot invite new patrticipants";
    return;
  }
  // The loaded list holds the newcomers as well. With active members 1 to 5, added 5 and changed
  // 2, existing keeps 1, 3 and 4, so nobody is both invited and told of himself.
  std::erase_if(existing, [&](const Participant& participant) {
    return contains(added, participant.id) || contains(changed, participant.id);
  });
  YUL_LOG(7) << owner_ << ": Participants new=" << Listed{added} << " updated=" << Listed{changed}
             << " existing=" << Listed{existing};

  ConfInvite invitation(conversation.externalId, "", prv_ownerPinOf(conversation),
                        core_.profile->displayName, {}, {}, {}, {}, true, nullptr);
  if (!conversation.subject.empty()) invitation.subject = conversation.subject;
  if (conversation.has(Conversation::TeamChat)) invitation.isTeamChat = true;

  auto& lists = *owner_.participants;
  const bool isProtected = conversation.has(Conversation::Protected);
  // The partner of a protected chat that has grown needs the new key, and so the invitation.
  const bool invitesAll = isProtected && conversation.becameConference;
  if (isProtected) {
    try {
      // All three lists go in before the first send, so that each recipient sees the complete
      // membership.
      for (const auto* list : {&added, &changed, &std::as_const(existing)}) {
        lists.buildProtectedParticipants(conversation, *list, invitation.protectedParticipants);
      }
      core_.db.keyStore().load(conversation.keyName(), invitation.protectionKey.emplace());
      // The existing members get the same invitation here, which already names the newcomers; the
      // loop at the end therefore sends no ConfJoin in this case.
      if (invitesAll) prv_sendProtectedToEach(invitation, conversation, existing, notes);
      prv_sendProtectedToEach(invitation, conversation, added, notes);
      prv_sendProtectedToEach(invitation, conversation, changed, notes);
    } catch (const crypto_error& e) {
      YUL_LOG(2) << owner_ << ": Could not get keys for protected " << conversation << ": "
                 << e.what() << "; ConfInvites will not be sent";
    }
  } else {
    std::vector<RecipientAddress> newcomers;
    // The address list is passed for added and changed members only. Existing ones are named in
    // the invitation but don't receive it.
    lists.appendParticipantList(added, invitation.participants, &newcomers);
    lists.appendParticipantList(changed, invitation.participants, &newcomers);
    lists.appendParticipantList(existing, invitation.participants);
    if (!newcomers.empty()) {
      const auto sent = core_.sender.send(invitation, newcomers);
      // Remembering the relay id lets applyDeliveryInfo find the conversation and the invited
      // members again. One id stands for all newcomers here, whereas a protected invitation has an
      // id for each recipient.
      if (sent) invited_.add(sent.id, {conversation.id, std::move(newcomers)});
    }
  }

  const auto others = addressesOf(existing);
  for (const auto* list : {&added, &changed}) {
    for (const auto& newcomer : *list) {
      // A changed participant may no longer be active, and such a one is neither announced nor
      // kept as an invitee.
      if (!isActive(newcomer)) continue;
      // prv_introduceToInvitees later looks here for those who must hear of further members.
      invitees_.insert(newcomer.id);
      if (!invitesAll && !others.empty()) prv_sendConfJoin(conversation, newcomer.user, others);
    }
  }
}

// True means that the report belonged to an invitation, whatever came of it; hence a database
// error returns true as well. False leaves the report to others.
bool Conferences::applyDeliveryInfo(const yul::hvx::DeliveryInfo& info) try {
  // take removes the entry, so a second report with the same id is no longer recognized.
  const auto invited = invited_.take(info.id);
  if (!invited) return false;
  if (info.status != yul::hvx::DeliveryInfo::Status::Error) return true;
  auto conversation = Conversation::loadById(core_.db, invited->conversationId);
  for (const auto& member : invited->members) {
    // An error without destinations concerns all the invited. If a, b and c were invited and the
    // report names b, only b is shown as having left; if it names nobody, all three are.
    if (!info.destinations.empty() && !std::ranges::count(info.destinations, member.pin)) continue;
    participantLeft(knownUser(core_.db, data::Pin(member.pin)), conversation,
                    yul::yul_im::ConfLeaveReason::None, data::now());
  }
  return true;
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Can't show that an invitation has failed: " << e.what();
  return true;
}

// Of an owner who still has the say.
std::optional<std::string> Conferences::prv_ownerPinOf(const Conversation& conversation) try {
  if (!conversation.ownerId) return std::nullopt;
  // The owner is named only in the user's own conversations and in restricted ones. Without a name
  // the invitation still goes out, which is why errors here end in nullopt too.
  if (!isOwn(conversation) && !conversation.has(Conversation::Restricted)) return std::nullopt;
  const auto owner = Participant::loadById(core_.db, *conversation.ownerId);
  if (owner.user.pin) return owner.user.pin->text();
  YUL_LOG(4) << owner_ << ": Omitting owner " << owner
             << " without any PINs when sending ConfInvite for " << conversation;
  return std::nullopt;
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Omitting owner when sending ConfInvite for " << conversation << ": "
             << e.what();
  return std::nullopt;
}

// It holds the conference's key, so it goes under the key that the user shares with each.
void Conferences::prv_sendProtectedToEach(const ConfInvite& invitation, Conversation& conversation,
                                          const std::vector<Participant>& participants,
                                          const Notes& notes) {
  // The invitation is the same for all, but each recipient needs a message of his own, because key
  // name and counter differ. Those without a PIN have no address to send to and are skipped.
  for (const auto& participant : participants) {
    if (!isActive(participant) || !participant.user.pin) continue;
    // Raising the counter changes the conversation, so three recipients use up three values, and
    // no two messages share one.
    hvx::ProtectionContext protection{.keyName = participant.user.sharedKeyName(),
                                      .counter = conversation.incrementProtectedCounter(),
                                      .messageExpiry = core_.profile->messageExpiry,
                                      .externalId = conversation.externalId};
    // If the chat has a note for this participant, the message takes over its external id;
    // otherwise messageId stays at its default.
    const auto note = std::ranges::find(notes, participant.id, &data::TextMessage::participantId);
    if (note != notes.end()) protection.messageId = note->externalId;
    const auto to = participant.user.address();
    const auto sent = core_.sender.send(invitation, to, {.protection = protection});
    // With a single member per id, a failed delivery affects just this recipient.
    if (sent) invited_.add(sent.id, {conversation.id, {to}});
  }
}

void Conferences::prv_sendConfJoin(Conversation& conversation, const data::User& joiner,
                                   const std::vector<RecipientAddress>& to) try {
  // The PIN is what identifies the joiner in a ConfJoin, so without one there is nothing to
  // announce.
  if (!joiner.pin) {
    YUL_LOG(3) << owner_ << ": Refusing to send ConfJoin to " << conversation << " on behalf of "
               << joiner << " who doesn't have a PIN";
    return;
  }
  yul::yul_im::ConfJoin join(conversation.externalId, joiner.pin->text(), joiner.displayName, {},
                             {}, {}, nullptr);
  // What is only assumed of his client could replace what the others know.
  if (joiner.clientVersion && joiner.capabilities != AssumedClient::capabilities) {
    join.clientVersion = static_cast<yul::yul_im::ClientVersion::type>(joiner.clientVersion);
    join.clientCapabilities = joiner.capabilities;
  }
  // The others get the joiner's signing key along with the news. If it can't be loaded, this
  // ConfJoin is dropped, and the caller's loop goes on with the next newcomer.
  if (conversation.has(Conversation::Protected)) {
    core_.db.keyStore().load(conversation.signingKeyName(joiner),
                             join.protectionSigningKey.emplace());
  }
  owner_.sending->sendUntracked(join, to, conversation);
} catch (const crypto_error& e) {
  YUL_LOG(2) << owner_ << ": Could not broadcast ConfJoin to " << conversation << " on behalf of "
             << joiner << "; failed to get signing key: " << e.what();
}

// Members that this client invited hear of the joiner from it. The joiner himself is left out,
// since he may be among the invitees, and if the members can't be loaded nothing is sent.
void Conferences::prv_introduceToInvitees(Conversation& conversation, const data::User& joiner) {
  std::vector<Participant> members;
  if (!Participant::loadAllActive(core_.db, conversation.id, members)) return;
  std::erase_if(members, [&](const Participant& member) {
    return !invitees_.contains(member.id) || member.user.id == joiner.id;
  });
  if (!members.empty()) prv_sendConfJoin(conversation, joiner, addressesOf(members));
}

void Conferences::sendConfLeave(const std::string& externalId, const data::Pin& sender,
                                const ParticipantMap& others,
                                yul::yul_im::ConfLeaveReason::type reason) {
  // The denial is remembered before sending, so it holds even if the message can't be sent.
  rememberDenied(externalId);
  // The sender comes first and is skipped in the loop, so he gets the message once even when the
  // map lists him. The user's own PIN is left out too.
  std::vector to{RecipientAddress(sender.text())};
  for (const auto& [pin, member] : others) {
    if (sender != pin && core_.profile.pin() != pin) to.emplace_back(pin);
  }
  const auto sent = core_.sender.send(yul::yul_im::ConfLeave(externalId, reason, nullptr), to);
  if (sent) return;
  YUL_LOG(3) << owner_ << ": Failed to send ConfLeave with reason=" << reason
             << " for externalId=" << externalId << ": " << sent.result;
}

}  // namespace kmx::core
