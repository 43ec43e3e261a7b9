/*
 * Loads, creates, changes and deletes rows of the Statuses table and writes them as elements for
 * the user interface. The loading functions share one column list and one row reader. Deletion and
 * change spare read-only rows by a condition in their SQL, so no row has to be loaded first.
 */
#include "store/profile/status.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/text/utf.h"
#include "store/people/text_limits.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using yul::string::utf8::truncate;

namespace {

// The columns stand in the order in which read() takes them, so change both together. The text
// ends after the table name so that a condition can be appended.
constexpr Sql statusSelect =
    "select StatusId, Status, IsBusy, IsReadOnly, IsSetByApp, IsDefault from Statuses";

void read(Query& row, Status& status) {
  row >> status.id >> status.text >> status.isBusy >> status.isReadOnly >> status.isSetByApp >>
      status.isDefault;
}

}  // namespace

Status::Status(MasterDb& db, std::int64_t id) {
  Query row(db, statusSelect + " where StatusId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("No Status found with StatusId=" + std::to_string(id));
  }
  read(row, *this);
}

Status::Status(const ListRequest& request, const JsonReader& element)
    : Status(request.db, idMember(element)) {}

Status Status::loadDefault(MasterDb& db) {
  Query row(db, statusSelect + " where IsDefault = 1");
  if (!row.next()) throw not_found("No Status found with IsDefault=1");
  Status status;
  read(row, status);
  return status;
}

bool Status::loadAll(const ListRequest& request, std::vector<Status>& statuses) {
  statuses.clear();
  return succeeds("kmx::data::Status", ": Error retrieving statuses: ", [&] {
    // Status() is built here because the default constructor is private and out of the vector's
    // reach. After an error the list may still hold the rows read before it.
    Query rows(request.db, statusSelect);
    while (rows.next()) read(rows, statuses.emplace_back(Status()));
  });
}

Status Status::create(const ListRequest& request, const JsonReader& element) {
  Status status;
  status.text = element.get("status").asString();
  truncate(status.text, maxStatus);
  status.isBusy = element.get("showBusy").asBool();
  Query(request.db, "insert into Statuses (Status, IsBusy) values (@status, @busy)")
      .bind("@status", status.text)
      .bind("@busy", status.isBusy)
      .run();
  // Must follow the insertion directly: another insert on this connection would change the row id.
  status.id = request.db.database().lastInsertRowid();
  return status;
}

bool Status::remove(const ListRequest& request, const JsonReader& element) {
  const auto id = element.get("id").asInt64();
  bool isGone = false;
  succeeds("kmx::data::Status",
           ": Error deleting Status with Id[" + std::to_string(id) + "]: ", [&] {
             Query(request.db, "delete from Statuses where StatusId = @id and IsReadOnly = 0")
                 .bind("@id", id)
                 .run();
             // Looks for the row afterwards, because a deletion that touches nothing can't tell a
             // read-only status from a missing one. After an error in either statement isGone
             // keeps its false.
             isGone = !Query(request.db, "select 1 from Statuses where StatusId = @id")
                           .bind("@id", id)
                           .next();
           });
  return isGone;
}

bool Status::applyChange(const ListRequest& request, const JsonReader& element) {
  auto text = element.getOptionalString("status");
  if (text) truncate(*text, maxStatus);
  const auto busy = element.getOptionalBool("showBusy");
  // A member left out binds null, and coalesce then keeps the column. The last condition skips a
  // row that would stay as it is: showBusy true alone, for a status already busy, matches nothing.
  return Query(request.db,
               "update Statuses set Status = coalesce(@text, Status), IsBusy = coalesce(@busy,"
               " IsBusy) where StatusId = @id and IsReadOnly = 0"
               " and (Status != coalesce(@text, Status) or IsBusy != coalesce(@busy, IsBusy))")
      .bind("@text", text)
      .bind("@busy", busy)
      .bind("@id", element.get("id").asInt64())
      .run();
}

void Status::toJson(JsonWriter& element) const {
  element.addNumber("id", id)
      .add("status", text)
      .add("showBusy", isBusy)
      .add("canDelete", !isReadOnly);
}

}  // namespace kmx::data
