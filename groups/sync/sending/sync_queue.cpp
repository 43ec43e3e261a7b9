/*
 * Gathers changes to one group's records and carries them out together. The add functions only
 * append to tables_ and records_; process() then creates the local tables, stores updates and
 * deletions within a transaction, and after the commit hands the same records to
 * prv_sendRecordMessages. On the way prv_update and prv_delete complete the queued records in
 * place, with time, author and creator, so what goes out is what was stored. Removals of members
 * come last, through the key manager. Destinations have to be set before process(), since they
 * decide whether anything is sent.
 */
#include "groups/sync/sending/sync_queue.h"

#include <algorithm>

#include "groups/common/constants.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/lazy_transaction.h"
#include "groups/sync/keys/key_manager.h"
#include "runtime/log/log.h"
#include "runtime/log/names.h"

namespace kgx::sync {

std::ostream& operator<<(std::ostream& out, OpType operation) {
  return yul::log::printName(
      out, operation,
      {{OpType::Update, "Update"}, {OpType::Delete, "Delete"}, {OpType::Send, "Send"}});
}

std::ostream& operator<<(std::ostream& out, const SyncQueue& queue) {
  out << queue.group_ << " to=" << queue.destinations << (queue.hello ? " Hello=1" : "")
      << (queue.ping ? " Ping=1" : "") << " records=" << queue.records_.size();
  for (const auto& queued : queue.records_) out << "\n  " << queued.table << ' ' << queued.record;
  for (const auto& table : queue.tables_) out << "\n  CreateTable: " << table.name;
  return out;
}

void SyncQueue::add(std::string table, database::Record record, OpType operation) {
  records_.push_back({std::move(table), std::move(record), operation});
}

// The key is enough: prv_delete fills in the time, the author and the creator.
void SyncQueue::addKey(std::string table, std::string key) {
  add(std::move(table), database::Record(std::move(key)), OpType::Delete);
}

void SyncQueue::addCreateTable(std::string table, bool createLocally) {
  tables_.push_back({std::move(table), createLocally});
}

void SyncQueue::addAllMembers() {
  destinations = {};
  if (core_.db.listGroupMemberPins(group_.id(), destinations, false)) return;
  // Whatever a failed read has put there is dropped, so that no partial list serves as the
  // destinations.
  destinations = {};
  throw exception("Cannot read member PINs");
}

bool SyncQueue::Queued::isSendable() const {
  if (skipped || tables::isLocal(table)) return false;
  // A member's record whose value is there but empty is held back; one without a value, or with a
  // filled one, may go.
  return table != tables::groupMembers || !record.bytes() || !record.bytes()->empty();
}

void SyncQueue::process() {
  YUL_LOG(8) << logName << "::process: " << *this;
  const std::uint64_t now = utils::nowMs();
  for (const auto& table : tables_) {
    // The other new tables are only announced to the destinations.
    if (table.createLocally) prv_findOrCreateTable(table.name);
  }

  bool allDelivered = false;
  std::vector<const database::Record*> removals;  // the keys are needed until the message is made
  database::LazyTransaction transaction(core_.db.database());
  for (auto& queued : records_) {
    if (queued.operation == OpType::Send) {
      // A record that already has a time keeps it, so a passed-on record doesn't look newer than
      // it is.
      if (!queued.record.time) queued.record.time = now;
      continue;
    }
    transaction.begin();
    try {
      if (queued.operation == OpType::Update) {
        prv_update(queued, now);
      } else if (prv_delete(queued, now)) {
        // A deletion in a local table isn't sent, so it doesn't call for the closing message
        // either.
        allDelivered |= queued.isSendable();
        // The pointer holds until the removals below, because records_ neither grows nor shrinks
        // before it is cleared.
        if (queued.table == tables::groupMembers) removals.push_back(&queued.record);
      } else {
        // Keeps isSendable() from letting out the deletion of something this device doesn't have.
        queued.skipped = true;
      }
    } catch (const exception& error) {
      YUL_LOG(2) << logName << "::process: "
                 << "opType=" << queued.operation << " groupId=" << group_.id()
                 << " Record=" << queued.record << " Error: " << error.what();
      throw;
    }
  }
  transaction.commit();

  // Comes after the commit, so the members don't hear of a change that failed to be stored.
  if (!destinations.pins().empty()) prv_sendRecordMessages(allDelivered);
  // What only this device does, as when the server's list names other PINs, removes nobody.
  const bool isTold = !destinations.pins().empty();
  for (const auto* removal : removals) {
    if (!core_.keyManager.deleteMemberKey(group_.id(), utils::pin::fromString(removal->key),
                                          isTold ? std::optional(removal->time) : std::nullopt))
      throw exception("Cannot delete delayed record");
  }
  // Must follow the removals, which point into records_. The destinations and sendOptions stay as
  // they are for the next round.
  tables_.clear();
  records_.clear();
  hello = ping = false;
}

std::uint32_t SyncQueue::prv_findOrCreateTable(const std::string& table) {
  // An id of 0 means that there is no such table.
  if (const auto id = core_.db.getTableId(group_.id(), table)) return id;
  if (const auto id = core_.db.createTable(group_.id(), table)) {
    YUL_LOG(7) << logName << "::prv_findOrCreateTable: table=" << table << " tableId=" << id
               << " groupId=" << group_.id();
    return id;
  }
  YUL_LOG(2) << logName << "::prv_findOrCreateTable: "
             << "cannot create table for groupId=" << group_.id();
  throw exception("Cannot create table");
}

// The members only take what is newer than theirs, whatever this device's clock says.
std::uint64_t SyncQueue::prv_timeOfChange(std::uint32_t tableId, const std::string& key,
                                          std::uint64_t now) {
  const auto stored = core_.db.getRecord(group_.id(), tableId, key);
  // With a stored time of 5000 and a clock at 4000 the change gets 5001; with a clock at 9000 it
  // gets 9000.
  return stored ? std::max(now, stored->time + 1) : now;
}

void SyncQueue::prv_update(Queued& queued, std::uint64_t now) {
  auto& record = queued.record;
  const std::uint32_t tableId = prv_findOrCreateTable(queued.table);
  const Pin creator = core_.db.findRecordCreatorPin(group_.id(), tableId, record.key);
  // An empty creator PIN stands for a record that doesn't exist yet, so there is no stored time to
  // exceed.
  if (creator == Pin()) {
    if (!record.time) record.time = now;
    record.setAuthor(core_.profile.pin, core_.profile.registrationId);
    if (!core_.db.createRecord(group_.id(), tableId, record))
      throw exception("Cannot create record");
    return;
  }
  // A time set by the caller is taken as it is, even if the stored one is later.
  if (!record.time) record.time = prv_timeOfChange(tableId, record.key, now);
  record.pinAuthor = core_.profile.pin;
  // A change replaces the author, but whoever created the record remains its creator.
  record.pinCreator = creator;
  if (!core_.db.updateRecord(group_.id(), tableId, record)) throw exception("Cannot update record");
}

// False: there is no such record. That of a member stays for now.
bool SyncQueue::prv_delete(Queued& queued, std::uint64_t now) {
  auto& record = queued.record;
  const std::uint32_t tableId = core_.db.getTableId(group_.id(), queued.table);
  if (!tableId) {
    YUL_LOG(2) << logName << "::prv_findOrCreateTable: "
               << "cannot find table for groupId=" << group_.id();
    YUL_LOG(6) << logName << "::process: "
               << "skipped deletion of record in non-existent table groupId=" << group_.id()
               << " table=" << queued.table;
    return false;
  }
  const Pin creator = core_.db.findRecordCreatorPin(group_.id(), tableId, record.key);
  if (creator == Pin()) {
    YUL_LOG(6) << logName << "::process: "
               << "skipped deletion of non-existent record groupId=" << group_.id()
               << " tableId=" << tableId << " recordKey=" << record.key;
    return false;
  }
  record.pinAuthor = core_.profile.pin;
  record.pinCreator = creator;
  // Unlike in an update, a time set by the caller is overwritten.
  record.time = prv_timeOfChange(tableId, record.key, now);
  record.clearValue();
  // Removing a member's record is left to process(), which does it once the message has been made.
  if (tableId != TableId::GroupMembers && !core_.db.deleteRecord(group_.id(), tableId, record.key))
    throw exception("Cannot delete record");
  return true;
}

}  // namespace kgx::sync
