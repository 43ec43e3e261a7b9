// How conversations come into being.

#include "runtime/log/log.h"
#include "runtime/os/random.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/conversations/private_chat_stopped_cache.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::Conversation";
constexpr std::string_view privatePrefix = "PRV:";

bool uriExists(MasterDb& db, const ConversationUri& uri) {
  return Query(db, "select 1 from Conversations where UriId = @uriId")
      .bind("@uriId", uri.value())
      .next();
}

}  // namespace

void Conversation::checkLimit() const {
  const auto visible =
      Query(*db_, "select count(*) from Conversations where UriId not null").value<std::int64_t>();
  if (visible >= db_->config().maxConversations) {
    throw yul::db::db_error("Max conversations limit reached");
  }
}

void Conversation::assignFreshUri() {
  do {
    std::string value;
    yul::random::appendFromAlphabet(value, 16, yul::random::generator(), "0123456789abcdef");
    uri = ConversationUri(value);
  } while (uriExists(*db_, uri));
}

bool Conversation::isPrivateExternalId(const std::string& externalId) {
  return externalId.starts_with(privatePrefix);
}

void Conversation::assignFreshExternalId() {
  for (int attempt = 0; attempt < 10; ++attempt) {
    std::string value(has(Private) ? privatePrefix : "");
    yul::random::appendChars(value, 8, yul::random::generator(), 'A', 'Z');
    if (!Query(*db_,
               "select 1 from Conversations where ExternalId = @id"
               " union all select 1 from BlockedConversations where ExternalId = @id")
             .bind("@id", value)
             .next()) {
      externalId = value;
      return;
    }
  }
  throw yul::db::db_error("Failed to generate not-in-use ExternalId");
}

void Conversation::reloadParticipants() {
  added->clear();
  if (!Participant::loadByConversation(*db_, id, *added)) {
    throw yul::db::db_error("Unable to load participants for conversation");
  }
}

void Conversation::findOrCreate(User& party, const db::SqlText& byParty,
                                const std::optional<ConversationUri>& requested,
                                std::optional<ConversationUri>* previous,
                                std::unique_ptr<Participant>* participant) {
  if (party.id == 0) throw not_found("The local user has no chat with himself");
  db::Transaction transaction(*db_);
  // Among the party's chats only: the URI of somebody else's is refused when it is stored.
  const auto find = [&] {
    Query row(*db_, byParty + " order by C.UriId = @uriId desc, C.UriId is null limit 1");
    return load(row.bind("@userId", party.id)
                    .bind("@uriId", requested ? std::optional(requested->value()) : std::nullopt));
  };

  if (find()) {
    if (isHidden()) {
      checkLimit();
      requested ? void(uri = *requested) : assignFreshUri();
      assignFreshExternalId();
      isShownAgain = isAdded = externalIdChanged = true;
      save();
    } else if (requested && uri != *requested) {
      if (previous) *previous = uri;
      uri = *requested;
      isAdded = true;
      save();
    }
  } else {
    checkLimit();
    requested ? void(uri = *requested) : assignFreshUri();
    assignFreshExternalId();
    insert();
  }

  const auto local = Participant::addOrUpdateLocalUser(*db_, *this);
  auto member = addActive(party);
  if (isNew) {
    ownerId = invitorId = local.id;
    isOwnedByLocalUser = true;
    save();
    protectFor(party);
  }
  if (isShownAgain) reloadParticipants();
  if (participant) *participant = std::make_unique<Participant>(std::move(member));
  transaction.commit();
}

Conversation::Conversation(MasterDb& db, User& party,
                           const std::optional<ConversationUri>& requested,
                           std::optional<ConversationUri>* previous,
                           std::unique_ptr<Participant>* participant)
    : Conversation(db) {
  findOrCreate(party, baseSelect + contactChatOfUser, requested, previous, participant);
}

Conversation Conversation::requestPrivate(MasterDb& db, User& invitee, const ConversationUri& uri) {
  if (!invitee.contactId) {
    throw yul::db::db_error(
        "Refusing to create private contact chat when remote party isn't a KMX Contact");
  }
  db::Transaction transaction(db);
  if (uriExists(db, uri)) {
    throw yul::db::db_error("Refusing to create private contact chat when URI already exists");
  }
  Conversation conversation(db);
  conversation.flags = Private;
  conversation.privateState = PrivateState::Requested;
  conversation.uri = uri;
  conversation.checkLimit();
  conversation.assignFreshExternalId();
  conversation.insert();
  conversation.ownerId = Participant::addOrUpdateLocalUser(db, conversation).id;
  conversation.isOwnedByLocalUser = true;
  conversation.addParticipant(invitee, Participant::State::Active);
  conversation.save();
  conversation.protectFor(invitee);
  transaction.commit();
  return conversation;
}

