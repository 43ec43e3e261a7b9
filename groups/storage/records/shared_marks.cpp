/*
 * Marks, finds, counts and deletes unread marks, which for all groups are the records with the
 * table id TableId::Notifications. The helpers where and bind turn an optional group and a
 * KeyPattern into a condition and its parameters. They must get the same arguments, because a part
 * that is left out of the condition has no parameter to bind. The public methods log a database
 * error and go on; the prv_ methods let it through to their caller.
 */
#include "groups/storage/connection.h"
#include "groups/storage/records/shared_database.h"
#include "groups/storage/records/unread_mark.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::db::Sql;
using yul::db::SqlText;

constexpr const char* logName = "KGX::database::SharedDatabase";

// The marks of a group, or of all, whose keys are those of the pattern. LIKE would take capital and
// small letters for the same.
SqlText where(std::optional<std::uint32_t> groupId, const KeyPattern& keys) {
  // The length condition keeps start and end from sharing characters: with "ab" and "bc", the key
  // "abbc" matches, but "abc" does not, as 3 is less than 2 + 2. An empty end matches after any
  // start, which makes the pattern a plain prefix.
  return Sql(" where TableId = @tableId") + (groupId ? Sql(" and GroupId = @groupId") : Sql("")) +
         (keys.end ? Sql(" and substr(Key, 1, length(@start)) = @start and length(Key) >= "
                         "length(@start) + length(@end) and "
                         "substr(Key, length(Key) - length(@end) + 1) = @end")
                   : Sql(" and Key = @start"));
}

Query& bind(Query& query, std::optional<std::uint32_t> groupId, const KeyPattern& keys) {
  // These two tests mirror those in where.
  if (groupId) query.bind("@groupId", *groupId);
  if (keys.end) query.bind("@end", *keys.end);
  return query.bind("@tableId", TableId::Notifications).bind("@start", keys.start);
}

}  // namespace

void SharedDatabase::markNotificationsSeen(std::uint32_t groupId, const std::string& key,
                                           bool isPrefix, bool seen) {
  YUL_LOG(6) << logName
             << "::markNotificationsSeen: mark notifications: " << (seen ? "seen" : "not seen")
             << " group=" << groupId << " key=" << key;
  // The result is dropped, so the caller does not learn of a failure; only the log does.
  succeeds(Failure(6, "::markNotificationsSeen: "), [&] {
    // KeyPattern{key} has no end and so means the exact key, while startingWith sets an empty end,
    // which is not the same as none.
    const KeyPattern keys = isPrefix ? KeyPattern::startingWith(key) : KeyPattern{key};
    // The group id is passed as a number and so is present even when it is 0: this touches the
    // marks of group 0, not those of all groups.
    Query query(
        db_, Sql("update KGXRecords set ") + unread_mark::seen + " = @seen" + where(groupId, keys));
    bind(query.bind("@seen", seen), groupId, keys).run();
  });
}

bool SharedDatabase::prv_hasNotifications(std::optional<std::uint32_t> groupId,
                                          const KeyPattern& keys, bool withSeen) {
  // Without a group, the -1 becomes unsigned and is logged as 4294967295.
  YUL_LOG(6) << logName
             << "::hasNotifications: Finding notifications: group=" << groupId.value_or(-1)
             << " key match=" << keys.start << (keys.end ? '%' + *keys.end : "");
  // With @withSeen true, the bracket holds for every mark; with false, it leaves those whose seen
  // flag is not 1. One row is enough for the answer.
  Query row(db_, Sql("select 1 from KGXRecords") + where(groupId, keys) + " and (@withSeen or " +
                     unread_mark::seen + " != 1) limit 1");
  if (bind(row.bind("@withSeen", withSeen), groupId, keys).next()) return true;
  YUL_LOG(6) << logName << "::hasNotifications: cannot find notifications";
  return false;
}

std::int64_t SharedDatabase::prv_deleteNotifications(std::uint32_t groupId,
                                                     const KeyPattern& keys) {
  // Takes seen and unseen marks alike.
  Query query(db_, Sql("delete from KGXRecords") + where(groupId, keys));
  return bind(query, groupId, keys).run();
}

std::uint32_t SharedDatabase::getUnseenUpdatesContributorCount(std::uint32_t groupId,
                                                               const std::string& uri,
                                                               bool isPrefix) {
  return orElse(0u,
                Failure(2,
                        "::getUnseenUpdatesContributorCount: Cannot get Notifications for "
                        "groupId=",
                        groupId, " and uri=", uri, isPrefix ? "[as prefix]" : "", ": "),
                [&] {
                  // An empty URI counts as a prefix even if the caller did not say so, and then
                  // matches every key. As an exact key it would match only an empty one.
                  const KeyPattern keys =
                      isPrefix || uri.empty() ? KeyPattern::startingWith(uri) : KeyPattern{uri};
                  std::optional<std::uint32_t> group;
                  if (groupId) group = groupId;
                  // The sum over no rows is null; coalesce makes it 0, so there is a number to
                  // read.
                  Query row(db_, Sql("select coalesce(sum(") + unread_mark::updates +
                                     "), 0) from KGXRecords" + where(group, keys));
                  return bind(row, group, keys).value<std::uint32_t>();
                });
}

bool SharedDatabase::clearUnseenUpdatesContributors() {
  return succeeds(Failure(6, "::clearUnseenUpdatesContributors: "), [&] {
    // The last condition spares the marks whose count is 0 already from being written again.
    Query(db_, Sql("update KGXRecords set ") + unread_mark::updates +
                   " = 0 where TableId = @id and " + unread_mark::updates + " != 0")
        .bind("@id", TableId::Notifications)
        .run();
  });
}

}  // namespace kgx::database
