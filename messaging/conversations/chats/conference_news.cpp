// What the members of a conference tell.

#include <algorithm>
#include <list>

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/early_messages.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/protection/protected_messages.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/transaction.h"
#include "protocol/chats/conference_messages.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/people/blocking.h"

namespace kmx::core {

using namespace chat;
using namespace yul::yul_im;

namespace {

constexpr auto active = Participant::State::Active;

// To which the same user has invited, and which the local one has never opened. The last news of a
// conference, who has left it, may stay unread for good.
constexpr std::int64_t maxUnseenOfContact = 100, maxUnseenOfStranger = 20;

// prv_remember keeps this many conference ids in a list. The 101st pushes out the oldest, and a
// conference whose id has gone from left_ is no longer known to hasLeft.
constexpr std::size_t maxRemembered = 100;

// A conference has fewer, and comes alone.
constexpr std::size_t maxNamedInPacket = 1000;

// The key of a protected chat is the secret of two, and a conference's is handed to its members.
void requireOwnKey(const Conversation& conversation) {
  // Passes for any chat without protection and for whatever is a conference already, since that
  // has its own key. It has to run before makeConference, which turns the chat into a conference
  // and would make this check pass.
  if (conversation.has(Conversation::Protected) && !conversation.has(Conversation::Conference)) {
    throw hvx::not_delivered(
        "Refusing to make a conference without a key of its own of protected " +
        printed(conversation));
  }
}

// One received message about a conference: who sent it, where it belongs, and the notes that it
// leaves there. Users who were made for it go again unless it is kept.
class Handling : public yul::Concern<ConversationManager> {
 public:
  // Keeps references to the envelope, the message with its convId, and the pin, so all of them
  // must outlive the object. The receive methods keep it as a local variable for that reason.
  template <class M>
  Handling(ConversationManager& owner, const ConversationManager::Neighbours& core,
           const EnvelopeIn& envelope, const M& message, const data::Pin& from)
      : Concern(owner, core),
        envelope_(envelope),
        message_(message),
        convId_(message.convId),
        from_(from) {}

  // The user lands in users_ and the caller gets a reference into that list. Whoever returns or
  // throws before keepAndPublish leaves the user unkept, so a refused message adds nobody for
  // good.
  data::User& getSender(const std::optional<std::string>& displayName = {}) {
    GetUserOptions options(&envelope_);
    options.displayName = displayName;
    options.clearLastConnectedTime = true;
    return *users_.emplace_back(core_.users, core_.users.getUser(from_, options));
  }

  // Of whom the sender speaks.
  data::User& getOther(const data::Pin& pin, const ParticipantInfo& said) {
    return *users_.emplace_back(core_.users, owner_.participants->introduced(pin, said));
  }

  // Only receiveConfInvite passes isInvitation, which asks for refusal at once. The other messages
  // leave refuseAtOnce false.
  bool isRejected(const data::User& sender, bool isInvitation = false) const {
    return core_.protection.messages->rejectUnprotected(
        envelope_, &sender,
        {.messageType = message_.type(), .externalId = convId_, .refuseAtOnce = isInvitation});
  }

  // For a message that needs both; throws data::not_found. False when it is to be dropped.
  bool findSenderAndConversation() {
    // Looks up without making anybody: an unknown sender or conversation ends in an exception.
    // Both optionals are filled by the time it returns true, and callers may dereference them only
    // then.
    sender = knownUser(core_.db, from_);
    conversation = Conversation::loadByExternalId(core_.db, convId_);
    requireOpenToMembers(*conversation);
    return !isRejected(*sender);
  }

