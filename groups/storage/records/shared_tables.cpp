/*
 * Keeps the named tables of each group, and the records in them, in two SQL tables: KGXTableIndex
 * maps a group and a name to a number, and KGXRecords holds the rows under that number. Callers
 * give a table by id or by name, and prv_tableId turns either into the id that the queries bind.
 * The public methods do their work inside orElse or succeeds, so a database exception comes out as
 * zero, false or an empty result. The lookups share the cache tableIds_, which has to lose its
 * entries when a table is deleted or a transaction rolls back, because ids are given out again.
 */
#include <algorithm>
#include <iterator>
#include <ostream>

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "groups/storage/records/shared_database.h"
#include "runtime/db/transaction.h"

namespace kgx::database {

namespace {

using utils::escape;
using yul::db::Query;
using yul::db::Sql;
using yul::db::SqlText;

constexpr const char* logName = "KGX::database::SharedDatabase";
constexpr const char* tableLogName = "KGX::database::DatabaseGroupTable";
constexpr Level own(int level) { return {level, logName}; }

// These names have the same id in each group, so prv_tableId answers for them with neither a query
// nor the cache.
constexpr std::pair<std::string_view, std::uint32_t> fixedTables[] = {
    {tables::memberInfo, TableId::MemberInfo},
    {tables::admin, TableId::Admin},
    {tables::groupMembers, TableId::GroupMembers},
    {tables::notifications, TableId::Notifications}};

// Callers test the result as a condition, so TableId::None has to stay zero.
std::uint32_t fixedTableId(std::string_view name) {
  for (const auto& [fixed, id] : fixedTables) {
    if (fixed == name) return id;
  }
  return TableId::None;
}

using TableIds = std::map<std::pair<std::uint32_t, std::string>, std::uint32_t>;

// A miss gives TableId::None and changes nothing; prv_tableId then asks the database and fills the
// cache itself.
std::uint32_t getCachedTableId(const TableIds& cache, const TableIds::key_type& key) {
  const auto& [groupId, name] = key;
  const auto known = cache.find(key);
  if (known == cache.end()) {
    YUL_LOG(7) << logName << "::prv_getCachedTableId: table id not found for groupId=" << groupId
               << ", tableName=" << name;
    return TableId::None;
  }
  YUL_LOG(7) << logName << "::prv_getCachedTableId: group=" << groupId << " table=" << name
             << " result " << known->second;
  return known->second;
}

// Without an id, all of the group.
void removeTableIdFromCache(TableIds& cache, std::uint32_t groupId,
                            std::optional<std::uint32_t> id = {}) {
  // With an id, each name of the group that is cached under it goes. An entry removed too many
  // does no harm, as the next lookup reads it again from KGXTableIndex.
  std::erase_if(cache, [&](const auto& known) {
    if (known.first.first != groupId || (id && known.second != id)) return false;
    YUL_LOG(7) << logName << "::prv_removeTableIdFromCache: removing group=" << groupId
               << " table=" << known.second;
    return true;
  });
}

// The common head of the record queries. Whoever appends a condition or an order to it must still
// bind @groupId and @tableId.
const SqlText selectRecords = Sql("select ") + Record::columns +
                              " from KGXRecords where GroupId = @groupId and TableId = @tableId";

// Appends to records without clearing it, so what the caller already had in there stays in front.
void readRecords(Query& rows, SharedDatabase::Records& records) {
  forEachRow(rows, Failure(3, "::getRecords: detected corrupted record: "),
             [&] { records.push_back(Record::read(rows)); });
}

}  // namespace

// An id of zero means that the table was given by name, the same reading as in prv_tableId.
std::ostream& operator<<(std::ostream& out, const Table& table) {
  return table.id ? out << table.id : out << table.name;
}

// Goes from the cheapest source to the dearest: the id given, the fixed names, the cache, then the
// index. An id that the caller gives is returned as it is, without a check that the group has such
// a table. Throws if the query fails, and returns zero if the name is unknown.
std::uint32_t SharedDatabase::prv_tableId(std::uint32_t groupId, Table table) {
  if (table.id) return table.id;
  if (const std::uint32_t id = fixedTableId(table.name)) return id;
  const std::pair key(groupId, std::string(table.name));
  if (const std::uint32_t id = getCachedTableId(tableIds_, key)) return id;

  Query row(db_, "select TableId from KGXTableIndex where GroupId = @groupId and Name = @name");
  row.bind("@groupId", groupId).bind("@name", table.name);
  // A miss is not cached. Otherwise a table made after a failed lookup would stay hidden.
  if (!row.next()) {
    YUL_LOG(6) << logName << "::findTableId: Cannot find tableId for groupId=" << groupId
               << " tableName=" << table.name;
    return TableId::None;
  }
  std::uint32_t id;
  row >> id;
  // A table that was made in a transaction goes with it, and its id comes back as another's.
  if (!watching_ && db_.database().inTransaction()) {
    // One callback per transaction is enough, and watching_ keeps further lookups from adding
    // more. Suppose a new table gets id 41, is cached and then rolled back: the next new table
    // gets 41 too, and the old name would lead to its records. The callback holds this, so the
    // object must still exist when the transaction ends.
    db_.database().onTransactionComplete([this](bool committed) {
      watching_ = false;
      if (!committed) tableIds_.clear();
    });
    watching_ = true;
  }
  YUL_LOG(7) << logName << "::prv_cacheTableId: group=" << groupId << " table=" << table.name
             << " tableId=" << id;
  return tableIds_[key] = id;
}

// Resets watching_ together with the cache, so that the next lookup within a transaction registers
// its callback anew.
void SharedDatabase::prv_forgetTables() {
  tableIds_.clear();
  watching_ = false;
}

// For callers to whom an unknown table is an error. Readers that call prv_tableId directly go on
// with the id zero and look for rows under that.
std::uint32_t SharedDatabase::prv_expectTableId(std::uint32_t groupId, Table table) {
  const std::uint32_t id = prv_tableId(groupId, table);
  if (!id) throw yul::db::db_error("Cannot find table name");
  return id;
}

// Looks the name up with getTableId, which catches database errors, because createRecord,
// updateRecord and deleteRecord call this before they enter their own succeeds block. A failed
// lookup therefore looks like a missing table to them, and they return false.
std::uint32_t SharedDatabase::prv_existingTable(std::uint32_t groupId, Table table,
                                                const char* operation) {
  const std::uint32_t id = table.id ? table.id : getTableId(groupId, table.name);
  if (!id) {
    YUL_LOG(2) << managerName << operation << "Table does not exist";
    YUL_LOG(6) << managerName << operation << "tableName=" << table.name;
  }
  return id;
}

// Zero stands for an unknown name as well as for a failed lookup; the caller can't tell them
// apart.
std::uint32_t SharedDatabase::getTableId(std::uint32_t groupId, std::string_view name) {
  return orElse(0u, Failure(2, "::getTableId: "), [&] { return prv_tableId(groupId, name); });
}

// A fixed name gives true without a look into the index, whether or not createTable was called for
// it. An error while looking gives false.
bool SharedDatabase::tableExists(std::uint32_t groupId, const std::string& name) {
  return orElse(false, Failure(own(6), "::tableExists: Error while looking up tableId: "),
                [&] { return prv_tableId(groupId, name) != 0; });
}

// Adds the index row, and for some names a second one for a metadata table, in one transaction, so
// that neither is kept without the other. Throws on an empty name and on a name that the group
// already has.
void SharedDatabase::prv_createTable(std::uint32_t groupId, const std::string& name) {
  YUL_LOG(6) << logName << "::createTable(groupId=" << groupId << ", table=" << name << ")";
  YUL_LOG(6) << tableLogName << ": Creating(" << groupId << "," << name << ")";
  if (name.empty()) throw yul::db::db_error("Table name can't be empty");
  yul::db::Transaction transaction(db_.database(), true);
  const auto insert = [&](std::uint32_t id, const std::string& table) {
    Query(db_, "insert into KGXTableIndex (GroupId, TableId, Name) values (@groupId, @id, @name)")
        .bind("@groupId", groupId)
        .bind("@id", id)
        .bind("@name", table)
        .run();
  };

  std::uint32_t id = fixedTableId(name);
  // A fixed name comes with its id, so it skips both the check for an existing table and the
  // search for a free number.
  if (!id) {
    if (prv_tableId(groupId, name)) {
      throw yul::db::db_error("table already exists tableName=" + name);
    }
    // One past the highest id of the group, counted from FirstFree so that the fixed ids have no
    // part in it. Without any such table max gives null and coalesce yields FirstFree; if the
    // highest is FirstFree + 4, the result is FirstFree + 5. Gaps lower down stay empty, but the
    // highest id is given out again once its table is deleted.
    id = Query(db_,
               "select coalesce(max(TableId) + 1, @first) from KGXTableIndex "
               "where GroupId = @groupId and TableId >= @first")
             .bind("@groupId", groupId)
             .bind("@first", TableId::FirstFree)
             .value<std::uint32_t>();
  }
  insert(id, name);
  if (name.starts_with(tables::messages) || name.starts_with(tables::lists)) {
    const std::string companion = tables::metadata + name;
    // deleteGroupTable removes just the table it is given, so the companion may still be there
    // when its table is made a second time. It then keeps its id and its records.
    if (!prv_tableId(groupId, companion)) {
      YUL_LOG(6) << DatabaseGroupTable(groupId, id, name) << ": Creating metadata table "
                 << companion;
      // An id from the search above is past the highest in use, so the one after it is free too:
      // FirstFree + 5 for the table, FirstFree + 6 for its companion.
      insert(id + 1, companion);
    }
  }
  transaction.commit();
}

// Reads the id back through prv_tableId, which also puts it in the cache unless the name is fixed.
// Zero means failure, and that includes a table that already exists.
std::uint32_t SharedDatabase::createTable(std::uint32_t groupId, const std::string& name) {
  return orElse(0u, Failure(2, "::createTable: "), [&] {
    prv_createTable(groupId, name);
    return prv_tableId(groupId, name);
  });
}

// Loads the table with its records into memory. An unknown name and a database error both give an
// empty optional, while a table without records gives a table that is empty.
std::optional<DatabaseGroupTable> SharedDatabase::getTable(std::uint32_t groupId,
                                                           const std::string& name,
                                                           std::optional<std::uint64_t> newerThan) {
  YUL_LOG(6) << logName << "::readTable(groupId=" << groupId << ", table=" << escape(name) << ")";
  return orElse(std::optional<DatabaseGroupTable>(), Failure(2, "::getTable: "),
                [&]() -> std::optional<DatabaseGroupTable> {
                  const std::uint32_t id = prv_tableId(groupId, name);
                  if (!id) return {};
                  YUL_LOG(6) << tableLogName << ": Reading(" << groupId << "," << id << "," << name
                             << ")";
                  DatabaseGroupTable table(groupId, id, name);
                  // Without newerThan the parameter is null and the condition lets each row
                  // through. The bound is exclusive: with 1000, a record of time 1000 stays out
                  // and one of 1001 comes in.
                  Query rows(db_, selectRecords + " and (@newerThan is null or Time > @newerThan)");
                  rows.bind("@groupId", groupId).bind("@tableId", id).bind("@newerThan", newerThan);
                  Records records;
                  readRecords(rows, records);
                  for (auto& record : records) table.add(std::move(record));
                  return table;
                });
}

// Searches the index alone, so a fixed name turns up only if a row was made for it. The old
// content of tables is dropped first, even if the query then fails.
bool SharedDatabase::findTablesLike(std::uint32_t groupId, const std::string& prefix,
                                    TableNames& tables) {
  tables.clear();
  return succeeds(Failure(own(2), "::findTablesLike: error: "), [&] {
    Query rows(db_,
               "select Name, TableId from KGXTableIndex "
               "where GroupId = @groupId and Name like @name escape '\\'");
    // The prefix is escaped so that % and _ in it stand for themselves: "a_b" finds "a_b1" but not
    // "axb1". The escape clause in the query must name the same character that escapeLike puts in.
    rows.bind("@groupId", groupId).bind("@name", yul::db::escapeLike(prefix) + '%');
    while (rows.next()) {
      auto& [name, id] = tables.emplace_back();
      rows >> name >> id;
    }
  });
}

// Zero can mean an empty table, an unknown one or a failed query.
std::uint32_t SharedDatabase::getTableSize(std::uint32_t groupId, Table table) {
  return orElse(0u, Failure(own(2), "::getTableSize: Error: "),
                [&] { return prv_tableSize(groupId, table); });
}

// Counts each row of the table, also those whose Deleted column is set.
std::uint32_t SharedDatabase::prv_tableSize(std::uint32_t groupId, Table table) {
  const std::uint32_t id = prv_tableId(groupId, table);
  YUL_LOG(7) << logName << "::getTableSize: gid=" << groupId << " tid=" << id;
  return Query(db_,
               "select count(*) from KGXRecords where GroupId = @groupId and TableId = @tableId")
      .bind("@groupId", groupId)
      .bind("@tableId", id)
      .value<std::uint32_t>();
}

// Deletes the records but leaves the index row, so the table lives on empty under the same id. An
// unknown table counts as success, and deleteGroupTable builds on that.
bool SharedDatabase::clearGroupTable(std::uint32_t groupId, Table table) {
  return succeeds(Failure(own(2), "::clearGroupTable: Error: "), [&] {
    const std::uint32_t id = prv_tableId(groupId, table);
    if (!id) {
      YUL_LOG(5) << logName
                 << "::clearGroupTable: Ignoring request to delete table that does not exist";
      return;
    }
    Query(db_, "delete from KGXRecords where GroupId = @groupId and TableId = @tableId")
        .bind("@groupId", groupId)
        .bind("@tableId", id)
        .run();
  });
}

bool SharedDatabase::deleteGroupTable(std::uint32_t groupId, Table table) {
  return succeeds(
      Failure(own(2),
              "::deleteGroupTable: Error deleting table from KGXTableIndex with "
              "groupId=",
              groupId, " Error: "),
      [&] {
        yul::db::Transaction transaction(db_.database(), true);
        // clearGroupTable catches its own errors and returns false, so that has to become an
        // exception again. Otherwise the index row would be deleted and committed while the
        // records stayed behind without a name.
        if (!clearGroupTable(groupId, table)) throw yul::db::db_error("cannot delete its records");
        const std::uint32_t id = prv_tableId(groupId, table);
        Query(db_, "delete from KGXTableIndex where GroupId = @groupId and TableId = @tableId")
            .bind("@groupId", groupId)
            .bind("@tableId", id)
            .run();
        // The id may go to the next table that is created, so the old name must not lead to it any
        // longer. If the commit fails, the cache merely lacks an entry that the next lookup
        // restores.
        removeTableIdFromCache(tableIds_, groupId, id);
        transaction.commit();
      });
}

// Opens no transaction and catches nothing. A caller that wants all three deletions or none has to
// hold a transaction around the call and deal with the exception.
void SharedDatabase::prv_deleteGroup(std::uint32_t groupId) {
  YUL_LOG(6) << logName << "::deleteGroup: groupId=" << groupId;
  // Each statement names its parameter @id, which lets one loop bind them all. The row in Groups
  // goes last, after what belongs to it.
  for (const Sql sql : {Sql("delete from KGXRecords where GroupId = @id"),
                        Sql("delete from KGXTableIndex where GroupId = @id"),
                        Sql("delete from Groups where Id = @id")}) {
    Query(db_, sql).bind("@id", groupId).run();
  }
  removeTableIdFromCache(tableIds_, groupId);
}

// Records

bool SharedDatabase::hasRecord(std::uint32_t groupId, Table table, const std::string& key) {
  return orElse(false, Failure(own(3), "::hasRecord: "), [&] {
    Query row(db_,
              "select 1 from KGXRecords "
              "where GroupId = @groupId and TableId = @tableId and Key = @key");
    row.bind("@groupId", groupId).bind("@tableId", prv_tableId(groupId, table)).bind("@key", key);
    if (row.next()) return true;
    YUL_LOG(7) << logName << "::hasRecord: Cannot find record with groupId=" << groupId
               << " tableId=" << table << " and key=" << escape(key);
    return false;
  });
}

// Separates the two outcomes that getRecord merges: an empty optional says that there is no such
// row, an exception that the query failed. prv_getRecordsInRange needs the exception to stop its
// work.
std::optional<Record> SharedDatabase::prv_getRecord(std::uint32_t groupId, Table table,
                                                    const std::string& key) {
  Query row(db_, selectRecords + " and Key = @key");
  row.bind("@groupId", groupId).bind("@tableId", prv_tableId(groupId, table)).bind("@key", key);
  if (row.next()) return Record::read(row);
  YUL_LOG(7) << logName << "::getRecord: Cannot find record with groupId=" << groupId
             << " tableId=" << table << " and key=" << escape(key);
  return {};
}

std::optional<Record> SharedDatabase::getRecord(std::uint32_t groupId, Table table,
                                                const std::string& key) {
  return orElse(std::optional<Record>(),
                Failure(6, "::getRecord: cannot find record with groupId=", groupId,
                        " tableId=", table, " key=", escape(key), ": "),
                [&] { return prv_getRecord(groupId, table, key); });
}

// An unknown table is a failure here, whereas the overload with keys returns true and adds
// nothing.
bool SharedDatabase::getRecords(std::uint32_t groupId, Table table, Records& records) {
  return succeeds(
      Failure(6, "::getRecords: cannot find records with groupId=", groupId, " tableName=", table,
              " "),
      [&] {
        Query rows(db_, selectRecords);
        rows.bind("@groupId", groupId).bind("@tableId", prv_expectTableId(groupId, table));
        readRecords(rows, records);
      });
}

bool SharedDatabase::getRecords(std::uint32_t groupId, Table table,
                                const std::vector<std::string>& keys, Records& records) {
  return succeeds(Failure(6, "::getRecords(keys): cannot find records with "), [&] {
    const std::uint32_t id = prv_tableId(groupId, table);
    // A key that is listed twice must not bring its record twice. A key without a record is passed
    // over silently, so the result can be shorter than the list and has to be matched by key, not
    // by position.
    for (const auto& key : distinct(keys)) {
      Query row(db_, selectRecords + " and Key = @key");
      readRecords(row.bind("@groupId", groupId).bind("@tableId", id).bind("@key", key), records);
    }
    YUL_LOG(6) << logName << "::prv_getRecords: found " << records.size() << " records";
  });
}

// The ends of the range are given as record keys, not as times. Each is looked up first, and a key
// without a record makes the whole call fail instead of leaving that side open.
void SharedDatabase::prv_getRecordsInRange(std::uint32_t groupId, Table table, const Range& range,
                                           Records& records) {
  const std::uint32_t id = prv_tableId(groupId, table);
  const auto timeOf = [&](const std::optional<std::string>& key) -> std::optional<std::uint64_t> {
    if (!key) return {};
    // Passes the id found above, so the table's name is not resolved again for each end.
    const auto record = prv_getRecord(groupId, id, *key);
    if (!record) throw yul::db::db_error("Cannot find record " + *key);
    return record->time;
  };
  const auto after = timeOf(range.after), before = timeOf(range.before);
  // From the anchor on, so that a limit keeps what is next to it.
  const bool ascending = after || (!before && !range.limit && range.oldestFirst);

  // Take times 10 to 50 in steps of ten and a limit of 2. After 10, ascending order gives 20 and
  // 30, where descending would give 50 and 40. Before 50, descending order gives 40 and 30. With
  // no ends at all it gives 50 and 40, the latest. Both comparisons are strict, so the records at
  // the ends are not part of the result.
  Query rows(db_, selectRecords +
                      " and (@after is null or Time > @after)"
                      " and (@before is null or Time < @before)" +
                      (ascending ? Sql(" order by Time asc") : Sql(" order by Time desc")) +
                      " limit @limit");
  rows.bind("@groupId", groupId).bind("@tableId", id).bind("@after", after).bind("@before", before);
  // Minus one stands for no limit, so the query text is the same in both cases.
  rows.bind("@limit", range.limit ? std::int64_t{*range.limit} : -1);
  // Collected apart from the caller's vector, because the reversal must turn only the new rows. If
  // reading throws, records is still as it was.
  Records found;
  readRecords(rows, found);
  // The query's order served the limit; now the rows get the order that was asked for. Before 50
  // with a limit of 2 gave 40, 30, which becomes 30, 40 for oldestFirst.
  if (ascending != range.oldestFirst) std::ranges::reverse(found);
  std::ranges::move(found, std::back_inserter(records));
  YUL_LOG(6) << logName << "::prv_getRecordsInRange: found " << records.size() << " records";
}

bool SharedDatabase::getRecordsInRange(std::uint32_t groupId, Table table, const Range& range,
                                       Records& records) {
  return succeeds(Failure(6, "::getRecordsInRange: cannot find records with groupId=", groupId,
                          " tableId=", table, " "),
                  [&] { prv_getRecordsInRange(groupId, table, range, records); });
}

// Latest means the highest Time; between equal times the query sets no preference.
std::optional<Record> SharedDatabase::prv_getLatestRecord(std::uint32_t groupId, Table table) {
  Query row(db_, selectRecords + " order by Time desc limit 1");
  row.bind("@groupId", groupId).bind("@tableId", prv_tableId(groupId, table));
  return firstRow(row, Record::read);
}

// Does not look at what kind of record it gets, so the table passed in decides whether it is a
// task item.
std::optional<Record> SharedDatabase::getLatestTaskItemRecord(std::uint32_t groupId, Table table) {
  return orElse(std::optional<Record>(),
                Failure(2, "::getLatestTaskItemRecord: Cannot load latest task item for group=",
                        groupId, ": "),
                [&] {
                  auto record = prv_getLatestRecord(groupId, table);
                  if (!record) {
                    YUL_LOG(7) << logName
                               << "::getLatestTaskItem: Cannot find record with groupId=" << groupId
                               << " tableId=" << table;
                  }
                  return record;
                });
}

// Returns a default Pin if the record is missing or can't be read.
yul::pin::Pin SharedDatabase::findRecordCreatorPin(std::uint32_t groupId, Table table,
                                                   const std::string& key) {
  const auto record = getRecord(groupId, table, key);
  return record ? record->pinCreator : yul::pin::Pin();
}

// Shared by createRecord and updateRecord, whose statements must use the parameter names that
// Record::bind fills. It changes the caller's record before binding it: the author becomes the own
// profile, and a time of zero, meaning not set, becomes now. A record that was read before and is
// written back keeps its old time unless the caller resets it.
void SharedDatabase::prv_writeRecord(const SqlText& sql, std::uint32_t groupId,
                                     std::uint32_t tableId, Record& record) {
  record.setAuthor(profile_.pin, profile_.registrationId);
  if (!record.time) record.time = utils::nowMs();
  Query query(db_, sql);
  record.bind(query.bind("@groupId", groupId).bind("@tableId", tableId));
  query.run();
  YUL_LOG(6) << logName << "::prv_writeRecord: gid=" << groupId << " tid=" << tableId
             << " key=" << escape(record.key) << " at " << record.time;
  YUL_LOG(7) << logName << "::prv_writeRecord: " << record;
}

bool SharedDatabase::createRecord(std::uint32_t groupId, Table table, Record& record) {
  // The parameters must stand in the order of Record::columns, which is defined elsewhere; a
  // column added there needs its parameter here.
  static const SqlText insert =
      Sql("insert into KGXRecords (GroupId, TableId, ") + Record::columns +
      ") values (@groupId, @tableId, @time, @timeReceived, @deleted, @pinA, @pinC, "
      "@registrationId, @expiry, @key, @value)";
  const std::uint32_t id = prv_existingTable(groupId, table, "::createRecord: ");
  // The id is tested first, so nothing is ever written under the id zero.
  return id &&
         succeeds(Failure(own(2), "::createRecord: Error creating record ", record,
                          " in database for groupId=", groupId, " and tableId=", id, " Error: "),
                  [&] { prv_writeRecord(insert, groupId, id, record); });
}

// The key, group and table find the row, and the other columns are overwritten from the record,
// the creator included. The record should therefore be a complete one: with just a key and a value
// filled in, the rest would be replaced by defaults.
bool SharedDatabase::updateRecord(std::uint32_t groupId, Table table, Record& record) {
  const std::uint32_t id = prv_existingTable(groupId, table, "::prv_updateRecord: ");
  return id &&
         succeeds(Failure(2, "::prv_updateRecord: Error updating record ", record,
                          " in database for groupId=", groupId, " and tableId=", id, " Error: "),
                  [&] {
                    prv_writeRecord(
                        Sql("update KGXRecords set Time = @time, "
                            "TimeReceived = @timeReceived, Deleted = @deleted, "
                            "PinAuthor = @pinA, PinCreator = @pinC, "
                            "CreatorRegistrationId = @registrationId, Expiry = @expiry, "
                            "Value = @value where Key = @key and GroupId = @groupId "
                            "and TableId = @tableId"),
                        groupId, id, record);
                  });
}

// Removes the row itself, in contrast to an update that sets its Deleted column. A key that is not
// there is no error.
bool SharedDatabase::deleteRecord(std::uint32_t groupId, Table table, const std::string& key) {
  const std::uint32_t id = prv_existingTable(groupId, table, "::deleteRecord: ");
  return id &&
         succeeds(Failure(2, "::deleteRecord: Error deleting record with key=", escape(key),
                          " in database for groupId=", groupId, " and tableId=", id, " Error: "),
                  [&] {
                    Query(db_,
                          "delete from KGXRecords where GroupId = @groupId "
                          "and TableId = @tableId and Key = @key")
                        .bind("@groupId", groupId)
                        .bind("@tableId", id)
                        .bind("@key", key)
                        .run();
                  });
}

// Goes by Time, not by the Expiry column, and includes the limit itself: with 1000, a record of
// time 1000 is deleted here but kept by deleteRecordsOlderThan. Returns how many rows went, or
// zero on failure.
std::uint32_t SharedDatabase::deleteExpiredRecords(std::uint32_t groupId, Table table,
                                                   std::uint64_t time) {
  return orElse(0u, Failure(2, "::deleteExpiredRecords: "), [&] {
    return static_cast<std::uint32_t>(Query(db_,
                                            "delete from KGXRecords where GroupId = @groupId "
                                            "and TableId = @tableId and Time <= @time")
                                          .bind("@groupId", groupId)
                                          .bind("@tableId", prv_tableId(groupId, table))
                                          .bind("@time", time)
                                          .run());
  });
}

// Takes ids that are already resolved and clears all the tables in one transaction. If one of them
// fails, the count is dropped and zero returned. An id listed twice does no harm, since its second
// pass finds nothing left.
std::uint32_t SharedDatabase::deleteRecordsOlderThan(std::uint32_t groupId,
                                                     const std::vector<std::uint32_t>& tableIds,
                                                     std::uint64_t time) {
  return orElse(0u, Failure(2, "::deleteRecordsOlderThan: "), [&] {
    yul::db::Transaction transaction(db_.database(), true);
    std::uint32_t deleted = 0;
    for (const std::uint32_t id : tableIds) {
      Query query(db_,
                  "delete from KGXRecords where GroupId = @groupId "
                  "and TableId = @tableId and Time < @time");
      query.bind("@groupId", groupId).bind("@tableId", id).bind("@time", time);
      deleted += static_cast<std::uint32_t>(query.run());
    }
    transaction.commit();
    return deleted;
  });
}

}  // namespace kgx::database
