/*
 * Turns a flag into a pair of column names and builds its SQL from them: the readers select one
 * column, and both writers share one conditional update. Column names can't be bound, so they come
 * from a constant table; the new value is bound.
 */
#include "store/profile/event_flags.h"

#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

struct Columns {
  Sql flag, count;
};

Columns columnsOf(ProfileEventFlags::Flag flag) {
  // Indexed by the enumerator, so the rows must keep the order of Flag. A flag without a count has
  // the literal 0 there: count() selects 0 and clearIfNone() tests "0 = 0".
  static constexpr Columns columns[] = {
      {"HasNewInvite", "NewInviteCount"},
      {"HasNewMessage", "NewMessageCount"},
      {"HasNewSystemMessage", "NewSystemMessageCount"},
      {"HasNewUpdate", "NewUpdateCount"},
      {"HasNewShopFront", "0"},
      {"HasNewFeedNotification", "0"},
      {"HasNewChannelNotification", "UnreadChannelNotificationCount"},
      {"HasNewChannelUpdate", "NewChannelUpdateCount"},
  };
  return columns[flag];
}

bool write(MasterDb& db, Sql column, bool value, const db::SqlText& condition, const char* verb) {
  try {
    // A flag that already has the value matches no row, which is how a repeat answers false. A
    // failure answers false too; only the log tells them apart.
    return Query(db, Sql("update ProfileEventFlags set ") + column + " = @value where " + column +
                         " != @value" + condition)
        .bind("@value", value)
        .run();
  } catch (const yul::db::db_error& e) {
    YUL_LOG(3) << "kmx::data::ProfileEventFlags: Failed to " << verb << ' ' << column.text()
               << " flag: " << e.what();
    return false;
  }
}

}  // namespace

bool ProfileEventFlags::get(MasterDb& db, Flag flag) {
  return Query(db, Sql("select ") + columnsOf(flag).flag + " from ProfileEventFlags").value<bool>();
}

std::uint64_t ProfileEventFlags::count(MasterDb& db, Flag flag) {
  return Query(db, Sql("select ") + columnsOf(flag).count + " from ProfileEventFlags")
      .value<std::uint64_t>();
}

bool ProfileEventFlags::set(MasterDb& db, Flag flag, bool value) {
  return write(db, columnsOf(flag).flag, value, Sql(""), "update");
}

// Count and flag are tested and written in one statement, so no event can come in between.
bool ProfileEventFlags::clearIfNone(MasterDb& db, Flag flag) {
  return write(db, columnsOf(flag).flag, false, Sql(" and ") + columnsOf(flag).count + " = 0",
               "clear");
}

}  // namespace kmx::data