  // For one that makes the conference if need be. Notes that the user has joined it, and answers
  // the invitor's entry if that is news.
  Conversation::ParticipantRef enter(data::User& invitor, data::User* owner, bool bringsKey) {
    // There are three ways through: the conversation exists and becomes or stays a conference, it
    // exists but must give up its id, or a new one is made. The caller must hold an open
    // transaction, as rows are written here. The returned entry is empty if the invitor was active
    // before.
    Conversation::ParticipantRef entry;
    conversation = ifFound([&] { return Conversation::loadByExternalId(core_.db, convId_); });
    // A conference that is already here still takes news from a blocked user. He is refused only
    // where his message would make a conference, out of nothing or out of a chat.
    if (!(conversation && conversation->has(Conversation::Conference)) &&
        data::UserBlockedItem::isRefused(core_.db, from_)) {
      // Others who were invited may speak of him.
      if (!conversation) owner_.conferences->rememberLeft(convId_);
      throw hvx::not_delivered("Conference of a blocked user");
    }
    // The older conversation gets another external id, which frees convId_ for the conference. The
    // reset then sends control to the branch below that creates one; without the new id two
    // conversations would claim the same.
    if (conversation && prv_hasIdOfAnother(invitor)) {
      conversation->changeExternalId();
      owner_.publisher->publishConversation(ListMessage::listChange, *conversation);
      conversation.reset();
    }
    if (conversation) {
      requireOpenToMembers(*conversation);
      // A message that brings a key is exempt, because applyInvitation replaces the pair's secret
      // or compares the keys afterwards.
      if (!bringsKey) requireOwnKey(*conversation);
      conversation->makeConference();
      // Comes back empty when the invitor is already active, so that repeated messages leave no
      // note about him.
      entry = conversation->addParticipant(invitor, active);
    } else {
      // The limit holds only for conversations that are about to be made. A contact with 99 unseen
      // ones may still add the hundredth, and with 100 he is refused; a stranger is refused from
      // 20 on.
      if (Conversation::countUnseen(core_.db, invitor) >=
          (invitor.isContact() ? maxUnseenOfContact : maxUnseenOfStranger)) {
        throw hvx::not_delivered("The user hasn't seen earlier conferences");
      }
      // Here the entry of the invitor comes out through the last argument, where the branch above
      // takes it from addParticipant.
      conversation = Conversation::createConference(core_.db, convId_, invitor, owner, entry);
    }
    // A new conference gets this single note. If the conference was here before, it is up to the
    // calling method to note who joined.
    if (entry && isNewConference()) note(entry.get(), MessageType::ConfWeJoined);
    return entry;
  }

  // True if this message made the conversation or turned a chat into a conference. Only then does
  // applyInvitation take over the key that an invitation brings.
  bool isNewConference() const { return conversation->isNew || conversation->becameConference; }

  // Both partners of a chat may have made it a conference at the same moment.
  bool isTheSame(const std::string& key) const try {
    // Partners who each turn their protected chat into a conference derive equal keys in
    // prv_turnIntoConference, so the invitation that crosses with the user's own carries the key
    // stored here. A restricted conference never counts as the same, nor does one whose key can't
    // be loaded.
    if (!conversation->has(Conversation::Protected) || conversation->has(Conversation::Restricted))
      return false;
    std::string own;
    core_.db.keyStore().load(conversation->keyName(), own);
    return own == key;
  } catch (const yul::crypto::crypto_error&) {
    return false;
  }

  // Called inside the open transaction, so that the note is committed or dropped together with the
  // change it tells of. It only reaches the publisher in keepAndPublish and carries the time of
  // the envelope, not the local one.
  void note(const Participant& about, MessageType::type type,
            std::optional<std::int64_t> foreignId = {}) {
    notes_.emplace_back(
        core_.db, *conversation, about, type,
        data::TextMessage::NewFields{.foreignId = foreignId, .timestamp = envelope_.timestamp});
  }

  // What a third one says of a key only counts if it is signed. The level and the words are those
  // of a failure.
  void storeSigningKey(const data::User& user, const std::string& key, int level,
                       const char* failure) const try {
    // A key that is empty or came in an unprotected envelope is skipped without a word. A key that
    // the store refuses is logged, and the member joins all the same, since the error goes no
    // further.
    if (!key.empty() && envelope_.isProtected) conversation->storeSigningKey(user, key);
  } catch (const yul::crypto::crypto_error& e) {
    YUL_LOG(level) << owner_ << failure << user << ": " << e.what() << "; ignoring";
  }

