/*
 * Stores news about contacts and about the local user, loads it through one shared select, and
 * changes its read and like state. An update without a contact is the local user's own and gets
 * the user id 0. A feed id makes an update likeable: for a contact's update the local like is a
 * flag in the row, for an own one the likes of others are rows in FeedsLikes that are counted. The
 * like methods write to the database and return a small change, which has its own JSON form.
 */
#include "store/messages/news/recent_update.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/apps/app.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;
using db::SqlText;

namespace {

constexpr std::string_view className = "kmx::data::RecentUpdate";
constexpr int maxUpdates = 100;

// prv_read takes these columns by position, so both must change together. The left joins keep
// updates that have no app or no contact. The case has no else, so the count is null, not 0,
// unless the update is an own one with a feed id.
constexpr Sql baseSelect =
    "select R.RecentUpdateId, R.ContactId, C.UserId, R.Type, R.OldData, R.NewData,"
    " R.ProtectedState, A.Pcid, R.FeedId, R.IsRead, R.IsLiked, R.Timestamp,"
    " case when R.ContactId is null and R.FeedId is not null then (select count(*) from FeedsLikes "
    "L"
    " where L.RecentUpdateId = R.RecentUpdateId) end"
    " from RecentUpdates R left join Apps A on R.AppId = A.AppId"
    " left join Contacts C on R.ContactId = C.ContactId";

}  // namespace

RecentUpdate::RecentUpdate(MasterDb& db, const New& fields)
    : contactId(fields.contactId),
      userUri(0),
      type(fields.type),
      oldData(fields.oldData),
      newData(fields.newData),
      protectedState(fields.protectedState),
      pcid(fields.pcid),
      feedId(fields.feedId),
      timestamp(fields.timestamp) {
  // Lookups, renaming, insert and trimming belong together; an exception that leaves the
  // constructor skips the commit.
  db::Transaction transaction(db);
  if (contactId) {
    userUri = UserUri(Query(db, "select UserId from Contacts where ContactId = @id")
                          .bind("@id", *contactId)
                          .value<std::int64_t>());
  }
  std::optional<std::int64_t> appId;
  if (pcid) appId = App(db, *pcid).id;
  if (feedId) {
    // Sets just one of the two, which later tells the kinds of likeable update apart. The casts to
    // void are there because the two assignments have different types.
    contactId ? void(isLiked = false) : void(likeCount = 0);
    // Takes the feed id from the update that had it: row 41 gets 'r:41'. An incoming like for that
    // feed id then finds the new update. It must run before the insert, or the new row would be
    // renamed as well.
    Query(db, "update RecentUpdates set FeedId = 'r:' || RecentUpdateId where FeedId = @feedId")
        .bind("@feedId", *feedId)
        .run();
  }
  id = Insert(db, "RecentUpdates")
           .put("ContactId", contactId)
           .put("Type", type)
           .put("OldData", oldData)
           .put("NewData", newData)
           .put("ProtectedState", protectedState)
           .put("AppId", appId)
           .put("FeedId", feedId)
           .put("IsRead", 0)
           .put("IsLiked", isLiked)
           .put("Timestamp", timestamp)
           .run();
  // The row at offset 100 from the newest is the 101st, so it and the older ones go and 100 stay.
  // A database error here is only logged, and the new update is still committed.
  try {
    Query(db,
          "delete from RecentUpdates where RecentUpdateId <= (select RecentUpdateId"
          " from RecentUpdates order by RecentUpdateId desc limit 1 offset @max)")
        .bind("@max", maxUpdates)
        .run();
  } catch (const yul::db::db_error& e) {
    YUL_LOG(3) << className
               << ": Error removing RecentUpdates older than the top 100: " << e.what();
  }
  transaction.commit();
}

void RecentUpdate::prv_read(Query& row) {
  // The join gives null for an update without a contact, which then becomes user 0.
  std::optional<std::int64_t> userId;
  row >> id >> contactId >> userId >> type >> oldData >> newData >> protectedState >> pcid >>
      feedId >> isRead >> isLiked >> timestamp >> likeCount;
  userUri = UserUri(userId.value_or(0));
}

RecentUpdate RecentUpdate::loadById(MasterDb& db, std::int64_t id) {
  Query row(db, baseSelect + " where R.RecentUpdateId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("RecentUpdate not found for the given id=" + std::to_string(id));
  }
  RecentUpdate update;
  update.prv_read(row);
  return update;
}

// The load happens in the initializer list, so only a function try block can catch its not_found
// and replace the text.
RecentUpdate::RecentUpdate(const ListRequest& request, const JsonReader& element) try
    : RecentUpdate(loadById(request.db, idMember(element))) {
} catch (const not_found&) {
  throw not_found("No Recent update found with id=" + std::to_string(idMember(element)));
}

