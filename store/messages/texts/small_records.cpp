/*
 * Reads and writes four small kinds of record around messages: call events, conference
 * invitations, ephemeral data and likes of feed posts. Each kind that is loaded in several ways
 * has one shared select, whose columns its prv_read takes by position. Call events and invitations
 * belong to a conversation through a participant. When they are removed, the messages' references
 * to them are cleared first, and the caller's lists are filled only after the commit.
 */
#include "store/messages/texts/small_records.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

// The statement must contain @conversationId and yield a single column of ids. The list is emptied
// first and assigned as a whole, so after a failure it is empty rather than half filled.
bool loadIds(MasterDb& db, std::string_view record, Sql sql, std::int64_t conversationId,
             std::vector<std::int64_t>& ids) {
  ids.clear();
  const auto text = ": Error retrieving ids for conversationId=" + std::to_string(conversationId);
  return succeeds(record, text + ": ", [&] {
    ids = Query(db, sql).bind("@conversationId", conversationId).column<std::int64_t>();
  });
}

// Appends the id to the text, which therefore has to end where the number belongs.
void throwMissing(const char* text, std::int64_t id) { throw not_found(text + std::to_string(id)); }

}  // namespace

namespace {
// The table refers to a participant, and the join provides the user behind it. CallEvent::prv_read
// depends on the order of the columns.
constexpr Sql callSelect =
    "select E.CallEventId, E.EventType, E.CallType, E.Incoming, E.Secure, P.UserId, E.Message,"
    " E.Duration, E.Timestamp from CallEvents E"
    " join Participants P on P.ParticipantId = E.ParticipantId";
}

// Constructing the object also records the call: the row is written here and the id taken from it.
// The row keeps the participant's id while the object keeps the user's URI, so a reloaded event
// gets its user through the join.
CallEvent::CallEvent(MasterDb& db, const Participant& participant, EventType::type eventType,
                     CallType::type callType, bool incoming, bool secure,
                     const std::string& message, std::optional<std::int32_t> duration,
                     std::int64_t timestamp)
    : eventType(eventType),
      callType(callType),
      isIncoming(incoming),
      isSecure(secure),
      user(participant.user.uri()),
      message(message),
      duration(duration),
      timestamp(timestamp) {
  Query(db,
        "insert into CallEvents (EventType, CallType, Incoming, Secure, ParticipantId, Message,"
        " Duration, Timestamp) values (@eventType, @callType, @incoming, @secure, @participantId,"
        " @message, @duration, @timestamp)")
      .bind("@eventType", eventType)
      .bind("@callType", callType)
      .bind("@incoming", incoming)
      .bind("@secure", secure)
      .bind("@participantId", participant.id)
      .bind("@message", message)
      .bind("@duration", duration)
      .bind("@timestamp", timestamp)
      .run();
  // Has to follow the insert directly, since another insert on this connection would change the
  // value.
  id = db.database().lastInsertRowid();
}

void CallEvent::prv_read(Query& row) {
  std::int64_t userId;
  row >> id >> eventType >> callType >> isIncoming >> isSecure >> userId >> message >> duration >>
      timestamp;
  user = UserUri(userId);
}

// Only the id is taken from the JSON; everything else comes from the database. Throws not_found
// for an unknown id.
CallEvent::CallEvent(const ListRequest& request, const JsonReader& element) {
  const auto wanted = idMember(element);
  Query row(request.db, callSelect + " where E.CallEventId = @id");
  if (!row.bind("@id", wanted).next()) throwMissing("No CallEvent with id=", wanted);
  prv_read(row);
}

// Replaces the contents of the list. The select has no order by, so callers can't count on any
// order.
bool CallEvent::loadAll(const ListRequest& request, std::vector<CallEvent>& events) {
  events.clear();
  return succeeds("kmx::data::CallEvent", ": Error retrieving call events: ", [&] {
    Query rows(request.db, callSelect);
    db::forEachRow("kmx::data::CallEvent", rows, events,
                   [&] { events.emplace_back(CallEvent()).prv_read(rows); });
  });
}

bool CallEvent::idsOfConversation(MasterDb& db, std::int64_t conversationId,
                                  std::vector<std::int64_t>& ids) {
  // An event has no conversation of its own, so it is found through its participant.
  return loadIds(db, "kmx::data::CallEvent",
                 "select E.CallEventId from CallEvents E"
                 " join Participants P on P.ParticipantId = E.ParticipantId"
                 " where P.ConversationId = @conversationId",
                 conversationId, ids);
}

