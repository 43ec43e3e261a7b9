/*
 * Stores sticker packs as database rows, each with a folder named after its row id, and keeps the
 * two in step. createOrUpdate does the main work: in one transaction it writes the pack, prepares
 * its folders, stores its stickers and drops those that the definition no longer lists. The files
 * themselves arrive later, since a row with an attempts count of 0 is what asks for the download.
 * A pack belongs to the user's collection exactly when TimeOwned is set, and the listing, ordering
 * and change methods build on that.
 */
#include "store/messages/stickers/sticker_pack.h"

#include <set>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/os/unlinker.h"
#include "store/files.h"
#include "store/messages/stickers/sticker.h"
#include "store/query.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::StickerPack";
// prv_read takes these columns by position, so a change here needs the same change there.
constexpr Sql baseSelect =
    "select SP.StickerPackId, SP.ExternalId, SP.Language, SP.Resolution, SP.DisplayName,"
    " SP.IconUrl, SP.DownloadAttemptsCount, SP.DownloadAttemptTime, SP.TimeOwned, SP.Hidden,"
    " SP.DisplayOrder from StickerPacks SP";

// The folders of a pack's files; an existing pack keeps what it has.
void prepareFolders(MasterDb& db, std::int64_t id, bool isNew) {
  // The pack's folder comes first in the list because the other two lie inside it.
  const auto folder = StickerPack::directoryOf(db, id);
  const auto& mode = db.config().stickersDirectoryMode;
  try {
    for (const auto& path : {folder, folder / "icons", folder / "thumbnails"}) {
      if (isNew) {
        files::recreateDirectory(path, mode);
      } else if (!std::filesystem::exists(path)) {
        files::createDirectory(path, mode);
      }
    }
  } catch (const std::filesystem::filesystem_error& e) {
    throw yul::db::db_error(e.what());
  }
}

}  // namespace

// Only computes the path, without looking whether the row or the folder exists. The id must
// therefore be known, which is why createOrUpdate inserts the row before it makes folders.
std::filesystem::path StickerPack::directoryOf(MasterDb& db, std::int64_t id) {
  return std::filesystem::path(db.config().stickersDirectory) / std::to_string(id);
}

void StickerPack::prv_read(MasterDb& db, Query& row) {
  row >> id >> externalId >> language >> resolution >> displayName >> iconUrl >>
      downloadAttemptsCount >> downloadAttemptTime >> timeOwned >> hidden >> displayOrder;
  // Set whether or not the icon has been fetched; downloadAttemptsCount tells if the file is
  // there.
  iconPath = (directoryOf(db, id) / "icon").string();
}

// Throws not_found when there is no such pack, so callers that aren't sure ask exists first. isNew
// and isNewlyOwned stay false in a pack that is merely loaded.
StickerPack::StickerPack(MasterDb& db, const std::string& wanted) {
  Query row(db, baseSelect + " where SP.ExternalId = @externalId");
  if (!row.bind("@externalId", wanted).next()) {
    throw not_found("StickerPack not found by externalId=" + wanted);
  }
  prv_read(db, row);
}

StickerPack::StickerPack(MasterDb& db, std::int64_t wanted) {
  Query row(db, baseSelect + " where SP.StickerPackId = @stickerPackId");
  if (!row.bind("@stickerPackId", wanted).next()) {
    throw not_found("StickerPack not found by id=" + std::to_string(wanted));
  }
  prv_read(db, row);
}

StickerPack::StickerPack(const ListRequest& request, const JsonReader& element)
    : StickerPack(request.db, idMember(element)) {}

bool StickerPack::exists(MasterDb& db, const std::string& externalId) {
  return Query(db, "select 1 from StickerPacks where ExternalId = @externalId")
      .bind("@externalId", externalId)
      .next();
}

bool StickerPack::loadMatching(MasterDb& db, std::vector<StickerPack>& packs,
                               const Criteria& criteria) {
  return succeeds([&] {
    // Each condition drops out when its parameter is null. The comparison with null gives 0 or 1,
    // so isOwner=false selects the packs without a TimeOwned and isOwner=true those with one.
    Query rows(db, baseSelect +
                       " where (@isOwner is null or (SP.TimeOwned is not null) = @isOwner)"
                       " and (@externalId is null or SP.ExternalId = @externalId)"
                       " and (@hidden is null or SP.Hidden = @hidden)");
    rows.bind("@isOwner", criteria.isOwner)
        .bind("@externalId", criteria.externalId)
        .bind("@hidden", criteria.hidden);
    while (rows.next()) packs.emplace_back(StickerPack()).prv_read(db, rows);
  });
}