Conversation Conversation::receivePrivate(MasterDb& db, User& sender,
                                          const std::string& externalId) {
  if (!isPrivateExternalId(externalId)) throw private_chat_unknown();
  db::Transaction transaction(db);
  if (isBlocked(db, externalId)) throw blocked();
  Conversation conversation(db);
  conversation.flags = Private;
  conversation.privateState = PrivateState::Requested;
  conversation.externalId = externalId;
  conversation.checkLimit();
  conversation.assignFreshUri();
  conversation.insert();
  Participant::addOrUpdateLocalUser(db, conversation);
  const auto peer = conversation.addParticipant(sender, Participant::State::Active);
  conversation.ownerId = peer.get().id;
  conversation.isOwnedByLocalUser = false;
  conversation.save();
  conversation.protectFor(sender);
  transaction.commit();
  return conversation;
}

Conversation Conversation::createConference(MasterDb& db, const std::string& externalId,
                                            User& invitor, User* owner,
                                            ParticipantRef& participant) {
  if (isPrivateExternalId(externalId)) throw private_chat_unknown();
  if (externalId.empty()) {
    throw yul::db::db_error("Refusing to create conference with empty externalId");
  }
  db::Transaction transaction(db);
  if (isBlocked(db, externalId)) throw blocked();
  Conversation conversation(db);
  conversation.flags = Conference;
  conversation.externalId = externalId;
  conversation.checkLimit();
  conversation.assignFreshUri();
  conversation.insert();

  const auto local = Participant::addOrUpdateLocalUser(db, conversation);
  if (invitor.id != 0) {
    participant = conversation.addParticipant(invitor, Participant::State::Active);
    if (participant) conversation.invitorId = participant.get().id;
  }
  if (owner) {
    if (owner->id == 0) {
      conversation.ownerId = local.id;
    } else {
      conversation.ownerId = conversation.addActive(*owner).id;
      conversation.flags |= Restricted;
    }
    conversation.isOwnedByLocalUser = owner->id == 0;
  }
  conversation.save();
  transaction.commit();
  return conversation;
}

Conversation Conversation::createOwnConference(MasterDb& db, const ConversationUri& uri) {
  if (uri.empty()) throw yul::db::db_error("Can't create conference with empty URI");
  db::Transaction transaction(db);
  Conversation conversation(db);
  conversation.flags = Conference;
  conversation.uri = uri;
  conversation.checkLimit();
  conversation.assignFreshExternalId();
  conversation.insert();
  conversation.ownerId = Participant::addOrUpdateLocalUser(db, conversation).id;
  conversation.isOwnedByLocalUser = true;
  conversation.save();
  transaction.commit();
  return conversation;
}

Conversation Conversation::getOrCreateContactChat(MasterDb& db, User& user,
                                                  const std::optional<std::string>& externalId,
                                                  std::unique_ptr<Participant>& party,
                                                  bool allowNonContact) {
  db::Transaction transaction(db);
  const auto finish = [&](Conversation conversation) {
    party = std::make_unique<Participant>(
        Participant::loadByConversationAndUser(db, conversation, user));
    transaction.commit();
    return conversation;
  };

  if (externalId && isPrivateExternalId(*externalId)) {
    Conversation conversation(db);
    Query row(db, baseSelect +
                      " join Participants P on P.ConversationId = C.ConversationId"
                      " where C.ExternalId = @externalId and P.UserId = @userId"
                      " and C.Flags & 16");
    if (!conversation.load(row.bind("@externalId", *externalId).bind("@userId", user.id))) {
      throw private_chat_unknown();
    }
    return finish(std::move(conversation));
  }
  if (externalId && isBlocked(db, *externalId)) throw blocked();

  if (!user.contactId && !allowNonContact &&
      !Query(db, baseSelect + contactChatOfUser).bind("@userId", user.id).next()) {
    throw not_a_contact();
  }

  Conversation conversation(db);
  conversation.findOrCreate(user, baseSelect + contactChatOfUser, std::nullopt, nullptr, &party);
  // Where the user has left a conference, a member may not have heard of it.
  if (externalId && !externalId->empty() && *externalId != conversation.externalId &&
      !PrivateChatStoppedCache::contains(db, *externalId)) {
    YUL_LOG(5) << className << ": Remote party changed externalId; old=" << conversation.externalId
               << "; new=" << *externalId;
    conversation.externalId = *externalId;
    conversation.externalIdChanged = true;
    conversation.isChanged |= !conversation.isAdded;
    conversation.save();
  }
  transaction.commit();
  return conversation;
}

}  // namespace kmx::data