// Removes the events of all participants of a conversation. The ids are gathered first because the
// caller needs them after the rows are gone. If anything throws, the commit isn't reached and
// removed keeps its former contents.
bool CallEvent::removeOfConversation(MasterDb& db, std::int64_t conversationId,
                                     std::vector<std::int64_t>& removed) {
  return succeeds("kmx::data::CallEvent", ": Error removing call events: ", [&] {
    db::Transaction transaction(db);
    std::vector<std::int64_t> ids;
    // idsOfConversation reports an error by its result. Throwing here turns that into a failure of
    // the whole removal; otherwise an empty list would pass for a conversation without calls.
    if (!idsOfConversation(db, conversationId, ids)) throw not_found("no ids");
    // Comes before the deletes, so that no message refers to an event that no longer exists.
    Query(db,
          "update TextMessages set CallEventId = null"
          " where ConversationId = @conversationId and CallEventId is not null")
        .bind("@conversationId", conversationId)
        .run();
    for (const auto id : ids) {
      Query(db, "delete from CallEvents where CallEventId = @id").bind("@id", id).run();
    }
    transaction.commit();
    removed = std::move(ids);
  });
}

void CallEvent::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("eventType", nameOf(eventType))
      .add("callType", nameOf(callType))
      .add("incoming", isIncoming)
      .add("secure", isSecure)
      .add("userUri", user.text())
      .add("message", message)
      .addOptionalNumber("duration", duration)
      .add("timestamp", timestamp);
}

namespace {
// InvitorId is a participant, whereas InvitedUserId is a user, who need not take part in the
// conversation yet. The invitor's user and the conversation's URI both come from the joins.
constexpr Sql requestSelect =
    "select R.ConfInviteRequestId, R.InvitorId, C.UriId, P.UserId, R.InvitedUserId, R.State,"
    " R.Timestamp from ConfInviteRequests R join Participants P on P.ParticipantId = R.InvitorId"
    " join Conversations C on C.ConversationId = P.ConversationId";
}

void ConfInviteRequest::prv_read(Query& row) {
  std::optional<std::string> uriId;
  std::int64_t invitorUser, invitedUser;
  row >> id >> invitorId >> uriId >> invitorUser >> invitedUser >> state >> timestamp;
  // A conversation may have no URI id. The member conference then stays as it was constructed.
  if (uriId) conference = ConversationUri(*uriId);
  invitor = UserUri(invitorUser);
  invited = UserUri(invitedUser);
}

ConfInviteRequest::ConfInviteRequest(MasterDb& db, std::int64_t id) {
  Query row(db, requestSelect + " where R.ConfInviteRequestId = @id");
  if (!row.bind("@id", id).next()) throwMissing("ConfInviteRequest not found by id=", id);
  prv_read(row);
}

ConfInviteRequest::ConfInviteRequest(const ListRequest& request, const JsonReader& element)
    : ConfInviteRequest(request.db, idMember(element)) {}

// Inserts a pending request and then reads it back through requestSelect, because the conference's
// URI is known only from the join.
ConfInviteRequest ConfInviteRequest::create(MasterDb& db, const Participant& invitor,
                                            const User& invited) {
  Query(db,
        "insert into ConfInviteRequests (InvitorId, InvitedUserId, State, Timestamp)"
        " values (@invitorId, @userId, @state, @timestamp)")
      .bind("@invitorId", invitor.id)
      .bind("@userId", invited.id)
      .bind("@state", State::Pending)
      .bind("@timestamp", now())
      .run();
  return ConfInviteRequest(db, db.database().lastInsertRowid());
}

// A request can be answered once. It must be Pending, so a second call throws db_error whatever
// the first answer was. Only the state is written; Timestamp remains the time of the invitation.
ConfInviteRequest ConfInviteRequest::answer(MasterDb& db, std::int64_t id, bool allow) {
  ConfInviteRequest request(db, id);
  if (request.state != State::Pending) throw yul::db::db_error("The request is answered already");
  request.state = allow ? State::Accepted : State::Denied;
  Query(db, "update ConfInviteRequests set State = @state where ConfInviteRequestId = @id")
      .bind("@state", request.state)
      .bind("@id", id)
      .run();
  return request;
}

bool ConfInviteRequest::loadAll(const ListRequest& request,
                                std::vector<ConfInviteRequest>& requests) {
  requests.clear();
  return succeeds("kmx::data::ConfInviteRequest", ": Error retrieving requests: ", [&] {
    // Sorted by id, so the requests come in the order of their ids, whatever their timestamps say.
    Query rows(request.db, requestSelect + " order by R.ConfInviteRequestId");
    db::forEachRow("kmx::data::ConfInviteRequest", rows, requests,
                   [&] { requests.emplace_back(ConfInviteRequest()).prv_read(rows); });
  });
}

