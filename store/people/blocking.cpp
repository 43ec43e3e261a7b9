/*
 * Keeps what the user has blocked of others in UserBlockedItems, and a queue of blocks and
 * unblocks for the profile service in BlockedUserRequests. JSON elements go through parse into
 * Criteria, from which load builds its select, so the lookups by element, by user and by type
 * share one query. Adding or lifting a block writes the item and its queue entry in one
 * transaction, so that both stand or fall together. queueBlock makes up for an entry that was
 * skipped while the registration id was unknown. loadOldest leaves the entry it answers in the
 * queue, until remove is called with its id.
 */
#include "store/people/blocking.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/people/user.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using db::SqlText;
using Type = UserBlockedItem::Type;

namespace {

constexpr std::string_view className = "kmx::data::UserBlockedItem";

// The two types whose changes are queued for the profile service; the others stay in
// UserBlockedItems alone.
bool isForService(Type::type type) { return type == Type::All || type == Type::IncomingMessage; }

// Entries name the account by registration id, so a user without one is skipped with a log line.
// The stored block still holds, and queueBlock can add the entry later. The Type column holds the
// unblock flag here, not a UserBlockedItem type.
void queueRequest(MasterDb& db, const User& user, bool unblock) {
  if (!user.regId) {
    YUL_LOG(5) << className << ": Skipping BlockedUserRequest for " << user << " with no regId";
    return;
  }
  // A name goes along with a block only, and an empty one is stored as null.
  const bool named = !unblock && !user.displayName.empty();
  Query(db,
        "insert into BlockedUserRequests (RegistrationId, Pin, DisplayName, Type)"
        " values (@regId, @pin, @name, @type)")
      .bind("@regId", *user.regId)
      .bind("@pin", user.pin)
      .bind("@name", named ? std::optional(user.displayName) : std::nullopt)
      .bind("@type", unblock)
      .run();
}

// What load filters by; a member without a value sets no limit.
struct Criteria {
  std::optional<UserUri> user = {};
  std::optional<Type::type> type = {};
  std::optional<AppUri> app = {};
};

// With partial false all three members must be there, though typeUri may be an empty string. With
// partial true, as for the criteria of a list, any of them may be missing.
Criteria parse(const JsonReader& element, bool partial) {
  const auto user = element.find("userUri"), type = element.find("type"),
             app = element.find("typeUri");
  if (!partial && (!user || !type || !app)) {
    throw yul::json::parser::exception("Invalid node; missing userUri, type, and/or typeUri");
  }
  Criteria criteria;
  if (user) criteria.user = user->as<UserUri>();
  if (type) criteria.type = type->as<Type::type>();
  // An empty typeUri counts as none. One that isn't empty needs the type RecentUpdateApp or, where
  // partial lets the type be missing, no type at all.
  if (app && !app->asString().empty()) {
    if (criteria.type && criteria.type != Type::RecentUpdateApp) {
      throw yul::json::parser::exception(
          "Invalid node; typeUri must be empty when type isn't RecentUpdateApp");
    }
    criteria.app = app->as<AppUri>();
  }
  return criteria;
}

// The rows that match what is given, in the order user, type, application.
void load(MasterDb& db, const Criteria& criteria, std::vector<UserBlockedItem>& items) {
  // The left join keeps items without an application, whose Pcid is then null. "where 1" lets each
  // condition begin with "and". The binds below repeat the same tests, as a parameter is there
  // only if its condition was added.
  SqlText sql =
      Sql("select B.UserId, B.Type, A.Pcid from UserBlockedItems B"
          " left join Apps A on A.AppId = B.AppId where 1");
  if (criteria.user) sql += " and B.UserId = @userId";
  if (criteria.type) sql += " and B.Type = @type";
  if (criteria.app) sql += " and A.Pcid = @pcid";
  Query rows(db, sql);
  if (criteria.user) rows.bind("@userId", criteria.user->value());
  if (criteria.type) rows.bind("@type", *criteria.type);
  if (criteria.app) rows.bind("@pcid", criteria.app->value());
  while (rows.next()) {
    std::int64_t userId;
    Type::type type;
    std::optional<std::int64_t> pcid;
    rows >> userId >> type >> pcid;
    items.emplace_back(UserUri(userId), type, pcid ? std::optional(AppUri(*pcid)) : std::nullopt);
  }
}

}  // namespace