bool StickerPack::loadMatching(const ListRequest& request, std::vector<StickerPack>& packs) {
  return loadMatching(request.db, packs,
                      {.isOwner = request.criteria->getOptionalBool("isOwner"),
                       .externalId = request.criteria->getOptionalString("externalId"),
                       .hidden = request.criteria->getOptionalBool("hidden")});
}

namespace {

// Sets pack.id, which the folders and stickers need next. The zero count and time make the icon
// due for download at once, unless its URL is empty, as loadPending skips those.
void insert(MasterDb& db, StickerPack& pack) {
  pack.id = Insert(db, "StickerPacks")
                .put("ExternalId", pack.externalId)
                .put("Language", pack.language)
                .put("Resolution", pack.resolution)
                .put("DisplayName", pack.displayName)
                .put("IconUrl", pack.iconUrl)
                .put("DownloadAttemptsCount", 0)
                .put("DownloadAttemptTime", 0)
                .put("TimeOwned", pack.timeOwned)
                .put("Hidden", 0)
                .put("DisplayOrder", pack.displayOrder)
                .run();
}

// What an unchanged URL names was perhaps fetched already.
void update(MasterDb& db, const StickerPack& pack) {
  // The right-hand sides see the row as it was, so IconUrl there is still the old URL although the
  // same statement replaces it. A stored icon (count null) stays stored under an equal URL, while
  // a new URL sets the count to 0 and has it fetched again. Hidden isn't touched, so the user's
  // choice survives an update.
  Query(db,
        "update StickerPacks set Language = @language, Resolution = @resolution,"
        " DisplayName = @displayName, IconUrl = @iconUrl, TimeOwned = @timeOwned,"
        " DownloadAttemptsCount ="
        " case when IconUrl = @iconUrl then DownloadAttemptsCount else 0 end,"
        " DownloadAttemptTime = case when IconUrl = @iconUrl then DownloadAttemptTime else 0 end,"
        " DisplayOrder = @displayOrder where StickerPackId = @id")
      .bind("@language", pack.language)
      .bind("@resolution", pack.resolution)
      .bind("@displayName", pack.displayName)
      .bind("@iconUrl", pack.iconUrl)
      .bind("@timeOwned", pack.timeOwned)
      .bind("@displayOrder", pack.displayOrder)
      .bind("@id", pack.id)
      .run();
}

}  // namespace

StickerPack StickerPack::createOrUpdate(MasterDb& db, const JsonReader& definition,
                                        std::optional<std::int64_t> timeOwned) {
  // The pack's own members are read before the transaction begins, so a definition that lacks one
  // fails before anything is written.
  StickerPack pack;
  pack.externalId = definition.get("id").asString();
  pack.language = definition.get("language").asString();
  pack.resolution = definition.get("resolution").asString();
  pack.displayName = definition.get("name").asString();
  pack.iconUrl = definition.get("iconUrl").asString();

  db::Transaction transaction(db);
  std::set<std::string> leftStickers;
  if (exists(db, pack.externalId)) {
    const StickerPack stored(db, pack.externalId);
    pack.id = stored.id;
    // Only the step from known to owned counts as new: a pack that is already owned and comes with
    // a time again gives false and keeps its place.
    pack.isNewlyOwned = timeOwned && !stored.isOwner();
    // Without a time the stored one stays, so a mere refresh doesn't take a pack out of the
    // collection.
    pack.timeOwned = timeOwned ? timeOwned : stored.timeOwned;
    pack.displayOrder = pack.isNewlyOwned ? nextDisplayOrder(db) : stored.displayOrder;
    YUL_LOG(6) << pack << ": Updating";
    // Starts with the external ids of all stored stickers. The loop below strikes out each one
    // that the definition lists, and what is left has to go.
    leftStickers = Query(db, "select ExternalId from Stickers where StickerPackId = @id")
                       .bind("@id", pack.id)
                       .column<std::string, std::set>();
    update(db, pack);
  } else {
    pack.timeOwned = timeOwned;
    pack.isNew = true;
    pack.isNewlyOwned = timeOwned.has_value();
    // A pack outside the collection has no place in its order and gets 0; it receives a real one
    // when it becomes owned.
    pack.displayOrder = timeOwned ? nextDisplayOrder(db) : 0;
    YUL_LOG(6) << pack << ": Adding";
    insert(db, pack);
  }

  // Declared before the folders are made, so that a failure halfway through them, or in a sticker,
  // also clears away a new pack's folder. An existing pack gives an empty path, because its folder
  // holds files that must outlast a failed update.
  yul::os::RecursiveUnlinker unlessStored(pack.isNew ? directoryOf(db, pack.id).string() : "");
  prepareFolders(db, pack.id, pack.isNew);

  std::uint32_t count = 0;
  for (const auto element : definition.get("stickers").asArray()) {
    // count is the sticker's display order, so the order in the definition is kept, beginning with
    // 0.
    const auto sticker =
        Sticker::createOrUpdate(db, element.asObject(), pack.externalId, pack.id, count);
    if (!pack.isNew && !leftStickers.erase(sticker.externalId)) {
      YUL_LOG(6) << pack
                 << ": Updated StickerPack has added new sticker externalId=" << sticker.externalId;
    }
    // With a maximum of 200, the 200th sticker passes and the 201st throws. That one has been
    // written by then, but the transaction isn't committed, so the whole pack is undone.
    if (++count > db.config().maxStickers) {
      throw yul::db::db_error("Max stickers limit exceeded");
    }
  }
  for (const auto& sticker : leftStickers) {
    YUL_LOG(6) << className << ": Removing current sticker externalId=" << sticker
               << " that is no longer in this pack";
    // The pack id is part of the condition because another pack may hold a sticker with the same
    // external id.
    Query(db,
          "delete from Stickers where StickerPackId = @stickerPackId and ExternalId = @externalId")
        .bind("@stickerPackId", pack.id)
        .bind("@externalId", sticker)
        .run();
  }
  // Read again because the row knows more than the local pack does: hidden and the state of the
  // icon download come from the table. The two flags aren't stored and are carried over by hand.
  StickerPack result(db, pack.id);
  result.isNew = pack.isNew;
  result.isNewlyOwned = pack.isNewlyOwned;
  // The commit must come before the release: if it throws, the new folder is still removed along
  // with the row.
  transaction.commit();
  unlessStored.release();
  return result;
}