// Answers true only after the commit. False can mean that there was no such request or that an
// error occurred. removedUser may be null; if it is given, it is written only on success, and it
// is empty when the invited user stays.
bool ConfInviteRequest::remove(MasterDb& db, std::int64_t id,
                               std::optional<RemovedUser>* removedUser) {
  bool removed = false;
  const auto text = ": Error removing ConfInviteRequest id=" + std::to_string(id) + ": ";
  succeeds("kmx::data::ConfInviteRequest", text, [&] {
    db::Transaction transaction(db);
    std::optional<std::int64_t> userId;
    {
      Query row(db, "select InvitedUserId from ConfInviteRequests where ConfInviteRequestId = @id");
      // Leaves the lambda, not the function: removed stays false and nothing has been changed.
      if (!row.bind("@id", id).next()) return;
      // The user has to be read now, since the row that names him is deleted below. The block ends
      // the query before the writes begin.
      row >> userId;
    }
    Query(db, "update TextMessages set ConfInviteRequestId = null where ConfInviteRequestId = @id")
        .bind("@id", id)
        .run();
    Query(db, "delete from ConfInviteRequests where ConfInviteRequestId = @id")
        .bind("@id", id)
        .run();
    // Must come after the delete. Before it, the request itself would still refer to the user.
    const auto unreferenced = User::removeIfUnreferenced(db, *userId);
    transaction.commit();
    if (removedUser) *removedUser = unreferenced;
    removed = true;
  });
  return removed;
}

bool ConfInviteRequest::idsOfConversation(MasterDb& db, std::int64_t conversationId,
                                          std::vector<std::int64_t>& ids) {
  // The conversation is that of the invitor, as the request holds no other link to one.
  return loadIds(db, "kmx::data::ConfInviteRequest",
                 "select R.ConfInviteRequestId from ConfInviteRequests R"
                 " join Participants P on P.ParticipantId = R.InvitorId"
                 " where P.ConversationId = @conversationId",
                 conversationId, ids);
}

// Removes the requests one by one through remove, so that each invited user is checked as well. On
// success removed is replaced, whereas removedUsers is added to, so a caller can collect users
// over several calls.
bool ConfInviteRequest::removeOfConversation(MasterDb& db, std::int64_t conversationId,
                                             std::vector<std::int64_t>& removed,
                                             std::vector<RemovedUser>& removedUsers) {
  return succeeds("kmx::data::ConfInviteRequest", ": Error removing requests: ", [&] {
    db::Transaction transaction(db);
    std::vector<std::int64_t> ids;
    std::vector<RemovedUser> users;
    if (!idsOfConversation(db, conversationId, ids)) throw not_found("no ids");
    for (const auto id : ids) {
      std::optional<RemovedUser> user;
      // One failure ends the whole removal. If the second of three requests can't be removed, the
      // outer commit isn't reached and both of the caller's lists stay as they were.
      if (!remove(db, id, &user)) throw not_found("request id=" + std::to_string(id));
      if (user) users.push_back(*user);
    }
    transaction.commit();
    removed = std::move(ids);
    removedUsers.insert(removedUsers.end(), users.begin(), users.end());
  });
}

void ConfInviteRequest::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("conferenceUri", conference.text())
      .add("invitor", invitor.text())
      .add("invitee", invited.text())
      .add("status", nameOf(state))
      .add("timestamp", timestamp);
}

namespace {
// EphemeralMetaData::prv_read takes the columns in this order.
constexpr Sql ephemeralSelect =
    "select EphemeralMetaDataId, TextMessageId, Token, ViewTime, Viewed, Screenshot, Hidden"
    " from EphemeralMetaData";
}

// Writes the row at once, with all three marks off, and takes its id. The message's own column
// EphemeralMetaDataId isn't set here, although recipient states are found through it.
EphemeralMetaData::EphemeralMetaData(MasterDb& db, std::int64_t messageId, const std::string& token,
                                     std::int32_t viewTime)
    : messageId(messageId), token(token), viewTime(viewTime) {
  Query(db,
        "insert into EphemeralMetaData (TextMessageId, Token, ViewTime, Viewed, Screenshot, Hidden)"
        " values (@messageId, @token, @viewTime, 0, 0, 0)")
      .bind("@messageId", messageId)
      .bind("@token", token)
      .bind("@viewTime", viewTime)
      .run();
  id = db.database().lastInsertRowid();
}

void EphemeralMetaData::prv_read(Query& row) {
  row >> id >> messageId >> token >> viewTime >> isViewed >> hasScreenshot >> isHidden;
}

