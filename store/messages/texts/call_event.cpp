/*
 * Stores calls as rows of CallEvents and reads them back for lists, single lookups and JSON. A row
 * refers to a participant rather than to a user or conversation, so both are found through a join
 * with Participants. Reads go through one select text and one reading method, which have to agree
 * on the columns. Removing a conversation's calls also clears the references that its messages
 * hold to them.
 */
#include "store/messages/texts/call_event.h"

#include "runtime/json/writer.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::CallEvent";
// The inner join leaves out an event whose participant row is gone. New columns have to be added
// here and in prv_read at the same position.
constexpr Sql callSelect =
    "select E.CallEventId, E.EventType, E.CallType, E.Incoming, E.Secure, P.UserId, E.Message,"
    " E.Duration, E.Timestamp from CallEvents E"
    " join Participants P on P.ParticipantId = E.ParticipantId";

}  // namespace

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
  // Must follow the insert directly, because another insert on this connection would replace the
  // value.
  id = db.database().lastInsertRowid();
}

void CallEvent::prv_read(Query& row) {
  std::int64_t userId;
  // Values are taken by position, in the order of callSelect.
  row >> id >> eventType >> callType >> isIncoming >> isSecure >> userId >> message >> duration >>
      timestamp;
  user = UserUri(userId);
}

CallEvent::CallEvent(const ListRequest& request, const JsonReader& element) {
  const auto wanted = idMember(element);
  Query row(request.db, callSelect + " where E.CallEventId = @id");
  if (!row.bind("@id", wanted).next()) {
    throw not_found("No CallEvent with id=" + std::to_string(wanted));
  }
  prv_read(row);
}

bool CallEvent::loadAll(const ListRequest& request, std::vector<CallEvent>& events) {
  // Happens before the query, so the old content is gone even if loading fails.
  events.clear();
  return succeeds(className, ": Error retrieving call events: ", [&] {
    Query rows(request.db, callSelect);
    // The default constructor is private and the vector couldn't call it, so an empty event is
    // made here, moved in and then filled from the current row.
    db::forEachRow(className, rows, events,
                   [&] { events.emplace_back(CallEvent()).prv_read(rows); });
  });
}

bool CallEvent::idsOfConversation(MasterDb& db, std::int64_t conversationId,
                                  std::vector<std::int64_t>& ids) {
  return db::loadIdsOfConversation(className, db,
                                   "select E.CallEventId from CallEvents E"
                                   " join Participants P on P.ParticipantId = E.ParticipantId"
                                   " where P.ConversationId = @conversationId",
                                   conversationId, ids);
}

bool CallEvent::removeOfConversation(MasterDb& db, std::int64_t conversationId,
                                     std::vector<std::int64_t>& removed) {
  return succeeds(className, ": Error removing call events: ", [&] {
    db::Transaction transaction(db);
    std::vector<std::int64_t> ids;
    // The loader reports failure through its result. Throwing turns that into a failure of the
    // whole removal, before a row has been changed.
    if (!idsOfConversation(db, conversationId, ids)) throw not_found("no ids");
    // The messages let go of their events before these are deleted, so no reference to a missing
    // row is left behind.
    Query(db,
          "update TextMessages set CallEventId = null"
          " where ConversationId = @conversationId and CallEventId is not null")
        .bind("@conversationId", conversationId)
        .run();
    for (const auto id : ids) {
      Query(db, "delete from CallEvents where CallEventId = @id").bind("@id", id).run();
    }
    transaction.commit();
    // Comes after the commit, so the caller's list is replaced only when the rows are really gone,
    // and keeps its old content otherwise.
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

}  // namespace kmx::data