// One more than the greatest. The upper half of the unsigned numbers is stored as negative ones.
std::uint64_t StickerPack::nextDisplayOrder(MasterDb& db) {
  // As signed numbers, the negative ones keep their unsigned order, so their maximum is the
  // greatest of the upper half. The result 0 can only mean that there is none, as 0 isn't
  // negative.
  const auto upper = Query(db,
                           "select ifnull(max(DisplayOrder), 0) from StickerPacks"
                           " where DisplayOrder < 0")
                         .value<std::uint64_t>();
  // The greatest unsigned number is stored as -1, and adding one would wrap round to 0. It is then
  // returned unchanged, so that the pack shares the last place instead of jumping to the first.
  if (upper) return upper + 1 ? upper + 1 : upper;
  // An empty table gives 1, and a greatest order of 4 gives 5. From 2^63 - 1 the sum moves into
  // the upper half, where the query above finds it next time.
  return Query(db, "select ifnull(max(DisplayOrder), 0) from StickerPacks where DisplayOrder >= 0")
             .value<std::uint64_t>() +
         1;
}

// Returns true only if a row really changed. An unknown pack, one that isn't owned, equal values
// and a database error all give false. The members are read outside succeeds, so what is wrong
// with the element itself is thrown to the caller.
bool StickerPack::changeFromUi(MasterDb& db, const JsonReader& element) {
  const auto id = idMember(element);
  const auto hidden = element.getOptionalBool("hidden");
  // Travels as a string, just as toJson writes it, because JSON readers that use doubles lose
  // digits above 2^53.
  const auto displayOrder = element.getOptionalFromString<std::uint64_t>("displayOrder");
  bool changed = false;
  succeeds(className, ": Error changing StickerPack id=" + std::to_string(id) + ": ", [&] {
    // A member that isn't given is null, and coalesce puts the column's own value in its place.
    // Hiding a pack that is already hidden, with no order given, thus matches no row.
    changed = Query(db,
                    "update StickerPacks set Hidden = coalesce(@hidden, Hidden), DisplayOrder ="
                    " coalesce(@displayOrder, DisplayOrder)"
                    " where StickerPackId = @id and TimeOwned is not null"
                    " and (Hidden is not coalesce(@hidden, Hidden)"
                    " or DisplayOrder is not coalesce(@displayOrder, DisplayOrder))")
                  .bind("@hidden", hidden)
                  .bind("@displayOrder", displayOrder)
                  .bind("@id", id)
                  .run() == 1;
  });
  return changed;
}

// Tells whether a text message shows a sticker of the pack, in which case removeIfUnused keeps it.
bool StickerPack::hasReferencedStickers(MasterDb& db, std::int64_t id) {
  return Query(db,
               "select 1 from Stickers S join TextMessages T on S.StickerId = T.StickerId"
               " where S.StickerPackId = @id")
      .bind("@id", id)
      .next();
}

// Doesn't look whether messages still use the pack; removeIfUnused is the way that does. The
// folder's path follows from the id alone, so it can still be worked out once the row is gone.
bool StickerPack::remove(MasterDb& db, std::int64_t id) {
  const auto text = ": Can't remove StickerPack row id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from StickerPacks where StickerPackId = @id").bind("@id", id).run();
    const auto folder = directoryOf(db, id);
    files::removeWithRecord(db, folder,
                            std::string(className) + ": Can't remove directory=\"" +
                                folder.string() +
                                "\" associated with StickerPack row id=" + std::to_string(id));
    YUL_LOG(5) << className << ": Removed sticker pack with row id=" << id;
  });
}

