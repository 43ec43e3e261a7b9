/*
 * Finds, creates, describes and removes the conversations that tie a channel to one of its
 * readers. The reader's side either loads an existing chat or finds or creates one when he writes;
 * the owner's side does so when a message comes in. Both creating constructors check whether
 * chatting is allowed before they touch the conversation, then work inside a transaction that they
 * commit as their last step. The incoming path settles the row, its URI and its external id first,
 * then adds participants, and saves when the flags set on the way say that something changed. The
 * static functions work from ids alone, without a Chat object.
 */
#include "channels/store/chat.h"

#include "channels/store/channel.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;
using kmx::data::ConversationUri;
using kmx::data::Participant;
using kmx::data::User;
using kmx::data::UserUri;

namespace {
constexpr std::string_view className = "kmx::channels::data::Chat";
}

// The cast to the base class selects its own operator. Without it the call would resolve to this
// overload again and recurse without end.
std::ostream& operator<<(std::ostream& out, const Chat& chat) {
  return out << className << '[' << static_cast<const kmx::data::Conversation&>(chat) << ']';
}

// Loads without creating: a channel that has no matching chat ends in not_found. The optional
// outputs are filled after the row is loaded, since the user is looked up by the channelId that
// came with it.
Chat::Chat(MasterDb& db, const std::string& channelExternalId,
           const std::optional<std::string>& externalId, std::unique_ptr<Participant>* participant,
           std::unique_ptr<User>* owner)
    : Conversation(db) {
  // A null @externalId makes its condition true for each row, so the channel alone decides; with a
  // value both must match. The channel must still be subscribed to, must have a user that stands
  // for it, and the conversation must have an active participant.
  Query row(db, baseSelect +
                    " join Participants P on C.ConversationId = P.ConversationId"
                    " join Users U on U.ChannelIdIdent = C.ChannelId"
                    " join Channels CH on CH.ChannelId = C.ChannelId"
                    " join ChannelData D on CH.ChannelId = D.ChannelDataId"
                    " where (@externalId is null or C.ExternalId = @externalId)"
                    " and D.ExternalId = @externalChannelId and CH.IsSubscriber = 1"
                    " and P.State = @state and not (C.Flags & 16) and not (C.Flags & 4)");
  row.bind("@externalId", externalId)
      .bind("@externalChannelId", channelExternalId)
      .bind("@state", Participant::State::Active);
  if (!load(row)) {
    throw not_found("Channel chat not found by externalId=" + externalId.value_or("<null>") +
                    " channelId=" + channelExternalId);
  }
  YUL_LOG(6) << *this << ": Found existing channel chat for channelId=" << channelExternalId;

  // The user is needed to load the participant, so it is fetched even if the caller asked for the
  // participant alone. It is moved to the owner output last, because the participant lookup still
  // reads it.
  auto user = std::make_unique<User>(User::find(db, {.channelId = channelId}));
  if (participant) {
    *participant =
        std::make_unique<Participant>(Participant::loadByConversationAndUser(db, *this, *user));
  }
  if (owner) *owner = std::move(user);
}

// Both refusals come before the transaction opens, so a user without a channel or a channel closed
// to chats leaves the database as it was.
Chat::Chat(MasterDb& db, User& owner, const ConversationUri& requested,
           std::optional<ConversationUri>& previous, std::unique_ptr<Participant>* participant)
    : Conversation(db) {
  if (!owner.channelId) {
    throw yul::db::db_error(
        "Refusing to load/create a channel chat when the remote party is not a channel owner");
  }
  if (!Channel::canStartChat(db, *owner.channelId)) {
    throw yul::db::db_error(
        "Refusing to load/create a channel chat for channelId=" + std::to_string(*owner.channelId) +
        " that isn't currently allowing chats");
  }
  db::Transaction transaction(db);
  // The match is on the channel's user, not on the requested URI. A second request under another
  // URI therefore finds the same chat, and the URI that it had goes to the caller through
  // previous.
  findOrCreate(owner,
               baseSelect +
                   " join Participants P on C.ConversationId = P.ConversationId"
                   " join Users U on U.ChannelIdIdent = C.ChannelId"
                   " where P.UserId = @userId and not (C.Flags & 16) and not (C.Flags & 4)",
               requested, &previous, participant);
  // A new or reappearing chat takes its channel id from the owner and is saved before the commit.
  // One that was found and was visible must already have a channel id; otherwise it isn't a
  // channel chat and is refused.
  if (isNew || isShownAgain) {
    channelId = owner.channelId;
    save();
  } else if (!channelId) {
    throw yul::db::db_error("Refusing to load a channel chat without a channelId");
  }
  transaction.commit();
}