bool RecentUpdate::loadAll(MasterDb& db, std::vector<RecentUpdate>& updates,
                           std::optional<std::int64_t> contactId) {
  updates.clear();
  return succeeds(className, ": Error retrieving RecentUpdates: ", [&] {
    // A missing contact id is bound as null, which lets every row through. With one given, the
    // user's own updates drop out, since their ContactId is null. Oldest come first.
    Query rows(db, baseSelect +
                       " where @contactId is null or R.ContactId = @contactId"
                       " order by R.RecentUpdateId");
    rows.bind("@contactId", contactId);
    db::forEachRow(className, rows, updates,
                   [&] { updates.emplace_back(RecentUpdate()).prv_read(rows); });
  });
}

std::string RecentUpdate::findFeedId(MasterDb& db, Type::type type, const std::string& data) {
  // Looks at own updates only. Of several with the same type and data the latest counts, and the
  // higher id decides between equal timestamps.
  Query row(db,
            "select FeedId from RecentUpdates where FeedId is not null and ContactId is null"
            " and Type = @type and NewData = @data"
            " order by Timestamp desc, RecentUpdateId desc limit 1");
  if (!row.bind("@type", type).bind("@data", data).next()) {
    // The data itself is kept out of the text; only its size is told.
    throw not_found("No RecentUpdate feedId found with type=" + std::string(nameOf(type)) +
                    " data=*omitted* (size=" + std::to_string(data.size()) + ")");
  }
  std::string feedId;
  row >> feedId;
  return feedId;
}

std::uint64_t RecentUpdate::newUpdateCount(MasterDb& db) {
  // The count is a stored value of another table; it is not derived from the IsRead flags here.
  return Query(db, "select NewUpdateCount from ProfileEventFlags").value<std::uint64_t>();
}

bool RecentUpdate::markReadUpTo(MasterDb& db, std::int64_t id, std::vector<std::int64_t>& marked) {
  const auto text = ": Error marking RecentUpdates as read with Id <= " + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    db::Transaction transaction(db);
    // The ids must be read before the update, which clears the condition they are found by. With
    // 3, 5 and 7 unread and id 5, marked gets 3 and 5.
    marked = Query(db,
                   "select RecentUpdateId from RecentUpdates where RecentUpdateId <= @id"
                   " and IsRead = 0")
                 .bind("@id", id)
                 .column<std::int64_t>();
    Query(db, "update RecentUpdates set IsRead = 1 where RecentUpdateId <= @id and IsRead = 0")
        .bind("@id", id)
        .run();
    transaction.commit();
  });
}

bool RecentUpdate::removeUpTo(MasterDb& db, std::int64_t id) {
  const auto text = ": Error removing RecentUpdates with Id <= " + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    // Unread updates go as well.
    Query(db, "delete from RecentUpdates where RecentUpdateId <= @id").bind("@id", id).run();
  });
}

void RecentUpdate::removeMatching(MasterDb& db, const std::optional<UserUri>& user,
                                  std::optional<Type::type> type, bool allowPcid,
                                  std::optional<std::int64_t> pcid,
                                  std::vector<std::int64_t>& removed) {
  // An empty uri matches nothing, whereas no uri at all matches the updates of any user.
  if (user && user->empty()) return;
  succeeds(className, ": Error removing matching RecentUpdates: ", [&] {
    db::Transaction transaction(db);
    // An unset filter is bound as null and passes. Updates without a contact count as user 0, so
    // that uri selects the own ones. Without allowPcid only updates that have no app match, and
    // pcid is ignored; with it, pcid 4 selects those of that app alone.
    const auto ids =
        Query(db,
              "select R.RecentUpdateId from RecentUpdates R"
              " left join Contacts C on R.ContactId = C.ContactId"
              " left join Apps A on R.AppId = A.AppId"
              " where (@userId is null or @userId = case when R.ContactId is null then 0"
              " else C.UserId end) and (@type is null or R.Type = @type)"
              " and (A.Pcid is null or @allowPcid) and (@pcid is null or A.Pcid = @pcid)"
              " order by R.RecentUpdateId")
            .bind("@userId", user ? std::optional(user->value()) : std::nullopt)
            .bind("@type", type)
            .bind("@allowPcid", allowPcid)
            .bind("@pcid", allowPcid ? pcid : std::nullopt)
            .column<std::int64_t>();
    for (const auto id : ids) {
      Query(db, "delete from RecentUpdates where RecentUpdateId = @id").bind("@id", id).run();
    }
    transaction.commit();
    // Appended after the commit, so a failure adds no ids, and what the vector held before stays.
    removed.insert(removed.end(), ids.begin(), ids.end());
  });
}