// Delegates to loadById, so an unknown id throws not_found here too.
EphemeralMetaData::EphemeralMetaData(const ListRequest& request, const JsonReader& element)
    : EphemeralMetaData(loadById(request.db, idMember(element))) {}

EphemeralMetaData EphemeralMetaData::loadById(MasterDb& db, std::int64_t id) {
  Query row(db, ephemeralSelect + " where EphemeralMetaDataId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("EphemeralMetaData id=" + std::to_string(id) + " does not exist");
  }
  EphemeralMetaData data;
  data.prv_read(row);
  return data;
}

EphemeralMetaData EphemeralMetaData::loadByToken(MasterDb& db, const std::string& token) {
  Query row(db, ephemeralSelect + " where Token = @token");
  if (!row.bind("@token", token).next()) {
    // The text leaves out the token that was looked for, because error texts may end up in a log.
    throw not_found("EphemeralMetaData token=*sensitive* does not exist");
  }
  EphemeralMetaData data;
  data.prv_read(row);
  return data;
}

std::string EphemeralMetaData::generateToken(const yul::crypto::KpCrypto& crypto) {
  return randomText(crypto, 64);
}

// Viewed and screenshot can only be switched on, while hidden can go either way. A call with
// viewed false and hidden false leaves an image that was viewed as viewed and shows it again. The
// row is written first and the members follow, so after an exception the object is unchanged.
void EphemeralMetaData::update(MasterDb& db, std::optional<bool> viewed, std::optional<bool> hidden,
                               std::optional<bool> screenshot) {
  // Turns false into no value, so that a request can't take back that something was viewed or
  // captured. With true the value passes through.
  const auto onlyOn = [](std::optional<bool> value) {
    return value.value_or(false) ? value : std::nullopt;
  };
  if (db::Update(db, "EphemeralMetaData")
          .set("Viewed", onlyOn(viewed))
          .set("Screenshot", onlyOn(screenshot))
          .set("Hidden", hidden)
          .where("EphemeralMetaDataId", id)
          .run() != 1) {
    throw yul::db::db_error("EmphemeralMetaData not found for id=" + std::to_string(id));
  }
  // These three lines repeat for the members what was written to the row: the first two can only
  // gain true, and a missing hidden keeps the old value.
  isViewed |= viewed.value_or(false);
  hasScreenshot |= screenshot.value_or(false);
  isHidden = hidden.value_or(isHidden);
}

// The token and the message's id are left out of the JSON.
void EphemeralMetaData::toJson(JsonWriter& element) const {
  element.add("id", id)
      .addNumber("viewTime", viewTime)
      .add("viewed", isViewed)
      .add("screenshot", hasScreenshot)
      .add("hidden", isHidden);
}

// Needs recentUpdateId or newest in the criteria, or both. With the first, only likes of that post
// are read, otherwise those of all posts, and in both cases the latest come first.
bool FeedLike::loadMatching(const ListRequest& request, std::vector<FeedLike>& likes) {
  likes.clear();
  const auto updateId = request.criteria
                            ? request.criteria->getOptionalInt64FromString("recentUpdateId")
                            : std::nullopt;
  const auto newest =
      request.criteria ? request.criteria->getOptionalUint32("newest") : std::nullopt;
  if (!updateId && !newest) {
    // Thrown outside of succeeds, so a bad request reaches the caller as an exception and not as
    // the answer false.
    throw yul::json::parser::exception("criteria may not be empty");
  }
  return succeeds("kmx::data::FeedLike", ": Error retrieving likes: ", [&] {
    Query rows(request.db,
               updateId ? Sql("select RecentUpdateId, UserId, Timestamp from FeedsLikes"
                              " where RecentUpdateId = @id order by Timestamp desc limit @limit")
                        : Sql("select RecentUpdateId, UserId, Timestamp from FeedsLikes"
                              " order by Timestamp desc limit @limit"));
    // Only the first of the two statements has @id, so it is bound under the same condition that
    // chose the statement.
    if (updateId) rows.bind("@id", *updateId);
    // At most 1000 likes are read. A newest of 50 gives 50, one of 5000 gives 1000, and so does a
    // request that names only the post.
    rows.bind("@limit", std::min(newest.value_or(1000), 1000u));
    while (rows.next()) {
      auto& like = likes.emplace_back();
      std::int64_t userId;
      rows >> like.recentUpdateId >> userId >> like.timestamp;
      like.user = UserUri(userId);
    }
  });
}

void FeedLike::toJson(JsonWriter& element) const {
  element.add("recentUpdateId", recentUpdateId)
      .add("userUri", user.text())
      .add("timestamp", timestamp);
}

}  // namespace kmx::data
