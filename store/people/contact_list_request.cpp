/*
 * Keeps the queue of contact list changes for the server in the table ContactListRequests. Id
 * gives the order, and RequestId is null until a row is sent, then names the request whose answer
 * is awaited. The add functions queue a row, the loadNext functions look at the row with the
 * smallest Id, setRequestId marks it as sent, and removing it lets the next one come up. Rows
 * about contacts copy identifiers from Contacts and Users when queued, so the contact must still
 * be stored then.
 */
#include "store/people/contact_list_request.h"

#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::ContactListRequest";

// Throws instead of opening a transaction of its own, so that a request is stored or rolled back
// together with the change it reports.
void requireTransaction(MasterDb& db, const char* function) {
  if (!db.database().inTransaction()) {
    throw yul::db::db_error("ContactListRequest::" + std::string(function) +
                            " must be called within a transaction");
  }
}

// Every request tells the server which contact it is about, in the way that suits its type.
void insert(MasterDb& db, std::int64_t contactId, ContactListRequest::Type::type type, bool withId,
            bool withPin, std::optional<std::int64_t> oldRegistrationId,
            std::optional<std::int32_t> inviteMethod) {
  // Copies the identifiers as they are now, so for a removal this has to run before the contact is
  // deleted. A contact that is missing, or has neither registration id, PIN nor server PIN, gives
  // no row and no error.
  Query(db,
        "insert into ContactListRequests (ContactId, Type, Pin, ServerPin, RegistrationId,"
        " OldRegistrationId, CategoryId, InviteMethod)"
        " select case when @withId then C.ContactId end, @type, case when @withPin then U.Pin end,"
        " C.ServerPin, U.RegIdIdent, @old, C.CategoryId, @method"
        " from Contacts C join Users U on U.UserId = C.UserId where C.ContactId = @id"
        // What names nobody is about the category.
        " and coalesce(U.RegIdIdent, U.Pin, C.ServerPin) not null")
      .bind("@withId", withId)
      .bind("@type", type)
      .bind("@withPin", withPin)
      .bind("@old", oldRegistrationId)
      .bind("@method", inviteMethod)
      .bind("@id", contactId)
      .run();
}

// loadAll reads the columns in this order, so the two change together.
constexpr Sql baseSelect =
    "select Id, ContactId, Type, Pin, ServerPin, RegistrationId, OldRegistrationId, CategoryId,"
    " RequestId, Version, InviteMethod from ContactListRequests where ";

std::vector<ContactListRequest> loadAll(Query& rows) {
  std::vector<ContactListRequest> requests;
  while (rows.next()) {
    auto& row = requests.emplace_back();
    rows >> row.id >> row.contactId >> row.type >> row.pin >> row.serverPin >> row.registrationId >>
        row.oldRegistrationId >> row.categoryId >> row.requestId >> row.version >> row.inviteMethod;
  }
  return requests;
}

// The condition tests the first row and doesn't search for one. With row 5 sent and row 6 unsent,
// loadNextUnsent finds nothing until 5 is removed or cleared, so requests go out one at a time. In
// an empty table min is null and equals no Id.
std::optional<ContactListRequest> loadHead(MasterDb& db, Sql condition) {
  Query row(db, baseSelect + "Id = (select min(C.Id) from ContactListRequests C)" + condition);
  const auto head = loadAll(row);
  return head.empty() ? std::nullopt : std::optional(head.front());
}

}  // namespace

void ContactListRequest::addAdd(MasterDb& db, std::int64_t contactId,
                                std::optional<std::int32_t> inviteMethod) {
  requireTransaction(db, "addAdd");
  insert(db, contactId, Type::Add, true, false, std::nullopt, inviteMethod);
}

void ContactListRequest::addUpdate(MasterDb& db, std::int64_t contactId,
                                   std::optional<std::int64_t> oldRegistrationId) {
  requireTransaction(db, "addUpdate");
  // A waiting Update is reused, and the insert follows when run() changed no row. The coalesce
  // keeps the first old id: 10 stays when 20 comes later, while a row without one takes 20.
  if (!Query(db,
             "update ContactListRequests set OldRegistrationId = coalesce(OldRegistrationId, @old)"
             " where ContactId = @id and Type = @type and RequestId is null")
           .bind("@old", oldRegistrationId)
           .bind("@id", contactId)
           .bind("@type", Type::Update)
           .run()) {
    insert(db, contactId, Type::Update, true, false, oldRegistrationId, std::nullopt);
  }
}

