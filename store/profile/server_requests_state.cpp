#include "store/profile/server_requests_state.h"

#include "store/query.h"

namespace kmx::data {

ServerRequestsState::ServerRequestsState(MasterDb& db)
    : policy(db, "PolicyRequestNeeded"),
      vanityPin(db, "VanityPinRequestNeeded"),
      blockedUsersList(db, "BlockedUsersListNeeded"),
      blockUser(db, "BlockUserRequestNeeded"),
      orgInfo(db, "OrgInfoRequestNeeded") {
  db::Query row(db,
                "select PolicyRequestNeeded, VanityPinRequestNeeded, BlockedUsersListNeeded,"
                " BlockUserRequestNeeded, OrgInfoRequestNeeded from ServerRequestsState");
  if (!row.next()) throw not_found("No state of server requests");
  row >> policy.dirty_ >> vanityPin.dirty_ >> blockedUsersList.dirty_ >> blockUser.dirty_ >>
      orgInfo.dirty_;
}

void ServerRequestsState::Flag::setDirty(bool dirty) {
  db::Query(db_, db::Sql("update ServerRequestsState set ") + column_ + " = @dirty")
      .bind("@dirty", dirty)
      .run();
  dirty_ = dirty;
  if (dirty) ++generation_;
}

}  // namespace kmx::data