UserBlockedItem::UserBlockedItem(const ListRequest& request, const JsonReader& element) {
  // Without an application the criteria match items of any application, and the first row found is
  // taken.
  const auto criteria = parse(element, false);
  std::vector<UserBlockedItem> found;
  load(request.db, criteria, found);
  if (found.empty()) throw not_found("UserBlockedItem not found");
  *this = std::move(found.front());
}

UserBlockedItem UserBlockedItem::add(MasterDb& db, const UserUri& user, Type::type type,
                                     const std::optional<AppUri>& app) {
  if (user.empty()) throw yul::db::db_error("UserBlockedItem userUri can't be empty");
  if (user.value() == 0) throw yul::db::db_error("Not allowed to block the local user");
  const bool forApp = type == Type::RecentUpdateApp;
  if (forApp && (!app || app->empty())) {
    throw yul::db::db_error("UserBlockedItem appUri can't be empty");
  }
  // An application given with another type is dropped: NowPlaying with an application is looked up
  // and stored as plain NowPlaying.
  UserBlockedItem item(user, type, forApp ? app : std::nullopt);

  db::Transaction transaction(db);
  std::vector<UserBlockedItem> found;
  load(db, {.user = user, .type = type, .app = item.app}, found);
  // Nothing has been written yet, so leaving without a commit loses nothing, and no second request
  // is queued for a block that exists.
  if (!found.empty()) {
    YUL_LOG(4) << className
               << ": Ignoring attempt to add duplicate blocked item; loaded existing blocked item"
                  " instead";
    return item;
  }
  const User record(db, user.value());
  // A contact can't be blocked with All, IncomingMessage or OutgoingMessage, but can with the
  // other types. Contact::remove therefore deletes the contact's row before it adds blocks.
  if (record.contactId && (isForService(type) || type == Type::OutgoingMessage)) {
    YUL_LOG(4) << className << ": Attempting to block a user who is already a contact";
    throw yul::db::db_error("Failed to add blocked item; user is a contact");
  }
  std::optional<std::int64_t> appId;
  if (forApp) {
    Query row(db, "select AppId from Apps where Pcid = @pcid");
    if (!row.bind("@pcid", app->value()).next()) {
      throw yul::db::db_error("Failed to add blocked item; app does not exist; uri=" + app->text());
    }
    row >> appId;
  }
  Query(db, "insert into UserBlockedItems (UserId, Type, AppId) values (@userId, @type, @appId)")
      .bind("@userId", user.value())
      .bind("@type", type)
      .bind("@appId", appId)
      .run();
  if (isForService(type)) queueRequest(db, record, false);
  transaction.commit();
  return item;
}

UserBlockedItem UserBlockedItem::add(MasterDb& db, const JsonReader& element) {
  // With partial false, parse has made sure of user and type, so both can be dereferenced; the
  // application may still be missing.
  const auto criteria = parse(element, false);
  return add(db, *criteria.user, *criteria.type, criteria.app);
}

bool UserBlockedItem::remove(MasterDb& db, const UserUri& user, Type::type type,
                             const std::optional<AppUri>& app,
                             std::optional<RemovedUser>* removedUser) {
  db::Transaction transaction(db);
  // Without an application, all items of this user and type go. With one that isn't in Apps the
  // subquery gives null, which equals nothing, so nothing is deleted.
  const bool removed =
      Query(db,
            "delete from UserBlockedItems where UserId = @userId and Type = @type"
            " and (@pcid is null or AppId = (select AppId from Apps where Pcid = @pcid))")
          .bind("@userId", user.value())
          .bind("@type", type)
          .bind("@pcid", app ? std::optional(app->value()) : std::nullopt)
          .run();
  if (removed) {
    // The user must be read before removeIfUnreferenced, which may delete him now that the block
    // no longer refers to him.
    if (isForService(type)) queueRequest(db, User(db, user.value()), true);
    const auto unreferenced = User::removeIfUnreferenced(db, user.value());
    if (removedUser) *removedUser = unreferenced;
  }
  transaction.commit();
  return removed;
}

void UserBlockedItem::removeBlocks(MasterDb& db, const UserUri& user,
                                   std::vector<UserBlockedItem>& removed) {
  db::Transaction transaction(db);
  // Each type is deleted on its own, as the service hears of All and IncomingMessage but not of
  // ContactInvitation. A user with all three blocks yields three removed items and two unblock
  // requests.
  for (const auto type : {Type::All, Type::ContactInvitation, Type::IncomingMessage}) {
    if (Query(db, "delete from UserBlockedItems where UserId = @userId and Type = @type")
            .bind("@userId", user.value())
            .bind("@type", type)
            .run()) {
      if (isForService(type)) queueRequest(db, User(db, user.value()), true);
      removed.emplace_back(user, type);
    }
  }
  transaction.commit();
}

