/*
 * Decides whether a member's record is taken, brings the database in line with it and passes it to
 * its handler. handleRecordMessage leads the way: admission, the check of a registration id, the
 * lookup of the kind, then prv_processRecord for the kinds that are stored, and last the handler.
 * prv_processRecord compares the record with the stored one and sets in.operation, on which the
 * write and the handlers rely. A record that loses is a normal outcome and returns true; false is
 * kept for failures to write.
 */
#include "groups/sync/receiving/record_rules.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/group/group_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/receiving/member_info_records.h"
#include "groups/sync/receiving/record_kinds.h"
#include "groups/sync/sending/member_requests.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"

namespace kgx::sync {

namespace {

using database::Record;
using enum RecordOperation;

constexpr auto& logName = GroupSyncReceiver::logName;
constexpr char weighing[] = "::prv_processRecord: ";

}  // namespace

// Taken by value, because the operation and tableCreated are filled in on the way to the handler.
void RecordRules::handleRecordMessage(ReceivedRecord in) {
  if (!prv_isAdmitted(in)) return;
  YUL_LOG(5) << logName << " <Record> id=" << in.messageId << " groupId=" << in.groupId
             << " table=" << printableName(in.table) << ' ' << in.record
             << " from pin=" << in.sender;
  // Comes after admission and before storing: the check may remove other members who hold the same
  // id, which a dropped record must not bring about.
  if (in.table == tables::memberInfo && in.record.key.ends_with("/R") &&
      !owner_.memberInfo->validateMemberInfo(in)) {
    YUL_LOG(5) << logName << " </Record> not saving MI/R.";
    return;
  }
  const RecordKind* kind = findRecordKind(in.table);
  // A table without a kind is stored too, it just has no handler.
  const bool isStored = !kind || kind->when != RecordKind::InsteadOfStoring;
  // A kind that isn't stored skips prv_processRecord, so its handler sees the default operation,
  // Created.
  if (isStored && !prv_processRecord(in)) {
    YUL_LOG(2) << logName << " </Record> cannot write to database";
  } else if (!kind) {
    YUL_LOG(6) << logName << " </Record> ignored " << printableName(in.table);
  } else if ((kind->when == RecordKind::IfApplied && in.isIgnored()) ||
             kind->handle({core_, owner_}, in) || !isStored) {
    // The handler has run inside the condition above, unless its kind is IfApplied and the stored
    // record won. For a kind that isn't stored, a false from the handler ends here as well and
    // isn't logged as a failure.
    YUL_LOG(6) << logName << " </Record>";
  } else {
    YUL_LOG(2) << logName << " </Record> handler failed";
  }
}

// Refuses by table, key and sender, before any table is created or record compared. A dropped
// record leaves nothing but a line in the log.
bool RecordRules::prv_isAdmitted(const ReceivedRecord& in) {
  const std::string& key = in.record.key;
  const auto drop = [&](const char* what) {
    YUL_LOG(6) << logName << " dropping " << what << " for table=" << printableName(in.table);
    return false;
  };
  if (!isSharedTable(in.table)) return drop("record");
  if (in.table.starts_with(tables::metadata) && key == keys::owner) return drop("Owner record");
  if (in.table.starts_with(tables::listsMetadata) && key == keys::ttl) return drop("TTL record");
  // Only admins delete conversations.
  if (in.table.starts_with(tables::messagesMetadata) && key == keys::epoch &&
      !core_.db.isMemberAdmin(in.groupId, in.sender)) {
    // It is the sender who must be an admin, not the author: an admin's epoch record passed on by
    // a non-admin is dropped too.
    return drop("Epoch record of a non-admin");
  }
  if (in.table == tables::server && key == keys::serverGroupId && !prv_mayHaveServerId(in))
    return drop("another group's server id");
  return true;
}

// By its id there, a group is found when a member recovers it.
bool RecordRules::prv_mayHaveServerId(const ReceivedRecord& in) {
  // A deletion names no id that could belong to another group.
  if (!in.record.text()) return true;
  const auto holder = core_.db.readGroupByServerId(*in.record.text());
  if (holder && holder->id() != in.groupId) return false;
  // The id may also be awaited by a restore. If that one has a provisional name there is nothing
  // to compare; otherwise this group must bear the same unique name, and a group that can't be
  // read is refused.
  const auto restore = core_.db.getGroupRestore(*in.record.text());
  if (!restore || restore->groupUniqueName.starts_with(core::Restorer::provisionalName))
    return true;
  const auto group = core_.db.readGroup(in.groupId);
  return group && group->uniqueName() == restore->groupUniqueName;
}

// Members pass on each other's captions, but only the owner of a picture changes its own.
bool RecordRules::prv_mayReplace(const ReceivedRecord& in, const Record& stored) const {
  // The sender is compared with the creator in the stored record, as the incoming one carries a
  // creator of its own. Deletions pass here and are weighed by time and table.
  if (in.table != tables::pictureCaptions || in.isDeletion() || in.sender == stored.pinCreator)
    return true;
  YUL_LOG(5) << logName << weighing
             << "ignoring the caption of another's picture from pin=" << in.sender;
  return false;
}

// The newer record wins, and mostly any deletion. Sets the operation; false is a failure.
bool RecordRules::prv_processRecord(ReceivedRecord& in) {
  // 0 means that the group has no such table yet.
  std::uint32_t tableId = core_.db.getTableId(in.groupId, in.table);
  if (!tableId && !in.isDeletion()) {  // what is gone already needs none
    YUL_LOG(7) << logName << weighing << "creating table";
    tableId = owner_.createTable(in.groupId, in.table);
    if (!tableId) {
      YUL_LOG(2) << logName << weighing << "cannot create DatabaseGroupTable";
      return false;
    }
    in.tableCreated = true;
  }
  const auto stored = core_.db.getRecord(in.groupId, tableId, in.record.key);
  if (!stored) {
    // The limit applies to members not stored so far, so known ones can still be updated in a full
    // group. UpdateIgnored makes the members' handler do nothing, and true tells that nothing
    // failed.
    if (tableId == TableId::GroupMembers && !in.isDeletion() &&
        !core_.groups.takesNewMember(in.groupId, in.sender)) {
      YUL_LOG(3) << logName << weighing << "too many members; ignoring a new one";
      in.operation = UpdateIgnored;
      return true;
    }
    // There is nothing to delete, but kinds that are Always still hear of it; the members' handler
    // uses this for the greeting.
    in.operation = in.isDeletion() ? DeleteIgnored : Created;
    YUL_LOG(6) << logName << weighing
               << (in.isDeletion() ? "ignoring delete record (record already deleted)"
                                   : "creating record");
    return in.isDeletion() || prv_writeRecord(in, tableId);
  }

  YUL_LOG(6) << logName << weighing << "record exists: localRecordTime=" << stored->time
             << " rcvRecordTime=" << in.record.time;
  // The time must be strictly newer: against a stored 100, an incoming 101 wins and a second copy
  // with 100 changes nothing.
  bool wins = stored->time < in.record.time && prv_mayReplace(in, *stored);
  if (!wins && tableId == TableId::GroupMembers) {
    // Members have rules of their own for older records, so the branch for old deletions below
    // never applies to them.
    wins = prv_olderMemberRecordWins(in, *stored);
  } else if (!wins && in.isDeletion() && tableId >= TableId::FirstFree) {
    // From FirstFree on, a deletion wins whatever its time: one of 150 removes a record of 200. In
    // tables with lower ids the time decides.
    YUL_LOG(5) << logName << weighing << "processing an old delete message";
    wins = true;
  }
  if (!wins) {
    YUL_LOG(6) << logName << weighing << "ignoring " << (in.isDeletion() ? "delete" : "update")
               << " record (timestamp in db is newer)";
    in.operation = in.isDeletion() ? DeleteIgnored : UpdateIgnored;
    return true;
  }
  // Has to be set before the write, since prv_writeRecord chooses between creating and updating by
  // it.
  in.operation = in.isDeletion() ? Deleted : Updated;
  YUL_LOG(6) << logName << weighing << (in.isDeletion() ? "deleting record" : "updating record");
  // Behind a placeholder, a member was neither shown nor greeted.
  if (in.operation == Updated && tableId == TableId::GroupMembers &&
      stored->time == MemberRequests::placeholderTime)
    in.operation = Created;
  // Turning Updated into Created above doesn't lead to a second createRecord: it concerns
  // GroupMembers, which prv_writeRecord hands to the key manager before it looks at the operation.
  return in.isDeletion() ? prv_deleteRecord(in, tableId) : prv_writeRecord(in, tableId);
}

// A member may always leave, and the inviter's record replaces one that was made here.
bool RecordRules::prv_olderMemberRecordWins(const ReceivedRecord& in, const Record& stored) {
  const Record& record = in.record;
  YUL_LOG(5) << logName << weighing
             << "older timestamp in incoming ~GroupMembers from pin=" << in.sender
             << " record: groupId=" << in.groupId << " key=" << record.key
             << " time=" << record.time << " author pin=" << record.pinAuthor
             << " creator pin=" << record.pinCreator << " existing record: time=" << stored.time
             << " creator pin=" << stored.pinCreator;
  if (!in.isDeletion()) {
    // A record with a time of receipt came from a member and stands against older ones; one
    // without it gives way to the incoming record, even an older one.
    if (stored.timeReceived) return false;
    YUL_LOG(5) << logName << weighing
               << "remote Time override, update ~GroupMembers record: groupId=" << in.groupId
               << ", key=" << record.key;
    return true;
  }
  // A deletion exactly one unit older than the stored record is ignored: 999 against 1000, while
  // 998 goes on to the checks below. This comes before the look at the sender, so it holds for a
  // member's own deletion too.
  if (record.pinCreator == Pin() || record.time + 1 == stored.time) {
    YUL_LOG(5) << logName << weighing
               << "ignoring delete ~GroupMember from QSOS device pin=" << in.sender;
    return false;
  }
  // Keys of this table are pins, so this is the member whose record it is. As members pass on each
  // other's records, the sender is what shows that someone leaves by choice.
  if (in.sender == stored.key) {
    YUL_LOG(5) << logName << weighing << "delete ~GroupMember at members request";
    return true;
  }
  if (!stored.timeReceived) {
    YUL_LOG(5) << logName << weighing
               << "received delete ~GroupMember waiting for Inviter's ~GroupMember";
  }
  // The deletion loses and the member stays, but for anyone except the user the moment it came is
  // noted, in milliseconds, under a key made of the group and the member.
  if (core_.profile.pin != stored.key) {
    YUL_LOG(5) << logName << weighing
               << "creating special record for member, groupId=" << in.groupId
               << ", pin=" << stored.key;
    core_.db.setSpecialRecord(special_records::ignoreDeleteOf(in.groupId) + stored.key,
                              std::to_string(utils::nowMs()));
  }
  return false;
}

// The try spans the whole body, so a crypto_error from the key manager becomes a false, which the
// caller logs as a failed write. Exceptions of other types pass through.
bool RecordRules::prv_writeRecord(ReceivedRecord& in, std::uint32_t tableId) try {
  // Members and the symmetric key go through the key manager instead of a plain write to the
  // table. The update of the symmetric key returns nothing here, so it reports failure by
  // throwing.
  if (tableId == TableId::GroupMembers)
    return core_.keyManager.createMemberKeyRecord(in.groupId, in.record);
  if (tableId == TableId::Admin && in.record.key == keys::symmetricKey) {
    core_.keyManager.updateSymmetricKeyFromRecord(in.groupId, in.record);
    return true;
  }
  return in.operation == Created ? core_.db.createRecord(in.groupId, tableId, in.record)
                                 : core_.db.updateRecord(in.groupId, tableId, in.record);
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(2) << logName << " Cannot update symmetric key: " << error.what();
  return false;
}

// A member's key is removed by the key manager, which also gets the time of the deletion. If the
// record's key is no pin, nothing is deleted and the result is false.
bool RecordRules::prv_deleteRecord(const ReceivedRecord& in, std::uint32_t tableId) {
  if (tableId != TableId::GroupMembers)
    return core_.db.deleteRecord(in.groupId, tableId, in.record.key);
  if (const Pin member = utils::pin::fromString(in.record.key); member != Pin())
    return core_.keyManager.deleteMemberKey(in.groupId, member, in.record.time);
  YUL_LOG(2) << logName << "::prv_deleteRecord:  Could not construct Pin from key="
             << utils::escape(in.record.key);
  return false;
}

}  // namespace kgx::sync