// The checks run from the message to the database: a private external id first, then the sender,
// then whether the local user owns the channel. The participant output is assigned only after all
// of them have passed, so an early refusal leaves the caller's old value in place.
Chat::Chat(MasterDb& db, User& sender, const std::string& externalId,
           const std::string& channelExternalId, std::unique_ptr<Participant>& participant)
    : Conversation(db) {
  YUL_LOG(6) << className << ": Constructing inbound channel chat";
  // Set before prv_findOrCreate, because a new row is inserted in there.
  flags = Restricted;
  if (isPrivateExternalId(externalId)) {
    YUL_LOG(2) << className << ": Private channel chats are not supported; refusing to create or"
               << " load channel chat with externalId=" << externalId;
    throw private_chat_unknown();
  }
  // User id 0 is the local user, who can't be the sender of an incoming message.
  if (sender.id == 0) throw not_found("Cannot construct inbound conversation for local user");
  if (!Channel::isOwner(db, channelExternalId)) {
    throw yul::db::db_error(
        "Cannot construct inbound conversation when local user is not channel owner");
  }

  db::Transaction transaction(db);
  // The conversation has to exist before participants can be attached to it, so this comes before
  // both participant calls.
  prv_findOrCreate(sender, externalId, channelExternalId);
  Participant::addOrUpdateLocalUser(db, *this);
  participant = std::make_unique<Participant>(addActive(sender));
  // The owner and invitor are participant ids, not user ids, and the sender's is known only once
  // he has been added. That is why a row that was just inserted is saved a second time below.
  if (isNew) {
    ownerId = invitorId = participant->id;
    isOwnedByLocalUser = false;
    protectFor(sender);
  }
  // A known reader who writes again under the same external id skips this, so repeated messages
  // neither rewrite the row nor report enabledChanged.
  if (isNew || isShownAgain || externalIdChanged) {
    save();
    enabledChanged = true;
  }
  if (isShownAgain) reloadParticipants();
  transaction.commit();
}

// Looks for the chat by channel and sender and not by external id. A reader who first sends "EXT"
// and later "EXT3" thus stays in one conversation whose external id follows him.
void Chat::prv_findOrCreate(User& sender, const std::string& given,
                            const std::string& channelExternalId) {
  YUL_LOG(6) << className
             << ": Looking for existing conversation by channelId=" << channelExternalId
             << " user=" << sender;
  bool exists;
  {
    // The query lives in its own block so that its statement has ended before the writes that
    // follow.
    Query row(db(), baseSelect +
                        " join Participants P on C.ConversationId = P.ConversationId"
                        " join ChannelData D on C.ChannelId = D.ChannelDataId"
                        " where D.ExternalId = @externalChannelId and P.UserId = @userId"
                        " and not (C.Flags & 16) and not (C.Flags & 4)");
    exists = load(row.bind("@externalChannelId", channelExternalId).bind("@userId", sender.id));
  }

  if (!exists) {
    channelId = Channel::getId(db(), channelExternalId);
    // A closed channel refuses a new reader here, before a URI is assigned or a row inserted.
    if (!Channel::canStartChat(db(), *channelId)) {
      throw not_found("Cannot create new 1:1 channel chat with subscriber; channelId=" +
                      std::to_string(*channelId) + " does not allow starting chat");
    }
    YUL_LOG(6) << className << ": No existing 1:1 channel chat found with " << sender
               << " for channelId=" << channelExternalId << "; creating new one";
    checkLimit();
    assignFreshUri();
    if (isBlocked(db(), given)) {
      YUL_LOG(4) << className << ": Refusing to create new channel chat with externalId=" << given
                 << " since it is currently blocked";
      throw blocked();
    }
    // The external id is settled before insert(), so the row is written with it.
    prv_takeExternalId(given);
    insert();
    YUL_LOG(6) << className << ": Created new 1:1 chat with " << sender
               << " for channelId=" << channelExternalId;
    return;
  }

  // An active participant may go on writing after the channel has stopped allowing chats, as the
  // second test is then skipped. One who isn't active gets back in only while chats can be
  // started.
  if (Participant::loadByConversationAndUser(db(), *this, sender).state !=
          Participant::State::Active &&
      !Channel::canStartChat(db(), *channelId)) {
    YUL_LOG(6) << className << ": Received a message from " << sender
               << " who is not an active Participant and chat cannot be started; dropping message";
    throw yul::db::db_error("Inactive Participant cannot re-active channel chat");
  }
  YUL_LOG(6) << className << ": Found existing conversation for channelId=" << channelExternalId
             << " user=" << sender;
  // A hidden chat returns much as a new one does: it counts against the limit and gets another
  // URI, while its row and id stay. isShownAgain makes the constructor save it.
  if (isHidden()) {
    checkLimit();
    assignFreshUri();
    isShownAgain = isAdded = true;
    YUL_LOG(6) << className << ": Un-hid existing 1:1 channel chat; assigned uri=" << uri;
  }
  // The second test matters when both ids are empty: they are equal, yet the chat still needs one.
  // If "" arrives while "EXT3" is stored, the branch is entered too, but prv_takeExternalId keeps
  // "EXT3".
  if (externalId != given || externalId.empty()) {
    if (isBlocked(db(), given)) {
      YUL_LOG(4) << className << ": Refusing to update externalId to '" << given
                 << "' since it is currently blocked";
      throw blocked();
    }
    prv_takeExternalId(given);
  }
}

