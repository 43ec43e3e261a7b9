/*
 * Keeps requests to bring a user into a conference as rows of ConfInviteRequests. create() writes
 * a pending row, answer() settles it, and records are filled by prv_read() from one shared select
 * that also looks up the conversation and the invitor's user. Removal runs in a transaction,
 * because messages that refer to the request and an invited user left without references are
 * handled along with it. The bool functions run their work inside succeeds(), and results go to
 * the caller's variables only after the commit.
 */
#include "store/messages/conversations/conf_invite_request.h"

#include "runtime/json/writer.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::ConfInviteRequest";
// The column order has to match prv_read(). Both joins are inner, so a request whose participant
// or conversation row is missing isn't returned at all.
constexpr Sql requestSelect =
    "select R.ConfInviteRequestId, R.InvitorId, C.UriId, P.UserId, R.InvitedUserId, R.State,"
    " R.Timestamp from ConfInviteRequests R join Participants P on P.ParticipantId = R.InvitorId"
    " join Conversations C on C.ConversationId = P.ConversationId";

}  // namespace

void ConfInviteRequest::prv_read(Query& row) {
  std::optional<std::string> uriId;
  std::int64_t invitorUser, invitedUser;
  row >> id >> invitorId >> uriId >> invitorUser >> invitedUser >> state >> timestamp;
  // A conversation may have a null UriId; the conference then stays a default ConversationUri.
  if (uriId) conference = ConversationUri(*uriId);
  invitor = UserUri(invitorUser);
  invited = UserUri(invitedUser);
}

ConfInviteRequest::ConfInviteRequest(MasterDb& db, std::int64_t id) {
  Query row(db, requestSelect + " where R.ConfInviteRequestId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("ConfInviteRequest not found by id=" + std::to_string(id));
  }
  prv_read(row);
}

ConfInviteRequest::ConfInviteRequest(const ListRequest& request, const JsonReader& element)
    : ConfInviteRequest(request.db, idMember(element)) {}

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
  // Reads the row back because the URIs come from the joins. Nothing may insert on this connection
  // in between, or lastInsertRowid() would give another row's id.
  return ConfInviteRequest(db, db.database().lastInsertRowid());
}

ConfInviteRequest ConfInviteRequest::answer(MasterDb& db, std::int64_t id, bool allow) {
  ConfInviteRequest request(db, id);
  if (request.state != State::Pending) throw yul::db::db_error("The request is answered already");
  // Only the state is written, so the timestamp remains that of the creation. Allowing a request
  // turns 0 into 1, denying it turns 0 into 2.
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
  return succeeds(className, ": Error retrieving requests: ", [&] {
    Query rows(request.db, requestSelect + " order by R.ConfInviteRequestId");
    // The default constructor is private, so the vector can't call it; the lambda makes the empty
    // record here, and the vector moves or copies it in.
    db::forEachRow(className, rows, requests,
                   [&] { requests.emplace_back(ConfInviteRequest()).prv_read(rows); });
  });
}

bool ConfInviteRequest::remove(MasterDb& db, std::int64_t id,
                               std::optional<RemovedUser>* removedUser) {
  bool removed = false;
  const auto text = ": Error removing ConfInviteRequest id=" + std::to_string(id) + ": ";
  succeeds(className, text, [&] {
    db::Transaction transaction(db);
    std::optional<std::int64_t> userId;
    {
      // The user's id has to be fetched before the row is gone. The inner block destroys this
      // select before the writes begin. Without a row the lambda leaves before the commit and the
      // result stays false.
      Query row(db, "select InvitedUserId from ConfInviteRequests where ConfInviteRequestId = @id");
      if (!row.bind("@id", id).next()) return;
      row >> userId;
    }
    // Messages outlive the request, so their references are cleared first and none points at a
    // deleted row.
    Query(db, "update TextMessages set ConfInviteRequestId = null where ConfInviteRequestId = @id")
        .bind("@id", id)
        .run();
    Query(db, "delete from ConfInviteRequests where ConfInviteRequestId = @id")
        .bind("@id", id)
        .run();
    // Must follow the delete, since until then the request itself still refers to the user.
    const auto unreferenced = User::removeIfUnreferenced(db, *userId);
    transaction.commit();
    if (removedUser) *removedUser = unreferenced;
    removed = true;
  });
  return removed;
}

bool ConfInviteRequest::idsOfConversation(MasterDb& db, std::int64_t conversationId,
                                          std::vector<std::int64_t>& ids) {
  return db::loadIdsOfConversation(className, db,
                                   "select R.ConfInviteRequestId from ConfInviteRequests R"
                                   " join Participants P on P.ParticipantId = R.InvitorId"
                                   " where P.ConversationId = @conversationId",
                                   conversationId, ids);
}

bool ConfInviteRequest::removeOfConversation(MasterDb& db, std::int64_t conversationId,
                                             std::vector<std::int64_t>& removed,
                                             std::vector<RemovedUser>& removedUsers) {
  return succeeds(className, ": Error removing requests: ", [&] {
    db::Transaction transaction(db);
    std::vector<std::int64_t> ids;
    std::vector<RemovedUser> users;
    if (!idsOfConversation(db, conversationId, ids)) throw not_found("no ids");
    for (const auto id : ids) {
      std::optional<RemovedUser> user;
      // A false result becomes an exception, so that the commit below is skipped. With ids 4, 5
      // and 6, a failure at 5 leaves this transaction uncommitted and both output lists as they
      // were.
      if (!remove(db, id, &user)) throw not_found("request id=" + std::to_string(id));
      if (user) users.push_back(*user);
    }
    transaction.commit();
    // The ids replace what the caller's list held, whereas the users are added to theirs.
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

}  // namespace kmx::data