bool StickerPack::removeIfUnused(MasterDb& db, std::int64_t id) {
  bool done = false;
  const auto text = ": Failed to remove sticker pack for rowId=" + std::to_string(id) + ": ";
  // When the pack is referenced, the or stops there and remove isn't called. If the check throws,
  // done stays false, so false means failure and not "still in use".
  succeeds(className, text, [&] { done = hasReferencedStickers(db, id) || remove(db, id); });
  return done;
}

bool StickerPack::queueRefreshAll(MasterDb& db) {
  return succeeds(className, ": Error inserting StickerPacks data into StickerPacksNeeded: ", [&] {
    // Adds a request for each pack even if one is waiting already. That costs no second download,
    // since loadPending takes one request per external id. Sorting by id hands out the new
    // requests in the order in which the packs were stored.
    Query(db,
          "insert into StickerPacksNeeded (ExternalStickerPackId, ExternalStickerId, Reason,"
          " DownloadAttemptsCount, DownloadAttemptTime) select SP.ExternalId, null, @reason, 0,"
          " 0 from StickerPacks SP order by StickerPackId")
        .bind("@reason", StickerPackNeeded::Reason::Refresh)
        .run();
  });
}

void StickerPack::removeOrphanedFiles(MasterDb& db) {
  files::removeUnreferenced(db, "StickerPacks", "StickerPackId", db.config().stickersDirectory);
}

void StickerPack::updateDirectories(MasterDb& db) {
  succeeds(className, ": Unable to update sticker packs directories: ", [&] {
    for (const auto id :
         Query(db, "select StickerPackId from StickerPacks").column<std::int64_t>()) {
      const auto folder = directoryOf(db, id);
      // Caught for each pack, so that one bad folder is logged and the remaining packs still get
      // their turn.
      try {
        if (const auto path = folder / "thumbnails"; !std::filesystem::exists(path)) {
          files::createDirectory(path, db.config().stickersDirectoryMode);
        }
      } catch (const std::filesystem::filesystem_error& e) {
        YUL_LOG(2) << className
                   << ": Unable to ensure thumbnails directory exists for StickerPack rowId=" << id
                   << ": " << e.what();
      }
      std::error_code error;
      // With an error code this doesn't throw, and a folder that isn't there is no error, so
      // running it again does no harm.
      std::filesystem::remove_all(folder / "images", error);
      if (error) {
        YUL_LOG(2) << className
                   << ": Unable to remove images directory for StickerPack rowId=" << id << ": "
                   << error.message();
      }
    }
  });
}

// The icon's URL is empty until the file has been stored, so a reader isn't sent to a missing
// file. The members hidden and displayOrder appear only where they apply: a missing hidden means
// false, and a missing order means that the pack isn't owned.
void StickerPack::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("externalId", externalId)
      .add("name", displayName)
      .add("isOwner", isOwner())
      .addOptional("timeOwned", timeOwned)
      .add("iconUrl", downloadAttemptsCount ? "" : "file://" + iconPath);
  if (hidden) element.add("hidden", true);
  if (isOwner()) element.addQuoted("displayOrder", displayOrder);
}

void StickerPack::IconChange::toJson(JsonWriter& element) const {
  // Writes the path without asking for the download state, so it is meant for the moment after the
  // icon was stored.
  element.add("id", id).add("iconUrl", "file://" + path);
}

std::ostream& operator<<(std::ostream& out, const StickerPack& pack) {
  return out << className << '[' << pack.externalId << " \"" << pack.displayName << '"'
             << (pack.isOwner() ? " owner" : "") << (pack.hidden ? " hidden" : "") << ']';
}

// Cleared first and assigned only when the query is through, so a failure leaves an empty list.
// The query sets no order.
bool LocalStickerPack::loadIds(MasterDb& db, std::vector<std::int64_t>& ids) {
  ids.clear();
  return succeeds(
      "kmx::data::LocalStickerPack", ": Error retrieving local sticker pack IDs: ", [&] {
        ids = Query(db, "select StickerPackId from StickerPacks where TimeOwned is not null")
                  .column<std::int64_t>();
      });
}

bool LocalStickerPack::loadAll(const ListRequest& request, std::vector<LocalStickerPack>& packs) {
  packs.clear();
  std::vector<std::int64_t> ids;
  if (!loadIds(request.db, ids)) return false;
  for (const auto id : ids) packs.push_back({id});
  return true;
}

void LocalStickerPack::toJson(JsonWriter& element) const { element.add("id", id); }

}  // namespace kmx::data