  // After the commit.
  void keepAndPublish() {
    // Must follow the commit: from here on the users stay, and the notes go to the publisher,
    // which can't be taken back.
    for (auto& user : users_) user.keep();
    owner_.conferences->publishConferenceChange(*conversation, notes_);
  }

  // Without the names and the subject in it.
  friend std::ostream& operator<<(std::ostream& out, const Handling& handling) {
    return out << handling.message_.name() << "[convId=" << handling.convId_ << ']';
  }

  // Set by findSenderAndConversation alone. Invitations and joins use the reference from getSender
  // instead and leave it empty.
  std::optional<data::User> sender;
  // Filled by enter or findSenderAndConversation. Everything here that dereferences it, such as
  // note or isNewConference, needs one of them to have run first.
  std::optional<Conversation> conversation;

 private:
  // In a channel its reader has chosen the id. The chat of two takes that of a file, which may have
  // come before the invitation to its conference; only the partner makes the chat a conference.
  bool prv_hasIdOfAnother(const data::User& invitor) const {
    // Take a plain chat with user A that has the id X. An invitation with X from A gives false,
    // and the chat becomes the conference; one with X from B, who is no participant, gives true,
    // and the chat moves to another id. A conversation with a channelId moves for any message
    // type.
    if (conversation->channelId) return true;
    return message_.type() == Message::ConfInvite && !conversation->has(Conversation::Conference) &&
           !conversation->has(Conversation::Private) &&
           !conversation->has(Conversation::Protected) &&
           !findParticipant(core_.db, *conversation, invitor);
  }

  const EnvelopeIn& envelope_;
  const MessageTle& message_;
  const std::string& convId_;
  const data::Pin& from_;
  // A list and not a vector, because getSender and getOther hand out references that Roster keeps
  // as pointers. Adding to a list does not move the elements it already has.
  std::list<ScopedUser> users_;
  std::vector<data::TextMessage> notes_;
};

// The members whom an invitation names, and its owner if he is among them.
struct Roster {
  // Makes or finds a user for each named member, so it belongs behind the size limit and the
  // rejection of the sender. Its pointers lead into the users of the handling and into the map,
  // and both must outlive it.
  Roster(Handling& handling, const ParticipantMap& named,
         const std::optional<data::Pin>& ownerPin) {
    for (const auto& [text, info] : named) {
      const data::Pin pin(text);
      auto& user = handling.getOther(pin, info);
      members.emplace_back(&user, &info);
      if (pin == ownerPin) owner = &user;
    }
  }

