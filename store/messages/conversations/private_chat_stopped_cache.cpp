/*
 * Remembers external ids in a table held to the configured size, dropping the oldest entries
 * first, and tells whether an id is among them. A size of zero disables both calls: nothing is
 * stored and nothing is found.
 */
#include "store/messages/conversations/private_chat_stopped_cache.h"

#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data::PrivateChatStoppedCache {

using db::Insert;
using db::Query;

namespace {
constexpr std::string_view className = "kmx::data::PrivateChatStoppedCache";
}

void add(MasterDb& db, const std::string& externalId) {
  const auto max = db.config().maxPrivateChatStoppedCache;
  if (!max) {
    YUL_LOG(5) << className << ": Ignoring cache add for externalId=" << externalId
               << "; cache is disabled";
    return;
  }
  succeeds(className, ": Failed to add cache entry for externalId=" + externalId + ": ", [&] {
    // Room is made before the insert: the row at offset max - 1 from the newest goes, with those
    // below it. With max 3 and ids 1 to 5, rows 1 to 3 go and the insert makes three again. With
    // fewer than max rows the subselect is null, so nothing is deleted.
    Query(db,
          "delete from PrivateChatStoppedCache where PrivateChatStoppedCacheId <="
          " (select PrivateChatStoppedCacheId from PrivateChatStoppedCache"
          " order by PrivateChatStoppedCacheId desc limit 1 offset @max - 1)")
        .bind("@max", max)
        .run();
    Insert(db, "PrivateChatStoppedCache").put("ExternalId", externalId).run();
  });
}

bool contains(MasterDb& db, const std::string& externalId) {
  if (!db.config().maxPrivateChatStoppedCache) {
    YUL_LOG(5) << className << ": Ignoring cache find for externalId=" << externalId
               << "; cache is disabled";
    return false;
  }
  // Stays false if the query fails.
  bool found = false;
  const auto text = ": Failed to look for cache entry with externalId=" + externalId + ": ";
  succeeds(className, text, [&] {
    found = Query(db, "select 1 from PrivateChatStoppedCache where ExternalId = @externalId")
                .bind("@externalId", externalId)
                .next();
  });
  return found;
}

}  // namespace kmx::data::PrivateChatStoppedCache