void ContactListRequest::addMove(MasterDb& db, std::int64_t contactId) {
  requireTransaction(db, "addMove");
  insert(db, contactId, Type::Move, true, true, std::nullopt, std::nullopt);
}

void ContactListRequest::addRemove(MasterDb& db, std::int64_t contactId) {
  requireTransaction(db, "addRemove");
  // An Add without RequestId counts as not yet known to the server. Once it has one, the Remove is
  // queued behind it.
  if (Query(db,
            "select 1 from ContactListRequests where ContactId = @id and Type = @type"
            " and RequestId is null")
          .bind("@id", contactId)
          .bind("@type", Type::Add)
          .next()) {
    YUL_LOG(6) << className << ": Not inserting Remove because there is a pending Add";
    return;
  }
  // Without ContactId the row doesn't depend on the contact, which may be gone when it is sent;
  // registration id, server PIN and PIN tell who was meant.
  insert(db, contactId, Type::Remove, false, true, std::nullopt, std::nullopt);
}

void ContactListRequest::addCategoryRequest(MasterDb& db, std::int64_t categoryId,
                                            Type::type type) {
  if (type != Type::Add && type != Type::Update && type != Type::Remove) return;
  db::Transaction transaction(db);
  // Adds and Updates of contacts carry a CategoryId too, but also a ContactId, so the test for
  // null spares them.
  const auto removeUnsent = [&](Type::type old) {
    return Query(db,
                 "delete from ContactListRequests where CategoryId = @categoryId and Type = @type"
                 " and ContactId is null and RequestId is null")
        .bind("@categoryId", categoryId)
        .bind("@type", old)
        .run();
  };
  // A waiting Update is outdated by the new request. A Remove also takes away a waiting Add, and
  // then nothing is queued: Add and Update unsent, then Remove, leaves no row. If the Add was
  // sent, the Remove is inserted.
  removeUnsent(Type::Update);
  if (type != Type::Remove || !removeUnsent(Type::Add)) {
    Query(db, "insert into ContactListRequests (Type, CategoryId) values (@type, @categoryId)")
        .bind("@type", type)
        .bind("@categoryId", categoryId)
        .run();
  }
  transaction.commit();
}

void ContactListRequest::addRemoveOnce(MasterDb& db, const std::string& serverPin,
                                       std::optional<std::int64_t> registrationId,
                                       std::uint32_t categoryId) {
  Query(db,
        "insert into ContactListRequests (Type, ServerPin, RegistrationId, CategoryId)"
        " values (@type, @serverPin, @registrationId, @categoryId)")
      .bind("@type", Type::RemoveOnce)
      .bind("@serverPin", serverPin)
      .bind("@registrationId", registrationId)
      .bind("@categoryId", categoryId)
      .run();
}

bool ContactListRequest::addPriority(MasterDb& db, Type::type type,
                                     std::optional<std::uint32_t> version) {
  const auto text = ": Error inserting ContactListRequest " + std::string(nameOf(type)) + ": ";
  return succeeds(className, text, [&] {
    db::Transaction transaction(db);
    // With the request ids forgotten, what was sent counts as unsent and goes out again after the
    // new head.
    Query(db, "update ContactListRequests set RequestId = null").run();
    Query(db, "delete from ContactListRequests where Type in (@restore, @version, @log)")
        .bind("@restore", Type::Restore)
        .bind("@version", Type::Version)
        .bind("@log", Type::TransactionLog)
        .run();
    // One below the smallest Id makes it the head: beside rows 5 and 6 it becomes 4. An earlier
    // priority row was deleted just before, so a second call arrives at 4 again.
    Query(db,
          "insert into ContactListRequests (Id, Type, Version)"
          " select min(Id) - 1, @type, @version from ContactListRequests")
        .bind("@type", type)
        .bind("@version", version)
        .run();
    transaction.commit();
  });
}