RecentUpdate::LikeChange RecentUpdate::likeOutgoing(MasterDb& db, std::int64_t id, bool isLiked) {
  // Matches only if the flag really changes, so liking an update twice throws the second time. Own
  // updates are ruled out because their IsLiked is null.
  if (Query(db,
            "update RecentUpdates set IsLiked = @isLiked where RecentUpdateId = @id"
            " and FeedId is not null and IsLiked is not null and IsLiked != @isLiked")
          .bind("@isLiked", isLiked)
          .bind("@id", id)
          .run() != 1) {
    throw not_found("No RecentUpdate found or updated when processing outgoing like");
  }
  LikeChange change{.recentUpdateId = id, .isLiked = isLiked};
  // The change also carries the feed id and the contact's user id, which its JSON leaves out.
  Query row(db,
            "select R.FeedId, C.UserId from RecentUpdates R"
            " join Contacts C on R.ContactId = C.ContactId where R.RecentUpdateId = @id");
  if (!row.bind("@id", id).next()) throw not_found("No contact found for the liked RecentUpdate");
  row >> change.feedId >> change.userId;
  return change;
}

RecentUpdate::LikeChange RecentUpdate::likeIncoming(MasterDb& db, const std::string& feedId,
                                                    std::int64_t userId, bool liked,
                                                    std::int64_t timestamp) {
  LikeChange change{.feedId = feedId, .userId = userId};
  {
    // Only own updates can be liked by others. The inner block ends this query before the table of
    // likes is written.
    Query row(db,
              "select RecentUpdateId from RecentUpdates where FeedId = @feedId"
              " and ContactId is null");
    if (!row.bind("@feedId", feedId).next()) {
      throw not_found("RecentUpdate not found when processing incoming like");
    }
    row >> change.recentUpdateId;
  }
  if (liked) {
    Insert(db, "FeedsLikes")
        .put("RecentUpdateId", change.recentUpdateId)
        .put("UserId", userId)
        .put("Timestamp", timestamp)
        .run();
  } else {
    // Taking back a like that isn't stored deletes no row and is not an error.
    Query(db, "delete from FeedsLikes where RecentUpdateId = @recentUpdateId and UserId = @userId")
        .bind("@recentUpdateId", change.recentUpdateId)
        .bind("@userId", userId)
        .run();
  }
  // Counted afresh after the write instead of adjusted by one. isLiked stays unset, so the JSON
  // has only likeCount.
  change.likeCount = Query(db, "select count(*) from FeedsLikes where RecentUpdateId = @id")
                         .bind("@id", change.recentUpdateId)
                         .value<std::uint64_t>();
  return change;
}

RecentUpdate::Likeable::type RecentUpdate::likeable() const {
  // This asks whether the values are set, not what they are: isLiked = false still gives Local,
  // and a likeCount of 0 still gives Remote.
  return isLiked ? Likeable::Local : likeCount ? Likeable::Remote : Likeable::No;
}

void RecentUpdate::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("userUri", userUri.text())
      .add("type", nameOf(type))
      .add("read", isRead)
      .add("timestamp", timestamp)
      .addOptional("oldData", oldData)
      .addOptional("newData", newData);
  if (protectedState) element.add("protectedState", nameOf(*protectedState));
  // A kind that converts to false gets no member.
  if (const auto kind = likeable()) element.add("likable", nameOf(kind));
  // likeCount is written as a JSON number, unlike the id and the timestamp, which become strings.
  element.addOptional("isLiked", isLiked).addOptionalNumber("likeCount", likeCount);
  if (pcid) element.add("tpaUri", AppUri(*pcid).text());
}

void RecentUpdate::LikeChange::toJson(JsonWriter& element) const {
  element.add("id", recentUpdateId)
      .addOptional("isLiked", isLiked)
      .addOptionalNumber("likeCount", likeCount);
}

std::ostream& operator<<(std::ostream& out, const RecentUpdate& update) {
  const auto textOf = [](const std::optional<std::int64_t>& number) {
    return number ? std::to_string(*number) : "<null>";
  };
  // Old and new data are not printed.
  return out << className << "[id=" << update.id << ", contactId=" << textOf(update.contactId)
             << ", userUri=" << update.userUri << ", type=" << update.type
             << ", pcid=" << textOf(update.pcid) << ", read=" << (update.isRead ? "true" : "false")
             << ']';
}

}  // namespace kmx::data
