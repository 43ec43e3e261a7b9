/*
 * Loads, creates and updates the rows that tie users to conversations. The loading functions that
 * return participants extend one select, whose columns are read in two steps: the ids, with which
 * the user is loaded, and then the rest. Adding a member goes through a single find-or-create step
 * that keeps an existing row and changes at most its state. User 0 is the local user; the list
 * functions leave him out, while lookups of a single participant can return him. Addresses for
 * sending have a query of their own, as they need columns of Users.
 */
#include "store/messages/conversations/participant.h"

#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::Participant";

// The column order is fixed by prv_load, which takes the first two, and prv_read, which takes the
// others. A new column has to be added in both places.
constexpr Sql baseSelect =
    "select P.ParticipantId, P.UserId, P.ConversationId, C.UriId, P.State, P.IsInitial, P.Timestamp"
    " from Participants P join Conversations C on C.ConversationId = P.ConversationId";

constexpr Sql byConversationAndUser = " where P.ConversationId = @convId and P.UserId = @userId";

}  // namespace

// Reads what follows the two ids of the row.
void Participant::prv_read(Query& row) {
  // Null for a hidden chat. The URI that the record had before is then left alone.
  std::optional<std::string> uriId;
  row >> conversationId >> uriId >> state >> isInitial >> timestamp;
  // Taken from the stored state, before setState may change it, so a caller can tell who has just
  // left or come back.
  wasActive = state == State::Active;
  if (uriId) conversationUri = ConversationUri(*uriId);
  YUL_LOG(6) << *this << ": Loaded existing participant.";
}

// The user has to exist before the participant can be constructed, so the ids are taken first and
// prv_read goes on from the third column.
Participant Participant::prv_load(MasterDb& db, Query& row) {
  std::int64_t id, userId;
  row >> id >> userId;
  Participant participant{User(db, userId)};
  participant.id = id;
  participant.prv_read(row);
  return participant;
}

// Expects user, conversationId, state, timestamp and isInitial to be set. If a row exists, its
// timestamp and isInitial replace the given ones; the state asked for wins over the stored one.
void Participant::prv_findOrCreate(MasterDb& db) {
  YUL_LOG(6) << className << ": Constructing participant by " << user;
  YUL_LOG(6) << className
             << ": Looking for existing participant by conversationId=" << conversationId << " and "
             << user;
  // prv_read overwrites state. For an active member who is to leave, it makes state and wasActive
  // active, and setState then writes the wish kept here.
  const auto desired = state;
  {
    Query row(db, baseSelect + byConversationAndUser);
    if (row.bind("@convId", conversationId).bind("@userId", user.id).next()) {
      // Read just to move past the column; the user is known already.
      std::int64_t userId;
      row >> id >> userId;
      prv_read(row);
      setState(db, desired);
      return;
    }
  }
  isNew = true;
  YUL_LOG(6) << className << ": Adding new participant for conversationId=" << conversationId
             << " and " << user;
  // Counted after the lookup, so a known member can be updated in a full conversation. Those who
  // have left and the local user count too: with a limit of 3 and 3 rows, a fourth is refused.
  const auto members = Query(db, "select count(*) from Participants where ConversationId = @id")
                           .bind("@id", conversationId)
                           .value<std::uint64_t>();
  if (members >= db.config().maxParticipants) {
    throw yul::db::db_error("Max participants limit reached");
  }
  YUL_LOG(6) << className << ": Creating new participant for conversationId=" << conversationId
             << " and " << user;
  Query(db,
        "insert into Participants (ConversationId, UserId, State, IsInitial, Timestamp)"
        " values (@convId, @userId, @state, @isInitial, @timestamp)")
      .bind("@convId", conversationId)
      .bind("@userId", user.id)
      .bind("@state", state)
      .bind("@isInitial", isInitial)
      .bind("@timestamp", timestamp)
      .run();
  // Has to be read before another insert on this connection changes it.
  id = db.database().lastInsertRowid();
  YUL_LOG(6) << *this << ": Created new participant for " << user;
}

Participant Participant::addOrUpdate(MasterDb& db, const Conversation& conversation,
                                     const User& user, State::type state) {
  YUL_LOG(6) << className << ": Adding/updating participant for " << user << " in " << conversation
             << " with state=" << state;
  // The user is loaded afresh by id, not copied from the argument.
  Participant participant{User(db, user.id)};
  participant.conversationId = conversation.id;
  participant.conversationUri = conversation.uri;
  participant.timestamp = now();
  participant.state = state;
  // True just when the conversation is known to be another's. If the owner is unknown, value_or
  // gives true and the result is false.
  participant.isInitial = !conversation.isOwnedByLocalUser.value_or(true);
  participant.prv_findOrCreate(db);
  return participant;
}

