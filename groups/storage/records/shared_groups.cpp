/*
 * Reads and updates the rows of the Groups table. The lookups that answer whole groups share one
 * select list, which the local readGroup unpacks by position into a data::Group that is also
 * handed this database. The public methods run their queries inside orElse or succeeds, which turn
 * a database error into a log line and a fallback answer. prv_readGroupByName has no such wrapper,
 * so its caller gets the exception. Finding no row is not an error: it gives an empty optional.
 */
#include "groups/common/profile.h"
#include "groups/storage/connection.h"
#include "groups/storage/records/group.h"
#include "groups/storage/records/shared_database.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::db::Sql;

constexpr const char* logName = "KGX::database::SharedDatabase";
constexpr Level own(int level) { return {level, logName}; }

// The local readGroup extracts these columns in this order, so the two must change together.
// Callers append their where clause to it.
constexpr Sql selectGroups =
    "select Id, UniqueName, DisplayName, Description, Availability from Groups";

// Unpacks the row the query stands on and does not advance it: next() must have answered true
// before.
data::Group readGroup(Query& row, AccessInterface& db) {
  std::uint32_t id;
  std::string uniqueName, displayName, description;
  std::int64_t availability;
  row >> id >> uniqueName >> displayName >> description >> availability;
  return data::Group(db, id, std::move(uniqueName), std::move(displayName), std::move(description),
                     availability);
}

std::optional<data::Group> readFirst(Query& row, AccessInterface& db,
                                     const char* operation = "::readGroup") {
  // Only the first row is looked at. The operation name serves the log alone.
  if (!row.next()) return {};
  auto group = readGroup(row, db);
  YUL_LOG(6) << logName << operation << ": found " << group;
  return group;
}

}  // namespace

const yul::pin::Pin& SharedDatabase::localPin() const { return profile_.pin; }

std::uint32_t SharedDatabase::getNumberOfGroups() {
  return orElse(0u, Failure(own(2), "::getNumberOfGroups: failed;"), [&] {
    // count(*) gives a row even for an empty table, so there is a number to read, then 0.
    const auto count = Query(db_, "select count(*) from Groups").value<std::uint32_t>();
    YUL_LOG(6) << logName << "::getNumberOfGroups: found " << count << " groups";
    return count;
  });
}

bool SharedDatabase::readGroupIds(std::vector<std::uint32_t>& ids) {
  // Ids the caller had in the list are dropped, even when the query then fails. After a failure
  // midway, the list holds the ids read until then.
  ids.clear();
  return succeeds(Failure(own(2), "::readGroupIds: failed: "), [&] {
    for (Query rows(db_, "select Id from Groups"); rows.next();) rows >> ids.emplace_back();
    YUL_LOG(6) << logName << "::readGroupIds: Found " << ids.size() << " Groups";
  });
}

bool SharedDatabase::readGroups(std::vector<data::Group>& groups) {
  groups.clear();
  return succeeds(Failure(own(2), "::readGroups: failed: "), [&] {
    Query rows(db_, selectGroups);
    // The qualified name picks the local function that unpacks a row; plain readGroup would find
    // the member of this class, which takes an id.
    forEachRow(rows, Failure(own(2), "::readGroups: failed: "),
               [&] { groups.push_back(database::readGroup(rows, *this)); });
    YUL_LOG(6) << logName << "::readGroups: Found " << groups.size() << " Groups";
  });
}

std::optional<data::Group> SharedDatabase::readGroup(std::uint32_t groupId) {
  return orElse(std::optional<data::Group>(), Failure(own(2), "::readGroup: Database error: "),
                [&] {
                  Query row(db_, selectGroups + " where Id = @id");
                  auto group = readFirst(row.bind("@id", groupId), *this);
                  if (!group)
                    YUL_LOG(6) << logName << "::readGroup: No group found by id=" << groupId;
                  return group;
                });
}

// Looks for UniqueName, which updateGroup does not change, unlike the display name.
std::optional<data::Group> SharedDatabase::prv_readGroupByName(const std::string& uniqueName) {
  Query row(db_, selectGroups + " where UniqueName = @name");
  return readFirst(row.bind("@name", uniqueName), *this);
}

std::optional<data::Group> SharedDatabase::readGroupByServerId(const std::string& serverGroupId) {
  return orElse(
      std::optional<data::Group>(), Failure(own(2), "::readGroupByServerId: Database error: "),
      [&] {
        // The name finds the table in each group: the key alone would look at every record.
        Query row(db_, selectGroups +
                           " where Id = (select R.GroupId from KGXTableIndex T join KGXRecords R"
                           " on R.GroupId = T.GroupId and R.TableId = T.TableId and R.Key = @key"
                           " where T.Name = @table and R.Value = @serverId limit 1)");
        // The server's id is no column of Groups but a record in a table of each group. If no
        // record matches, the inner select is null, Id equals nothing, and no group is found.
        row.bind("@key", keys::serverGroupId).bind("@table", tables::server);
        // The stored value begins with its kind byte, so the id has to be encoded before it is
        // compared: "abc" is bound as the four bytes 4, 'a', 'b', 'c'.
        row.bind("@serverId", yul::db::Bytes{Record::encodeText(serverGroupId)});
        auto group = readFirst(row, *this, "::readGroupByServerId");
        if (!group) {
          YUL_LOG(5) << logName << "::readGroupByServerId: No group found by id=" << serverGroupId;
        }
        return group;
      });
}

std::string SharedDatabase::readGroupDisplayName(std::uint32_t groupId) {
  // A failure is logged at level 6 here, not at 2 as in the other methods.
  return orElse(std::string(),
                Failure(own(6), "::readGroup: Failed to look up name by id=", groupId, "; "), [&] {
                  return Query(db_, "select DisplayName from Groups where Id = @id")
                      .bind("@id", groupId)
                      .value<std::string>();
                });
}

bool SharedDatabase::updateGroup(std::uint32_t groupId, const GroupChanges& changes) {
  yul::db::Update update(db_, "Groups");
  update.set("DisplayName", changes.displayName)
      .set("Description", changes.description)
      .set("Availability", changes.availability)
      .where("Id", groupId);
  // Refused before any statement runs, since an update needs at least one column to set. An empty
  // string is still a change: only a field without a value counts as not given.
  if (update.empty()) {
    YUL_LOG(2) << logName << "::updateGroup: Must provide a field to update";
    return false;
  }
  return succeeds(Failure(own(2), "::updateGroup: Error updating groupId=", groupId, ": "),
                  [&] { update.run(); });
}

}  // namespace kgx::database