void UserBlockedItem::queueBlock(MasterDb& db, const User& user) {
  // A stored All matches too, so this covers both types that the service hears of.
  if (exists(db, user.uri(), Type::IncomingMessage)) queueRequest(db, user, false);
}

bool UserBlockedItem::exists(MasterDb& db, const UserUri& user, Type::type type,
                             std::optional<std::int64_t> pcid) {
  if (user.empty()) return false;
  // Stays false when the query fails, so a failed lookup reads as not blocked. Without a pcid, a
  // RecentUpdateApp block of any application counts.
  bool found = false;
  succeeds(className, ": Failed to lookup userUri=" + user.text() + ": ", [&] {
    found = Query(db,
                  "select 1 from UserBlockedItems B left join Apps A on A.AppId = B.AppId"
                  " where B.UserId = @userId and (B.Type = @all"
                  " or (B.Type = @type and (@pcid is null or A.Pcid = @pcid)))")
                .bind("@userId", user.value())
                .bind("@all", Type::All)
                .bind("@type", type)
                .bind("@pcid", pcid)
                .next();
  });
  return found;
}

bool UserBlockedItem::isRefused(MasterDb& db, const Pin& sender) {
  bool refused = false;
  succeeds([&] {
    // If the PIN's user can't be looked up, refused stays false. A contact is let through whatever
    // blocks are stored for him.
    const auto user = User::find(db, {.pin = sender});
    refused = !user.isContact() && exists(db, user.uri(), Type::IncomingMessage);
  });
  return refused;
}

std::vector<UserBlockedItem> UserBlockedItem::loadOfUser(MasterDb& db, const UserUri& user) {
  std::vector<UserBlockedItem> items;
  load(db, {.user = user}, items);
  return items;
}

bool UserBlockedItem::loadAllOfType(MasterDb& db, Type::type type,
                                    std::vector<UserBlockedItem>& items) {
  items.clear();
  return succeeds(className,
                  ": Error retrieving blocked items: ", [&] { load(db, {.type = type}, items); });
}

bool UserBlockedItem::loadAll(const ListRequest& request, std::vector<UserBlockedItem>& items) {
  items.clear();
  return succeeds(className,
                  ": Error retrieving blocked items: ", [&] { load(request.db, {}, items); });
}

bool UserBlockedItem::loadMatching(const ListRequest& request,
                                   std::vector<UserBlockedItem>& items) {
  items.clear();
  // Parsed outside succeeds, so malformed criteria reach the caller as an exception, while a
  // failed query answers false. Without criteria all items are loaded.
  const auto criteria = request.criteria ? parse(*request.criteria, true) : Criteria();
  return succeeds(className,
                  ": Error retrieving blocked items: ", [&] { load(request.db, criteria, items); });
}

void UserBlockedItem::toJson(JsonWriter& element) const {
  // A missing application is written as an empty typeUri, which parse reads back as none.
  element.add("userUri", user.text())
      .add("type", nameOf(type))
      .add("typeUri", app ? app->text() : std::string());
}

std::optional<BlockedUserRequest> BlockedUserRequest::loadOldest(MasterDb& db) {
  // The lowest id comes first, so that a block and its later unblock are told in the order in
  // which they were queued.
  Query row(db,
            "select BlockedUserRequestId, RegistrationId, Pin, DisplayName, Type"
            " from BlockedUserRequests order by BlockedUserRequestId limit 1");
  if (!row.next()) return std::nullopt;
  BlockedUserRequest request;
  // Read before the try, as the handler needs the id to delete a row whose other columns can't be
  // read.
  row >> request.id;
  try {
    row >> request.registrationId >> request.pin >> request.displayName >> request.unblock;
    return request;
  } catch (const yul::db::db_error& error) {
    // An error that isn't about the record is passed on, and the entry stays queued.
    if (!db::isAboutRecord(error)) throw;
    YUL_LOG(2) << className << ": Removing a bad request: " << error.what();
  }
  remove(db, request.id);
  // Each round has deleted one row, so the recursion ends at the first readable entry or at an
  // empty queue.
  return loadOldest(db);
}

void BlockedUserRequest::remove(MasterDb& db, std::int64_t id) {
  Query(db, "delete from BlockedUserRequests where BlockedUserRequestId = @id")
      .bind("@id", id)
      .run();
}

void BlockedUserRequest::removeAll(MasterDb& db) {
  Query(db, "delete from BlockedUserRequests").run();
}

}  // namespace kmx::data
