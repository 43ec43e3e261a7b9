/*
 * Keeps one interval in the UserManagerConfig table, as a whole number of seconds.
 */
#include "store/people/user_manager_config.h"

#include "store/query.h"

namespace kmx::data::UserManagerConfig {

std::chrono::seconds pinCheckInterval(MasterDb& db) {
  return std::chrono::seconds(
      db::Query(db, "select PinCheckInterval from UserManagerConfig").value<std::int64_t>());
}

// Having no where clause, this sets whatever rows exist and adds none to an empty table.
void setPinCheckInterval(MasterDb& db, std::chrono::seconds interval) {
  db::Query(db, "update UserManagerConfig set PinCheckInterval = @interval")
      .bind("@interval", static_cast<std::int64_t>(interval.count()))
      .run();
}

}  // namespace kmx::data::UserManagerConfig