  std::vector<std::pair<const data::User*, const ParticipantInfo*>> members;
  // Stays null when the invitation names no owner or one who is not in its list.
  data::User* owner = nullptr;
};

// Runs after enter, which has set the conversation. The key is settled before any member is added,
// and an exception leaves ahead of the caller's commit, so the subject set a moment earlier is not
// kept either.
void applyInvitation(Handling& handling, const ConfInvite& invitation, const Roster& roster) {
  auto& conference = *handling.conversation;
  if (invitation.subject) conference.setSubject(*invitation.subject, false);
  if (invitation.isTeamChat.value_or(false)) conference.setTeamChat();
  // An existing conference never changes its key through an invitation. Either it is new and takes
  // the key, or it must already hold the same one; otherwise the whole invitation is refused.
  if (invitation.protectionKey && handling.isNewConference()) {
    conference.setProtected(true, invitation.protectionKey);
  } else if (invitation.protectionKey && !handling.isTheSame(*invitation.protectionKey)) {
    throw hvx::not_delivered("Rejecting protected ConfInvite for existing conference");
  }
  for (const auto& [user, info] : roster.members) {
    conference.addParticipant(*user, active);
    handling.storeSigningKey(*user, info->signingKey, 5, ": Failed to add signing key for ");
  }
  // An invitation without an owner lifts the restriction, so that nobody goes on waiting for his
  // consent.
  if (!invitation.ownerPin && conference.has(Conversation::Restricted)) {
    conference.clearRestricted();
  }
  // A conversation made by this message already has its ConfWeJoined note, and its first members
  // need none of their own. A chat that became a conference goes on and notes those who came.
  if (conference.isNew) return;
  for (const auto& entry : *conference.added) {
    // Initial entries belong to the conversation from its start and so are no newcomers.
    if (!entry.isInitial) handling.note(entry, MessageType::ConfUserJoined);
  }
  for (const auto& entry : *conference.changed) handling.note(entry, MessageType::ConfUserJoined);
}

}  // namespace

// Checks come in order of cost: the list is parsed and counted before any user is made, and the
// sender is judged before the others are looked up. Everything written lies between the
// transaction and its commit; publishing, acknowledging and introducing come after it.
void Conferences::receiveConfInvite(const EnvelopeIn& envelope, const ConfInvite& invitation,
                                    const data::Pin& from) {
  Handling handling(owner_, core_, envelope, invitation, from);
  try {
    const auto ownerPin =
        invitation.ownerPin ? std::optional(data::Pin(*invitation.ownerPin)) : std::nullopt;
    const bool hasKey = invitation.protectionKey.has_value();
    ParticipantMap named;
    // An invitation with a key is read from protectedParticipants, one without from participants.
    // Only the field that fits counts, and if it can't be parsed the invitation is dropped before
    // anything is stored.
    if (!(hasKey
              ? owner_.participants->parseProtectedParticipants(invitation.protectedParticipants,
                                                                named, from)
              : owner_.participants->parseParticipantList(invitation.participants, named, from))) {
      YUL_LOG(4) << owner_ << ": Invalid " << (hasKey ? "protectedParticipants" : "participants")
                 << " field in " << handling << "; ignoring";
      return;
    }
    // Counts for the packet as a whole, as if each of its messages named as many. With 20 messages
    // in it, 50 members make 1000 and pass, while 51 make 1020 and are refused. An invitation that
    // comes alone may name 1000.
    if (named.size() * envelope.messages > maxNamedInPacket) {
      throw hvx::not_delivered("Too many members for one packet");
    }
    auto& sender = handling.getSender(invitation.senderDisplayName);
    if (handling.isRejected(sender, true)) return;
    // The key of the conference would have travelled in the open, so it is not used.
    if (hasKey && !envelope.isProtected) {
      throw hvx::not_delivered("Rejecting unprotected ConfInvite that should have been protected");
    }
    UiTransaction transaction(core_.db, core_.ui);
    const Roster roster(handling, named, ownerPin);
    // Id 0 stands for the local user, who may be the owner himself.
    data::User self(core_.db, 0);
    // The local user and the sender are compared first, so either is found as owner even if the
    // list doesn't name him. Null is left if the owner is nobody known here.
    auto* const owner = ownerPin == core_.profile.pin() ? &self
                        : ownerPin == from              ? &sender
                                                        : roster.owner;
    handling.enter(sender, owner, hasKey);
    applyInvitation(handling, invitation, roster);
    transaction.commit();
    // The user is a member again. Were the id to stay, receiveConfJoin would answer each later
    // join with a ConfLeave.
    std::erase(left_, invitation.convId);
    if (hasKey && !handling.isNewConference()) {  // the user has invited others meanwhile
      for (const auto& newcomer : *handling.conversation->added) {
        prv_introduceToInvitees(*handling.conversation, newcomer.user);
      }
    }
    handling.keepAndPublish();
    // prv_answerDenied has to run first, as it also clears the id from denied_. If it sent a
    // ConfAck to the members, a second one to the sender is needless; suppressAck holds back only
    // this second one.
    if (!prv_answerDenied(*handling.conversation) && !invitation.suppressAck.value_or(false)) {
      owner_.sending->sendUntracked(ConfAck(invitation.convId, nullptr),
                                    {RecipientAddress(from.text())}, *handling.conversation);
    }
    // Reached only when the invitation has been committed; a message that was dropped or refused
    // on the way never gets here.
    owner_.early->take(invitation.convId);
  } catch (const yul::pin::invalid_pin& e) {
    YUL_LOG(4) << owner_ << ": Invalid ownerPin in " << handling << ": " << e.what()
               << "; ignoring message";
  } catch (const Conversation::blocked& e) {
    // Leaves as not_delivered for the caller to deal with, while a database error below ends in
    // the log.
    throw hvx::not_delivered(e.what());
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Failed to process " << handling << ": " << e.what()
               << "; ignoring message";
  }
}

// Tells that somebody has joined by the sender's invitation, and makes the conference itself if
// its own invitation hasn't arrived. Two people may be new here, the sender and the joiner, and
// each gets his own note.
void Conferences::receiveConfJoin(const EnvelopeIn& envelope, const ConfJoin& join,
                                  const data::Pin& from) {
  Handling handling(owner_, core_, envelope, join, from);
  try {
    const data::Pin pin(join.pin);
    // Stands before getSender, so that no user is made for a conference that is over for the local
    // one. The sender is told of the leave together with the pin of the joiner.
    if (hasLeft(join.convId)) {
      YUL_LOG(5) << owner_ << ": Ignoring " << handling << " for one that the user has left";
      return sendConfLeave(join.convId, from, {{pin.text(), {}}}, ConfLeaveReason::None);
    }
    auto& sender = handling.getSender();
    if (handling.isRejected(sender)) return;
    UiTransaction transaction(core_.db, core_.ui);
    // Null if the join is about the local user, who gets no entry and no note as a joiner.
    const auto* joiner =
        pin == core_.profile.pin()
            ? nullptr
            : &handling.getOther(pin, {.displayName = join.displayName.value_or(""),
                                       .clientCapabilities = join.clientCapabilities,
                                       .clientVersion = join.clientVersion});
    // The sender counts as invitor and as owner if a conference has to be made. A join brings no
    // key, so a protected chat of two is refused by requireOwnKey.
    const auto invitor = handling.enter(sender, &sender, false);
    // The sender was not active in a conference that was here before. In a new one enter has
    // already noted him.
    if (invitor && !handling.isNewConference()) {
      handling.note(invitor.get(), MessageType::ConfUserJoined);
    }
    bool isNews = false;
    if (joiner) {
      handling.storeSigningKey(*joiner, join.protectionSigningKey.value_or(""), 2,
                               ": Could not add ProtectionSigningKey to keyStore for ");
      // Empty if the joiner is active already. The same join received twice thus leaves one note
      // and introduces him once.
      if (const auto entry = handling.conversation->addParticipant(*joiner, active)) {
        handling.note(entry.get(), MessageType::ConfUserJoined);
        isNews = true;
      }
    }
    transaction.commit();
    handling.keepAndPublish();
    prv_answerDenied(*handling.conversation);
    // isNews is set only where joiner is not null, which is why the pointer needs no check here.
    if (isNews) prv_introduceToInvitees(*handling.conversation, *joiner);
    owner_.early->take(join.convId);
  } catch (const yul::pin::invalid_pin& e) {
    YUL_LOG(4) << owner_ << ": Invalid pin=" << join.pin << " in " << handling << ": " << e.what()
               << "; ignoring message.";
  } catch (const Conversation::blocked& e) {
    throw hvx::not_delivered(e.what());
  } catch (const db_error& e) {
    logUnhandled(owner_, handling, e);
  }
}

bool Conferences::hasLeft(const std::string& externalId) const {
  return std::ranges::count(left_, externalId);
}

// An id that is listed already keeps its place and does not become younger. As one call adds one
// id at most, dropping a single one is enough to hold the limit.
void Conferences::prv_remember(std::deque<std::string>& list, const std::string& externalId) {
  if (!std::ranges::count(list, externalId)) list.push_back(externalId);
  if (list.size() > maxRemembered) list.pop_front();
}

// Tells whether there was something to put right.
bool Conferences::prv_answerDenied(Conversation& conversation) {
  // The erase comes first in the condition, so the id leaves denied_ even if no address is found,
  // and a conference is put right once. If sending fails the result is false, and
  // receiveConfInvite then acknowledges to the sender alone.
  std::vector<RecipientAddress> members;
  if (!std::erase(denied_, conversation.externalId) ||
      !Participant::loadAddresses(core_.db, conversation.id, members)) {
    return false;
  }
  return owner_.sending->sendUntracked(ConfAck(conversation.externalId, nullptr), members,
                                       conversation);
}

void Conferences::receiveConfLeave(const EnvelopeIn& envelope, const ConfLeave& leave,
                                   const data::Pin& from) {
  const auto reason = leave.reason.value_or(ConfLeaveReason::None);
  YUL_LOG(5) << owner_ << ": Received ConfLeave from " << from
             << " for conv externalId=" << leave.convId << " with reason=" << reason;
  Handling handling(owner_, core_, envelope, leave, from);
  try {
    if (!handling.findSenderAndConversation()) return;
    // participantLeft makes a conference of whatever it gets, so a protected chat of two has to be
    // stopped before.
    requireOwnKey(*handling.conversation);
    participantLeft(*handling.sender, *handling.conversation, reason, envelope.timestamp);
  } catch (const db_error& e) {
    logUnhandled(owner_, handling, e);
  }
}

void Conferences::participantLeft(const data::User& user, Conversation& conversation,
                                  ConfLeaveReason::type reason, std::int64_t time) {
  Transaction transaction(core_.db);
  // Empty if he has left already. Then nothing is committed or published, and a repeated ConfLeave
  // has no effect.
  const auto entry = conversation.addParticipant(user, Participant::State::Left);
  if (!entry) return;
  conversation.makeConference();
  // Without its owner nobody could consent to new members, so the conference opens to invitations
  // by all.
  if (conversation.ownerId == entry.get().id) conversation.clearRestricted();
  const data::TextMessage::NewFields fields{.timestamp = time, .confUserLeftReason = reason};
  Notes notes;
  // A chat that only now becomes a conference gets two notes with the same time, first that it is
  // one and then that the user left it.
  if (conversation.becameConference) {
    notes.emplace_back(core_.db, conversation, entry.get(), MessageType::ConfWeJoined, fields);
  }
  notes.emplace_back(core_.db, conversation, entry.get(), MessageType::ConfUserLeft, fields);
  transaction.commit();
  publishConferenceChange(conversation, notes);
}

// Never makes a conference or a user; it can only make a known sender active in a conference that
// exists. An acknowledgement from someone active already ends at the empty entry, without a note.
void Conferences::receiveConfAck(const EnvelopeIn& envelope, const ConfAck& ack,
                                 const data::Pin& from) {
  Handling handling(owner_, core_, envelope, ack, from);
  try {
    if (!handling.findSenderAndConversation()) return;
    auto& conversation = *handling.conversation;
    if (!conversation.has(Conversation::Conference)) {
      YUL_LOG(4) << owner_ << ": Ignoring " << handling << " from pin=" << from << " because "
                 << conversation << " is not a conference";
      return;
    }
    Transaction transaction(core_.db);
    const auto entry = conversation.addParticipant(*handling.sender, active);
    if (!entry) return;
    handling.note(entry.get(), MessageType::ConfUserJoined);
    transaction.commit();
    handling.keepAndPublish();
  } catch (const db_error& e) {
    logUnhandled(owner_, handling, e);
  }
}

// A member asks the local user, as the owner, to let somebody in. The wish is stored as a request,
// shown in a list, and answered later through conferenceInvitationResponse.
void Conferences::receiveConfAllowInvite(const EnvelopeIn& envelope, const ConfAllowInvite& wish,
                                         const data::Pin& from) {
  Handling handling(owner_, core_, envelope, wish, from);
  try {
    if (!handling.findSenderAndConversation()) return;
    const auto invitor =
        Participant::loadByConversationAndUser(core_.db, *handling.conversation, *handling.sender);
    UiTransaction transaction(core_.db, core_.ui);
    const auto& invitee =
        handling.getOther(data::Pin(wish.pin), {.displayName = wish.displayName.value_or("")});
    // The id of the request goes into the note as its foreignId, which ties the message in the
    // conversation to the entry in the list.
    const auto request = data::ConfInviteRequest::create(core_.db, invitor, invitee);
    handling.note(invitor, MessageType::ConfIncomingInviteReq, request.id);
    transaction.commit();
    sendList(core_.ui, ListMessage::listAdd, kmxds::list::conferenceInvitation,
             std::span(&request, 1));
    handling.keepAndPublish();
  } catch (const yul::pin::invalid_pin& e) {
    YUL_LOG(4) << owner_ << ": Invalid pin in YUL_IM " << wish.name() << ": " << e.what()
               << "; ignoring message";
  } catch (const data::not_found& e) {  // an owner who has left stands in nobody's way
    YUL_LOG(5) << owner_ << ": Received YUL_IM " << wish.name()
               << " for conversation id=" << wish.convId << " with missing data: " << e.what()
               << "; responding with ConfLeave and ConfAllowInviteResponse allow";
    sendConfLeave(wish.convId, from, {}, ConfLeaveReason::UnknownConference);
    core_.sender.send(ConfAllowInviteResponse(wish.convId, wish.pin, true, nullptr),
                      RecipientAddress(from.text()));
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Failed to process YUL_IM " << wish.name() << ": " << e.what();
  }
}

// Nothing changes unless the sender is the owner and the invitee still waits for consent. After
// the first answer his state is Active or Left, so a second one is ignored.
void Conferences::receiveConfAllowInviteResponse(const EnvelopeIn& envelope,
                                                 const ConfAllowInviteResponse& answer,
                                                 const data::Pin& from) {
  Handling handling(owner_, core_, envelope, answer, from);
  try {
    if (!handling.findSenderAndConversation()) return;
    auto& conference = *handling.conversation;
    const auto sender =
        Participant::loadByConversationAndUser(core_.db, conference, *handling.sender);
    // A conference without an owner has an empty ownerId, which equals no participant, so answers
    // to it are ignored too.
    if (sender.id != conference.ownerId) {
      YUL_LOG(4) << owner_ << ": Ignoring " << handling << " from " << sender
                 << " who is not the owner";
      return;
    }
    const auto invitee = knownUser(core_.db, data::Pin(answer.pin));
    const auto entry = findParticipant(core_.db, conference, invitee);
    if (!entry || entry->state != Participant::State::Restricted) {
      YUL_LOG(4) << owner_ << ": Ignoring " << handling << " about " << invitee
                 << " for whom nobody has asked";
      return;
    }
    prv_takeAnswer(conference, invitee, answer.allow, envelope.timestamp);
  } catch (const yul::pin::invalid_pin& e) {
    YUL_LOG(4) << owner_ << ": Invalid pin in " << handling << ": " << e.what()
               << "; ignoring message";
  } catch (const db_error& e) {
    logUnhandled(owner_, handling, e);
  }
}

// Consent makes the invitee active and sends him the invitation that prv_addParticipant held back;
// refusal marks him as having left.
void Conferences::prv_takeAnswer(Conversation& conference, const data::User& invitee, bool allow,
                                 std::int64_t time) {
  Transaction transaction(core_.db);
  const auto entry = conference.addParticipant(invitee, allow ? active : Participant::State::Left);
  if (!entry) return;
  data::TextMessage::NewFields fields{.timestamp = time};
  if (allow) {
    // Returning here skips the commit, so the invitee is not made active in a conference that has
    // no key.
    if (!prv_turnIntoConference(conference, "ConfAllowInviteResponse")) return;
    // With consent the note also serves as the outgoing message, which prv_sendConfInvite takes
    // below. It therefore gets an id of its own and the state of a sent one; a refusal sends
    // nothing and needs neither.
    fields.externalId = static_cast<std::int32_t>(core_.ids.next());
    fields.state = MessageState::Sent;
    fields.forceOutbound = true;
  }
  Notes notes;
  notes.emplace_back(core_.db, conference, entry.get(),
                     allow ? MessageType::ConfUserJoined : MessageType::ConfOutgoingInviteReqDenied,
                     fields);
  transaction.commit();
  publishConferenceChange(conference, notes);
  if (!allow) return;
  owner_.publisher->setHasNewMessage();
  prv_sendConfInvite(conference, notes);
}

}  // namespace kmx::core
