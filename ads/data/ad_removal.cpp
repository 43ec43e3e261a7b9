/*
 * Removes ads by a condition in SQL and clears up what belongs to them outside the database. The
 * public functions differ mainly in the Removal they hand to run(), which deletes the rows first,
 * then calls onAdRemoved and removes the image folder for each list id, and at last sends the ids
 * to the user interface in one message. removeStrayFolders() covers the opposite case, folders
 * whose ad has no row.
 */
#include "ads/data/ad.h"
#include "ads/data/ads_db.h"
#include "ads/data/image_files.h"
#include "ports/ui/list_message.h"
#include "runtime/log/log.h"

namespace kmxads::data {
namespace {

// The condition goes into two statements in deleteRows(), so bind is called twice and must give
// both the same values.
struct Removal {
  const char* name;
  std::string failure;  // for the log
  Sql condition;
  std::function<void(Query&)> bind = [](Query&) {};
  OptionalText listId = {};  // counts as removed, with or without a row
};

auto withId(const std::string& id) {
  // Holds a reference, so the id must outlive the Removal. The callers pass their own parameter
  // and finish run() before they return.
  return [&id](Query& query) { query.bind("@id", id); };
}

auto withNow() {
  // The time is taken once, when the Removal is made. Were it read at each call, an ad could
  // expire between the two statements and be deleted without its folder being removed or its id
  // reported.
  return [time = now()](Query& query) { query.bind("@now", time); };
}

std::vector<std::string> deleteRows(AdsDb& db, const Removal& removal) {
  std::vector<std::string> listIds;
  if (removal.listId) {
    listIds.push_back(*removal.listId);
  } else {
    // The ids have to be read before the delete, since afterwards no row is left to tell which
    // folders go.
    Query rows(db, "select ListId from Ads where " + removal.condition);
    removal.bind(rows);
    listIds = rows.column<std::string>();
  }
  if (!listIds.empty()) {
    // The inner select lets a condition end in "order by", as that of removeRenderExpired() does,
    // which a plain SQLite delete needn't accept.
    Query query(
        db, "delete from Ads where AdId in (select AdId from Ads where " + removal.condition + ")");
    removal.bind(query);
    query.run();
  }
  return listIds;
}

void removeFolder(const AdsDb& db, const std::string& listId) {
  if (!isPlainFileName(listId)) return;  // the user interface may name anything
  const auto folder = Ad::imageCacheFolder(db, listId);
  std::error_code error;
  std::filesystem::remove_all(folder, error);
  if (error) {
    YUL_LOG(2) << Ad::className << ": Failed to remove image cache folder: " << folder.native()
               << ", error code: " << error.value();
  }
}

// Returns no list at all if nothing was attempted or the delete failed, and an empty list if it
// worked but matched no ad.
Ad::Removed run(AdsDb& db, const Removal& removal) {
  if (db.database().inTransaction()) {  // a rollback wouldn't bring the folders back
    YUL_LOG(2) << Ad::className << ": Logic error: " << removal.name
               << "() called within a transaction!";
    return {};
  }
  std::vector<std::string> listIds;
  // A failure ends here with the folders untouched, so ads that are still stored keep their
  // images.
  if (!succeeds(Ad::className, removal.failure, [&] { listIds = deleteRows(db, removal); })) {
    return {};
  }
  for (const auto& listId : listIds) {
    db.listeners.onAdRemoved(listId);
    removeFolder(db, listId);
  }
  Ad::sendRemoval(db.ui, listIds);
  return listIds;
}

}  // namespace

bool Ad::remove(AdsDb& db, const std::string& listId) {
  // The id is also given as listId, so an id without a row still has its folder removed, is
  // reported to the user interface and yields true.
  return run(db, {"remove", ": Failed to remove ad listId=" + listId + ": ", "ListId = @id",
                  withId(listId), listId})
      .has_value();
}

void Ad::removeAll(AdsDb& db) {
  run(db, {"removeAll", ": Failed to remove all Ads: ", "WasShared = 0"});
}

Ad::Removed Ad::removeAllOfSameChannel(AdsDb& db, const std::string& listId) {
  // For an unknown list id the inner select gives null, which equals no channel, so no ad is
  // removed.
  return run(
      db, {"removeAllOfSameChannel",
           ": Failed to remove all Ads associated to the channelId of Ad listId=" + listId + ": ",
           "ChannelId = (select ChannelId from Ads where ListId = @id)", withId(listId)});
}

Ad::Removed Ad::removeByPlacementId(AdsDb& db, const std::string& id) {
  return run(db, {"removeByPlacementId",
                  ": Failed to remove all Ads associated with placementId=" + id + ": ",
                  "PlacementId = @id", withId(id)});
}

Ad::Removed Ad::removeByChannelId(AdsDb& db, const std::string& id) {
  return run(db, {"removeByChannelId",
                  ": Failed to remove all Invite Ads associated with channelId=" + id + ": ",
                  "ChannelId = @id and Type in (1, 4)", withId(id)});
}

void Ad::removeExpired(AdsDb& db) {
  // "and" binds tighter than "or": an ad goes at its ExpiryTime in any case, at its
  // RenderExpiryTime only while it hasn't been rendered. With 4000000000 and 3999999998, a
  // rendered ad stays two seconds longer.
  run(db, {"removeExpired", ": Error removing expired Ads: ",
           "ExpiryTime <= @now or RenderExpiryTime <= @now and IsRendered = 0", withNow()});
}

void Ad::removeRenderExpired(AdsDb& db) {
  run(db, {"removeRenderExpired", ": Error removing render expired Ads: ",
           "RenderExpiryTime <= @now order by ListId", withNow()});
}

void Ad::removeIncomplete(AdsDb& db) {
  run(db, {"removeIncomplete", ": Error removing incomplete Ads: ", "CompletionState != 0"});
}

std::set<std::string> Ad::removeStrayFolders(AdsDb& db) {
  std::set<std::string> listIds;
  for (Query rows(db, "select ListId from Ads"); rows.next();) {
    std::string listId;
    rows >> listId;
    listIds.insert(std::move(listId));
  }
  std::error_code error;
  // If the folder can't be opened, the error code leaves the iterator at its end, so the loop
  // doesn't run and the ids are still returned.
  for (const auto& folder : std::filesystem::directory_iterator(db.imageCachePath, error)) {
    const std::string listId = folder.path().filename();
    if (!listIds.contains(listId)) removeFolder(db, listId);
  }
  return listIds;
}

void Ad::sendRemoval(kmx::kmxds::MessageSender& ui, const std::vector<std::string>& listIds,
                     const OptionalText& cookie) {
  std::vector<kmx::kmxds::Emittable> keys;
  for (const auto& listId : listIds) keys.emplace_back("id", listId);
  sendList(ui, kmx::kmxds::ListMessage::listRemove, listType, keys, {.cookie = cookie});
}

}  // namespace kmxads::data