// Sets no state, so the record's default is what a new row gets, and an existing row is brought to
// it.
Participant Participant::addOrUpdateLocalUser(MasterDb& db, const Conversation& conversation) {
  YUL_LOG(6) << className << ": Adding/updating local user's participant for " << conversation;
  Participant participant{User(db, 0)};
  participant.conversationId = conversation.id;
  participant.conversationUri = conversation.uri;
  participant.timestamp = now();
  // Holds for a new row; if there is one already, prv_read replaces this with what the stored
  // state says.
  participant.wasActive = true;
  participant.prv_findOrCreate(db);
  return participant;
}

// Doesn't filter, so participants of hidden chats and the local user can be found. A missing row
// is a plain db_error here, not the not_found of the other lookups.
Participant Participant::loadById(MasterDb& db, std::int64_t id) {
  YUL_LOG(6) << className << ": Looking up participant by id=" << id;
  Query row(db, baseSelect + " where P.ParticipantId = @id");
  if (!row.bind("@id", id).next()) {
    throw yul::db::db_error("No participant found for id=" + std::to_string(id));
  }
  return prv_load(db, row);
}

Participant Participant::loadByConversationAndUser(MasterDb& db, const Conversation& conversation,
                                                   const User& user) {
  YUL_LOG(6) << className << ": Looking up participant by conversationId=" << conversation.id
             << " and " << user;
  // Matches by id, so it works for a hidden chat as well.
  Query row(db, baseSelect + byConversationAndUser);
  if (!row.bind("@convId", conversation.id).bind("@userId", user.id).next()) {
    throw not_found("No participant found for user in conversation id=" +
                    std::to_string(conversation.id));
  }
  return prv_load(db, row);
}

Participant Participant::prv_find(const ListRequest& request, const JsonReader& element) {
  YUL_LOG(6) << className << ": Looking up existing participant by JSON object";
  const auto conversation = element.get("conversationUri").as<ConversationUri>();
  const auto member = element.get("userUri").as<UserUri>();
  // Goes by the URI, which is null for a hidden chat, so members of such chats aren't found from
  // the interface.
  Query row(request.db, baseSelect + " where C.UriId = @convUriId and P.UserId = @userId");
  if (!row.bind("@convUriId", conversation.value()).bind("@userId", member.value()).next()) {
    throw not_found("No participant found for user " + member.text() + " in conversation " +
                    conversation.text());
  }
  return prv_load(request.db, row);
}

Participant::Participant(const ListRequest& request, const JsonReader& element)
    : Participant(prv_find(request, element)) {}

// Adds to what the list holds. Callers that want a fresh list must clear it first, as
// loadAllActive does.
void Participant::prv_append(MasterDb& db, Query& rows, std::vector<Participant>& participants) {
  db::forEachRow(className, rows, participants,
                 [&] { participants.push_back(prv_load(db, rows)); });
}

bool Participant::loadAll(const ListRequest& request, std::vector<Participant>& participants) {
  return succeeds(className, ": Error retrieving participants: ", [&] {
    Query rows(request.db, baseSelect + " where P.UserId != 0 and C.UriId is not null");
    prv_append(request.db, rows, participants);
  });
}

// Takes members in whatever state, and also those of a hidden chat, unlike loadAll.
bool Participant::loadByConversation(MasterDb& db, std::int64_t conversationId,
                                     std::vector<Participant>& participants) {
  const auto text =
      ": Error retrieving participants for conversationId=" + std::to_string(conversationId) + ": ";
  return succeeds(className, text, [&] {
    Query rows(db, baseSelect + " where P.ConversationId = @convId and P.UserId != 0");
    prv_append(db, rows.bind("@convId", conversationId), participants);
  });
}

// Without a conversationUri among the criteria, the members of all visible chats are listed. A URI
// that no chat has gives an empty list and true.
bool Participant::loadMatching(const ListRequest& request, std::vector<Participant>& participants) {
  std::optional<ConversationUri> uri;
  if (const auto text = request.criteria ? request.criteria->getOptionalString("conversationUri")
                                         : std::nullopt) {
    // Parsed outside succeeds, so that bad input reaches the caller as a parser exception instead
    // of a mere false.
    try {
      uri = ConversationUri::parse(*text);
    } catch (const protocol::invalid_uri& e) {
      throw yul::json::parser::exception("invalid conversationUri; " + std::string(e.what()));
    }
  }
  return succeeds(className, ": Error retrieving participants: ", [&] {
    // A condition that allows for null would never use the column's index.
    Query rows(request.db, baseSelect + (uri ? Sql(" where C.UriId = @uriId and P.UserId != 0"
                                                   " order by P.ParticipantId")
                                             : Sql(" where P.UserId != 0 and C.UriId is not null"
                                                   " order by P.ParticipantId")));
    // Bound just when the statement has this parameter; the other variant doesn't contain it.
    if (uri) rows.bind("@uriId", uri->value());
    prv_append(request.db, rows, participants);
  });
}