std::optional<ContactListRequest> ContactListRequest::loadNextUnsent(MasterDb& db) {
  return loadHead(db, " and RequestId is null");
}

std::optional<ContactListRequest> ContactListRequest::loadNextSent(MasterDb& db) {
  return loadHead(db, " and RequestId is not null");
}

std::vector<ContactListRequest> ContactListRequest::loadOfContact(MasterDb& db,
                                                                  std::int64_t contactId) {
  Query rows(db, baseSelect + "ContactId = @id");
  return loadAll(rows.bind("@id", contactId));
}

std::vector<ContactListRequest> ContactListRequest::loadRemovals(MasterDb& db) {
  // The coalesce leaves out Removes of categories, which have a CategoryId alone.
  Query rows(db, baseSelect + "Type = @type and coalesce(RegistrationId, ServerPin, Pin) not null");
  return loadAll(rows.bind("@type", Type::Remove));
}

// Registration ids decide when both sides have one, even if the PINs agree: 7 against 8 is a
// mismatch. Otherwise the PINs are compared, and a contact without PIN doesn't match.
bool ContactListRequest::isOf(const User::Fields& contact) const {
  return registrationId && contact.regId ? registrationId == contact.regId
                                         : contact.pin && pin == contact.pin->text();
}

bool ContactListRequest::hasCategoryRequest(MasterDb& db, std::int64_t categoryId,
                                            Type::type type) {
  // A null ContactId wouldn't be enough here, since the Remove of a contact has none either.
  return Query(db,
               "select 1 from ContactListRequests where CategoryId = @id and Type = @type"
               " and coalesce(ContactId, RegistrationId, ServerPin, Pin) is null")
      .bind("@id", categoryId)
      .bind("@type", type)
      .next();
}

bool ContactListRequest::setRequestId(MasterDb& db, std::int64_t id, std::uint32_t requestId) {
  const auto text =
      ": Error recording requestId for ContactListRequest, id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "update ContactListRequests set RequestId = @requestId where Id = @id")
        .bind("@requestId", requestId)
        .bind("@id", id)
        .run();
  });
}

void ContactListRequest::clearRequestId(MasterDb& db, std::uint32_t requestId) {
  Query(db, "update ContactListRequests set RequestId = null where RequestId = @requestId")
      .bind("@requestId", requestId)
      .run();
}

void ContactListRequest::removeById(MasterDb& db, std::int64_t id) {
  const auto text = ": Error removing ContactListRequest with id=" + std::to_string(id) + ": ";
  succeeds(className, text, [&] {
    Query(db, "delete from ContactListRequests where Id = @id").bind("@id", id).run();
  });
}

bool ContactListRequest::removeByRequestId(MasterDb& db, std::uint32_t requestId) {
  const auto text =
      ": Error removing ContactListRequest with requestId=" + std::to_string(requestId) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from ContactListRequests where RequestId = @requestId")
        .bind("@requestId", requestId)
        .run();
  });
}

void ContactListRequest::moveBehindOthers(MasterDb& db) const {
  // A contact's request carries a CategoryId as well; binding that would drag along requests of
  // other contacts in the category. An unset value is bound as null, which equals nothing.
  const bool isOfCategory = !contactId && !registrationId && !serverPin && !pin;
  // The same shift for all these rows keeps their order and puts them past the largest Id. With
  // rows 3 to 6, where 3 and 5 are about the same contact, 3 becomes 3 + 6 - 3 + 1 = 7 and 5
  // becomes 9.
  Query(db,
        "update ContactListRequests set RequestId = null,"
        " Id = Id + (select max(C.Id) from ContactListRequests C) - @id + 1"
        " where Id = @id or (Id > @id and (ContactId = @contactId"
        " or RegistrationId = @registrationId or CategoryId = @categoryId))")
      .bind("@id", id)
      .bind("@contactId", contactId)
      .bind("@registrationId", registrationId)
      .bind("@categoryId", isOfCategory ? categoryId : std::nullopt)
      .run();
}

std::ostream& operator<<(std::ostream& out, const ContactListRequest& request) {
  return out << className << "[type=" << request.type << ']';
}

}  // namespace kmx::data