// The reader chooses it, but none that another chat has. He has none any more if he has removed the
// chat before his text could go.
void Chat::prv_takeExternalId(const std::string& given) {
  // Kept to tell afterwards whether the id changed, and whether there was one before.
  const auto old = externalId;
  // The search covers the whole table, so an id held by a conference is refused as well. A chat
  // that has "EXT" and is sent such an id keeps "EXT"; a chat without any gets a fresh one.
  if (!given.empty() && !Query(db(), "select 1 from Conversations where ExternalId = @id")
                             .bind("@id", given)
                             .next()) {
    externalId = given;
  } else if (externalId.empty()) {
    assignFreshExternalId();
  }
  // Leaving before the flags are set lets the constructor skip the save.
  if (externalId == old) return;
  externalIdChanged = true;
  if (old.empty()) return void(isAdded = true);  // without one it isn't listed
  YUL_LOG(5) << className << ": Remote party changed externalId; old=" << old
             << "; new=" << externalId;
}

// The try block spans the whole body, so a database error is logged and answered with false like a
// real no; callers can't tell the two apart.
bool Chat::isChannelChat(MasterDb& db, const std::string& externalId) try {
  return Query(db,
               "select 1 from Conversations"
               " where ExternalId = @externalId and ChannelId is not null")
      .bind("@externalId", externalId)
      .next();
} catch (const yul::db::db_error& e) {
  YUL_LOG(2) << className << ": Unable to determine if conversation with externalId=" << externalId
             << " is a channel chat: " << e.what() << "; assuming it is not";
  return false;
}

// One transaction covers all chats of the channel: if one can't be removed, the throw comes before
// the commit. The output lists are filled along the way, so they count only after a normal return.
void Chat::removeAll(MasterDb& db, std::int64_t channelId, std::vector<ConversationUri>& removed,
                     std::vector<kmx::data::RemovedUser>& removedUsers) {
  db::Transaction transaction(db);
  for (const auto id : Query(db, "select ConversationId from Conversations where ChannelId = @id")
                           .bind("@id", channelId)
                           .column<std::int64_t>()) {
    ConversationUri uri;
    if (!remove(db, id, removedUsers, &uri)) {
      throw yul::db::db_error("Can't remove channel chat with id=" + std::to_string(id));
    }
    // A chat without a URI is deleted but not reported.
    if (!uri.empty()) removed.push_back(std::move(uri));
  }
  transaction.commit();
}

// Everything that can fail on a missing channel is read before the first field is written, so in
// that case the element stays as it was.
bool Chat::writeChannelFields(MasterDb& db, std::int64_t channelId, std::int64_t conversationId,
                              JsonWriter& element) try {
  const Channel channel(db, channelId);
  const bool isOwner = channel.isOwner(), isBlocked = channel.data.isBlocked;
  std::optional<bool> isEnabled;
  std::vector<Participant> active;
  if (Participant::loadAllActive(db, conversationId, active)) {
    // Being blocked overrides the rest. Otherwise an active participant is enough, and a reader's
    // chat is also enabled with nobody active if the channel lets him start one. With an empty
    // list and chats allowed, the reader gets true and the owner false.
    isEnabled = !isBlocked && (!active.empty() || (!isOwner && channel.canStartChat()));
    const auto text = [](bool value) { return value ? "true" : "false"; };
    YUL_LOG(6) << className << ": Computed isEnabled for channelId=" << channelId
               << " convId=" << conversationId << ": isOwner=" << text(isOwner)
               << " emptyParticipantList=" << text(active.empty())
               << " isEnabled=" << text(*isEnabled);
  } else {
    YUL_LOG(3) << className << ": Error retrieving active participants; assuming enabled";
  }
  element.add("channelUri", channel.uri.text())
      .add("isChannel", true)
      .add("isChannelOwner", isOwner)
      .addOptional("isEnabled", isEnabled);
  // Doesn't depend on isEnabled, so the reason is written even if the participants couldn't be
  // read.
  if (isBlocked) element.add("disableReason", "ChannelSubscriberBlocked");
  return isEnabled.has_value();
} catch (const yul::db::db_error& e) {
  YUL_LOG(3) << className << ": Error emitting channels fields for  channelId=" << channelId
             << " convId=" << conversationId << ": " << e.what()
             << "; not emitting any channels fields";
  return false;
}

}  // namespace kmx::channels::data