// Picks the active members whom the message hasn't reached yet. A messageState narrows this to one
// state, and none means any. As delivered and read are ruled out first, asking for either gives
// nothing. The list isn't cleared.
bool Participant::loadResendable(MasterDb& db, std::int64_t messageId,
                                 std::optional<std::int32_t> messageState,
                                 std::vector<Participant>& participants) {
  using MessageState = TextMessage::State;
  YUL_LOG(6) << className << ": Loading resendable participants for messageId=" << messageId
             << " state="
             << (messageState ? nameOf(static_cast<MessageState::type>(*messageState)) : "any");
  return succeeds([&] {
    Query rows(db, baseSelect +
                       " join RecipientStates R on R.ParticipantId = P.ParticipantId"
                       " where R.TextMessageId = @messageId and R.State not in (@delivered, @read)"
                       " and (@state is null or R.State = @state) and P.State = @active"
                       " and P.UserId != 0 order by P.ParticipantId");
    rows.bind("@messageId", messageId)
        .bind("@delivered", MessageState::Delivered)
        .bind("@read", MessageState::Read)
        .bind("@state", messageState)
        .bind("@active", State::Active);
    prv_append(db, rows, participants);
  });
}

bool Participant::loadAllActive(MasterDb& db, std::int64_t conversationId,
                                std::vector<Participant>& participants) {
  YUL_LOG(6) << className
             << ": Loading all active participants for conversationId=" << conversationId;
  // Cleared before the query, so after a failure no members of an earlier conversation remain.
  participants.clear();
  return succeeds([&] {
    Query rows(db, baseSelect +
                       " where P.ConversationId = @convId and P.UserId != 0"
                       " and P.State = @state order by P.ParticipantId");
    rows.bind("@convId", conversationId).bind("@state", State::Active);
    prv_append(db, rows, participants);
  });
}

bool Participant::loadAddresses(MasterDb& db, std::int64_t conversationId,
                                std::vector<yul::yul_im::RecipientAddress>& addresses,
                                const std::optional<Pin>& omit) {
  addresses.clear();
  return succeeds(className, ": Error retrieving participant addresses: ", [&] {
    // Users without a pin can't be addressed and are left out. With no pin to omit, the null test
    // lets everyone else through; otherwise the pin is turned into a user id and compared with the
    // members'.
    Query rows(db,
               "select U.Pin, U.RegIdIdent from Participants P join Users U on U.UserId = P.UserId"
               " where P.ConversationId = @convId and P.UserId != 0 and P.State = @state"
               " and U.Pin is not null and (@omitPin is null"
               " or P.UserId != (select UserId from Users where Pin = @omitPin))"
               " order by P.ParticipantId");
    rows.bind("@convId", conversationId).bind("@state", State::Active).bind("@omitPin", omit);
    while (rows.next()) {
      Pin pin;
      // May be null in the row; the address is then made with an empty optional.
      std::optional<std::int64_t> registrationId;
      rows >> pin >> registrationId;
      addresses.emplace_back(pin.text(), registrationId);
    }
  });
}

// Needs the id of a stored row. An equal value costs no write and leaves stateChanged as it is.
// The record changes after the update, so if that throws, the record still agrees with the
// database.
void Participant::setState(MasterDb& db, State::type value) {
  if (value == state) return;
  Query(db, "update Participants set State = @state where ParticipantId = @id")
      .bind("@state", value)
      .bind("@id", id)
      .run();
  state = value;
  stateChanged = true;
}

// Names the participant by the same two URIs by which prv_find looks one up. The row's id and the
// timestamp stay inside.
void Participant::toJson(JsonWriter& element) const {
  element.add("conversationUri", conversationUri.text())
      .add("userUri", user.uri().text())
      .add("state", nameOf(state))
      .add("isInitial", isInitial);
}

// Shows state beside wasActive, so a log line tells whether a member has just changed sides.
std::ostream& operator<<(std::ostream& out, const Participant& participant) {
  return out << className << "[id=" << participant.id << " convId=" << participant.conversationId
             << " convUri=" << participant.conversationUri << ' ' << participant.user
             << " state=" << participant.state
             << " wasActive=" << (participant.wasActive ? "true" : "false")
             << " initial=" << (participant.isInitial ? "true" : "false") << ']';
}

}  // namespace kmx::data
