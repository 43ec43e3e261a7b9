#include "groups/storage/device/restore_store.h"

#include "groups/common/text.h"
#include "groups/storage/connection.h"

namespace kgx::database {

namespace {

using data::GroupRestore;
using yul::db::Query;
using yul::db::Sql;

constexpr const char* logName = "KGX::database::GeneralDatabase";

constexpr Sql selectRestores =
    "select RestoreStatusId, GroupName, GroupUniqueName, RestoreState, PreviousState, TimeStamp "
    "from RestoreTable";

GroupRestore readRestore(Query& row) {
  GroupRestore restore;
  row >> restore.restoreStatusId >> restore.groupName >> restore.groupUniqueName >> restore.state >>
      restore.previousState >> restore.timestamp;
  return restore;
}

}  // namespace

std::optional<GroupRestore> RestoreStore::createGroupRestore(const std::string& restoreStatusId,
                                                             const std::string& groupName,
                                                             const std::string& groupUniqueName,
                                                             State::type state) {
  YUL_LOG(6) << logName << "::createGroupRestore restoreStatusId=" << restoreStatusId
             << ", groupName=" << groupName;
  return orElse(std::optional<GroupRestore>(), Failure(2, "::createGroupRestore: "), [&] {
    const GroupRestore restore{restoreStatusId, groupName, groupUniqueName,
                               state,           state,     utils::nowMs()};
    Query(db_,
          "insert into RestoreTable (RestoreStatusId, GroupName, GroupUniqueName, RestoreState, "
          "PreviousState, TimeStamp) values (@id, @name, @uniqueName, @state, @state, @now)")
        .bind("@id", restoreStatusId)
        .bind("@name", groupName)
        .bind("@uniqueName", groupUniqueName)
        .bind("@state", state)
        .bind("@now", restore.timestamp)
        .run();
    return std::optional(restore);
  });
}

std::optional<GroupRestore> RestoreStore::getGroupRestore(const std::string& restoreStatusId) {
  return orElse(std::optional<GroupRestore>(), Failure(2, "::getGroupRestore: "), [&] {
    Query row(db_, selectRestores + " where RestoreStatusId = @id");
    auto restore = firstRow(row.bind("@id", restoreStatusId), readRestore);
    YUL_LOG(6) << managerName << "::getGroupRestore: " << (restore ? "Found" : "Cannot find")
               << " restoreStatusId=" << restoreStatusId;
    return restore;
  });
}

std::optional<GroupRestore> RestoreStore::getGroupRestoreFromUniqueName(
    const std::string& uniqueName) {
  return orElse(
      std::optional<GroupRestore>(), Failure(2, "::getGroupRestoreFromUniqueName: "), [&] {
        Query row(db_, selectRestores + " where GroupUniqueName = @name");
        auto restore = firstRow(row.bind("@name", uniqueName), readRestore);
        YUL_LOG(6) << managerName
                   << "::getGroupRestoreFromUniqueName: " << (restore ? "Found" : "Cannot find")
                   << " groupUniqueName=" << uniqueName;
        return restore;
      });
}

bool RestoreStore::hasGroupRestoreWithDisplayName(const std::string& name) {
  return orElse(false, Failure(2, "::hasGroupRestoreWithDisplayName: "), [&] {
    return Query(db_, "select 1 from RestoreTable where GroupName = @name")
        .bind("@name", name)
        .next();
  });
}

bool RestoreStore::listRestorableGroups(std::vector<GroupRestore>& restores) {
  return succeeds(Failure(2, "::listRestorableGroups: "), [&] {
    Query rows(db_, selectRestores + " where RestoreState != @successful");
    rows.bind("@successful", State::RecoverySuccessful);
    forEachRow(rows, Failure(2, ": Skipping a restore: "),
               [&] { restores.push_back(readRestore(rows)); });
  });
}

bool RestoreStore::updateGroupRestoreState(const std::string& restoreStatusId, State::type state,
                                           State::type previousState) {
  YUL_LOG(6) << logName << "::updateGroupRestoreState for restoreStatusId=" << restoreStatusId;
  return succeeds(Failure(2, "::updateGroupRestoreState: "), [&] {
    Query(db_,
          "update RestoreTable set RestoreState = @state, PreviousState = @previous, "
          "TimeStamp = @now where RestoreStatusId = @id")
        .bind("@state", state)
        .bind("@previous", previousState)
        .bind("@now", utils::nowMs())
        .bind("@id", restoreStatusId)
        .run();
  });
}

bool RestoreStore::updateGroupRestoreName(const std::string& restoreStatusId,
                                          const std::string& uniqueName) {
  YUL_LOG(6) << logName << "::updateGroupRestoreName for restoreStatusId=" << restoreStatusId;
  return succeeds(
      Failure(2, "::updateGroupRestoreName: Error updating uniqueName in database: "), [&] {
        Query(db_, "update RestoreTable set GroupUniqueName = @name where RestoreStatusId = @id")
            .bind("@name", uniqueName)
            .bind("@id", restoreStatusId)
            .run();
      });
}

bool RestoreStore::deleteGroupRestore(const std::string& restoreStatusId) {
  YUL_LOG(6) << logName << "::deleteGroupRestore restoreStatusId=" << restoreStatusId;
  return succeeds(Failure(2, "::deleteGroupRestore: "), [&] {
    Query(db_, "delete from RestoreTable where RestoreStatusId = @id")
        .bind("@id", restoreStatusId)
        .run();
  });
}

void RestoreStore::clearGroupRestoreTable() {
  YUL_LOG(6) << logName << "::clearGroupRestoreTable";
  succeeds(Failure(2, "::clearGroupRestoreTable: "),
           [&] { Query(db_, "delete from RestoreTable").run(); });
}

bool RestoreStore::resetAllStalledRestores(std::uint64_t stallDuration, std::uint64_t now) {
  YUL_LOG(6) << logName << "::resetStalledRestores: stallDuration=" << stallDuration
             << " now=" << now;
  return succeeds(Failure(2, "::resetAllStalledRestores: "), [&] {
    // The clock was set back: their time counts from now on.
    Query(db_, "update RestoreTable set TimeStamp = @now where TimeStamp > @now")
        .bind("@now", now)
        .run();
    Query(db_,
          "update RestoreTable set RestoreState = @suggestRetry "
          "where RestoreState in (@requestSent, @negotiating) and TimeStamp <= @threshold")
        .bind("@suggestRetry", State::RecoveryFailedSuggestManualRetry)
        .bind("@requestSent", State::SharedGroupRecoveryRequestSent)
        .bind("@negotiating", State::NegotiatingReEntryWithDevice)
        .bind("@threshold", now - stallDuration)
        .run();
  });
}

}  // namespace kgx::database
