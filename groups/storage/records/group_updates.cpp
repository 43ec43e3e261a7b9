/*
 * Keeps the updates of a group as records in a table of their own, with the update's id as key and
 * its encoded bytes as value. Reading, by range, by id or across all groups, goes through
 * prv_parseUpdates, which leaves out records it can't decode and appends the rest to the caller's
 * list. The record's time orders the updates, and is kept apart from the timestamp inside the
 * value.
 */
#include <algorithm>

#include "groups/common/text.h"
#include "groups/storage/database_manager.h"

namespace kgx::database {

bool DatabaseManager::addUpdate(std::uint32_t groupId, const data::GroupUpdateItem& item) {
  // The record carries no time, so createRecord gives it the current one. An id that is already
  // there makes this fail; changes go through updateGroupUpdateItem.
  return check(
      createRecord(groupId, tables::updates, Record::ofBytes(item.updateId, item.toByteVector())),
      2, "::addUpdate: Error adding update in database for groupId=", groupId);
}

bool DatabaseManager::updateGroupUpdateItem(std::uint32_t groupId,
                                            const data::GroupUpdateItem& item) {
  auto record = getRecord(groupId, tables::updates, item.updateId);
  if (record) {
    record->setBytes(item.toByteVector());
    record->time = std::min(record->time, utils::nowMs());  // one that is read isn't new again
  }
  // The record is dereferenced just when it was found; a missing one ends in the same logged
  // failure as a failed write.
  return check(record && updateRecord(groupId, tables::updates, std::move(*record)), 2,
               "::updateGroupUpdateItem: failed to update record for groupId=", groupId);
}

std::uint32_t DatabaseManager::getUpdateCount(std::uint32_t groupId) {
  return getTableSize(groupId, tables::updates);
}

// Answers the time of the oldest one that is an update, or 0.
std::uint64_t DatabaseManager::prv_parseUpdates(std::uint32_t groupId, const Records& records,
                                                Updates& items) {
  std::uint64_t oldest = 0;
  for (const auto& record : records) {
    if (!record.bytes()) {
      YUL_LOG(2) << managerName << "::prv_parseUpdates: doesn't contain byteArray, record type: "
                 << std::uint32_t{record.type()};
      continue;
    }
    auto item = data::GroupUpdateItem::fromByteVector(groupId, callbacks_.contactNameFromPin,
                                                      *record.bytes(), record.key);
    if (!item) {
      YUL_LOG(2) << managerName << "::prv_parseUpdates: update " << record.key
                 << " couldn't be created from byte vector";
      continue;
    }
    items.push_back(std::move(*item));
    // 0 stands for none so far, so the first time is taken as it is: 5 and then 3 give 5, then 3.
    oldest = oldest ? std::min(oldest, record.time) : record.time;
  }
  YUL_LOG(7) << managerName << "::prv_parseUpdates: finished. Oldest timestamp: " << oldest;
  return oldest;
}

std::optional<std::uint64_t> DatabaseManager::getGroupUpdates(std::uint32_t groupId,
                                                              const Range& range, Updates& items) {
  using Answer = std::optional<std::uint64_t>;
  if (range.limit) YUL_LOG(6) << managerName << "::getGroupUpdates: maxSize=" << *range.limit;
  // An empty answer means failure, which keeps it apart from 0, the answer when no update was
  // read.
  return orElse(Answer(), Failure(2, "::getGroupUpdates: "), [&]() -> Answer {
    if (groupId) {
      Records records;
      prv_getRecordsInRange(groupId, tables::updates, range, records);
      return prv_parseUpdates(groupId, records, items);
    }
    // Across all groups the newest time is answered, not the oldest. The range has no part in this
    // query, which stops at 200 records.
    std::uint64_t newest = 0;
    yul::db::Query rows(*this, yul::db::Sql("select R.GroupId, ") + Record::columns +
                                   " from KGXTableIndex T join KGXRecords R on"
                                   " R.GroupId = T.GroupId and R.TableId = T.TableId"
                                   " where T.Name = @name order by Time desc limit 200");
    rows.bind("@name", tables::updates);
    while (rows.next()) {
      std::uint32_t id;
      // The group's id is selected first and must be read before Record::read takes the columns
      // that follow.
      rows >> id;
      // Inside the loop, so that a record that can't be read costs just itself and not the rest of
      // the list.
      try {
        newest = std::max(newest, prv_parseUpdates(id, {Record::read(rows)}, items));
      } catch (const yul::db::db_error& e) {
        YUL_LOG(3) << managerName << "::getGroupUpdates: " << e.what();
      }
    }
    return newest;
  });
}

bool DatabaseManager::getGroupUpdatesById(std::uint32_t groupId,
                                          const std::vector<std::string>& updateIds,
                                          Updates& items) {
  Records records;
  // Ids that aren't found don't count as failure; they are just absent from items.
  if (!getRecords(groupId, tables::updates, updateIds, records)) return false;
  prv_parseUpdates(groupId, records, items);
  return true;
}

std::uint64_t DatabaseManager::getLatestGroupUpdateTimestamp(std::uint32_t groupId) {
  Updates items;
  if (!check(
          getGroupUpdates(groupId, {.limit = 1}, items).has_value(), 2,
          "::getLatestGroupUpdateTimestamp: Cannot get latest group update timestamp for groupId=",
          groupId)) {
    return 0;
  }
  // Answers the timestamp from the update itself, not its record's time. A group without updates
  // falls back to when the user joined.
  return items.empty() ? getSelfJoinTimeForGroup(groupId) : items.front().timestamp;
}

}  // namespace kgx::database
