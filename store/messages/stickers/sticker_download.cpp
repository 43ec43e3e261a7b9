/*
 * Finds the sticker files and pack definitions that are due for download and books the result of
 * each attempt. The work list has no table of its own: loadPending gathers it from StickerPacks,
 * Stickers and StickerPacksNeeded, and recordAttempt writes back to the table that the type names.
 * Type, id and URL together identify a download, so a caller must hand back the three values it
 * got. A null attempts count takes an icon or thumbnail off the list.
 */
#include "store/messages/stickers/sticker_download.h"

#include <sstream>

#include "runtime/http/logged_url.h"
#include "runtime/log/log.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::StickerDownload";

// Builds the target path from the pack's folder: pack 7 has its own icon in 7/icon and that of its
// sticker 12 in 7/icons/12. The result is empty for a definition, which isn't kept as a file.
std::string pathOf(MasterDb& db, StickerDownload::Type::type type, std::int64_t id,
                   std::int64_t packId) {
  using Type = StickerDownload::Type;
  const auto folder = StickerPack::directoryOf(db, packId);
  switch (type) {
    case Type::StickerPackIcon:
      return (folder / "icon").string();
    case Type::StickerIcon:
      return (folder / "icons" / std::to_string(id)).string();
    case Type::StickerThumbnail:
      return (folder / "thumbnails" / std::to_string(id)).string();
    case Type::StickerPackJson:
      break;
  }
  return "";
}

}  // namespace

bool StickerDownload::loadPending(MasterDb& db, std::vector<StickerDownload>& downloads,
                                  std::int64_t now, std::uint32_t limit, std::int64_t retryDelay) {
  downloads.clear();
  // An attempt that lies ahead was made while the clock was wrong: then nothing can be fetched.
  return succeeds(className, ": Can't retrieve StickerDownloads: ", [&] {
    // The constants 0 to 3 in the first column are the values of Type and must change with them.
    // The fifth column is the attempts count, so the ordering puts the least failed first, then
    // goes by type and id; the limit cuts the list after that.
    Query rows(
        db,
        "select 0, StickerPackId, IconUrl, StickerPackId, DownloadAttemptsCount"
        " from StickerPacks where IconUrl != '' and DownloadAttemptsCount is not null"
        " and DownloadAttemptTime not between @earliest + 1 and @now"
        " union all select 1, StickerId, IconUrl, StickerPackId, DownloadAttemptsCount"
        " from Stickers where IconUrl != '' and DownloadAttemptsCount is not null"
        " and DownloadAttemptTime not between @earliest + 1 and @now"
        " union all select 2, StickerId, ThumbnailUrl, StickerPackId, ThumbnailDownloadCount"
        " from Stickers where ThumbnailUrl != '' and ThumbnailDownloadCount is not null"
        " and ThumbnailDownloadTime not between @earliest + 1 and @now"
        // One definition serves all requests for a pack.
        " union all select 3, SN.StickerPackNeededId, SN.ExternalStickerPackId, 0,"
        " SN.DownloadAttemptsCount from StickerPacksNeeded SN where SN.StickerPackNeededId in"
        " (select min(StickerPackNeededId) from StickerPacksNeeded"
        " group by ExternalStickerPackId) and SN.ExternalStickerPackId != ''"
        " and SN.DownloadAttemptTime not between @earliest + 1 and @now"
        " order by 5, 1, 2 limit @limit");
    // With now 1000 and a delay of 300, attempt times 701 to 1000 are still waiting, while 700 and
    // 1001 are due. New rows carry time 0 and so are due at once.
    rows.bind("@earliest", now - retryDelay).bind("@now", now).bind("@limit", limit);
    while (rows.next()) {
      auto& download = downloads.emplace_back();
      std::int64_t packId;
      // The order of reading must match the columns of all four selects. The attempts count serves
      // only the sorting and isn't read.
      rows >> download.type >> download.id >> download.url >> packId;
      download.path = pathOf(db, download.type, download.id, packId);
    }
  });
}

// Returns whether a row still matched. Asking for the URL as well as the id keeps a late result
// for an old URL from marking the new one as fetched.
bool StickerDownload::recordAttempt(MasterDb& db, Type::type type, std::int64_t id,
                                    const std::string& url, bool success, std::int64_t timestamp) {
  // A fetched definition leaves its request as it is; this only checks that the request still
  // stands. The caller can then store the pack and remove its requests.
  if (type == Type::StickerPackJson && success) {
    return Query(db,
                 "select 1 from StickerPacksNeeded where StickerPackNeededId = @id"
                 " and ExternalStickerPackId = @url")
        .bind("@id", id)
        .bind("@url", url)
        .next();
  }
  const auto statement = [&]() -> Sql {
    switch (type) {
      case Type::StickerPackIcon:
        return "update StickerPacks set DownloadAttemptsCount ="
               " case when @success then null else DownloadAttemptsCount + 1 end,"
               " DownloadAttemptTime = @timestamp where StickerPackId = @id and IconUrl = @url";
      // A null count plus one is null again in SQL, so a failure reported for an icon that is
      // already stored doesn't put it back on the list.
      case Type::StickerIcon:
        return "update Stickers set DownloadAttemptsCount ="
               " case when @success then null else DownloadAttemptsCount + 1 end,"
               " DownloadAttemptTime = @timestamp where StickerId = @id and IconUrl = @url";
      case Type::StickerThumbnail:
        return "update Stickers set ThumbnailDownloadCount ="
               " case when @success then null else ThumbnailDownloadCount + 1 end,"
               " ThumbnailDownloadTime = @timestamp where StickerId = @id and ThumbnailUrl = @url";
      // Only failures get here, as success has returned above. The count and time go to this one
      // request, the one with the lowest id that loadPending picked for the pack.
      case Type::StickerPackJson:
        return "update StickerPacksNeeded set DownloadAttemptsCount ="
               " case when @success then null else DownloadAttemptsCount + 1 end,"
               " DownloadAttemptTime = @timestamp"
               " where StickerPackNeededId = @id and ExternalStickerPackId = @url";
    }
    // Reached when type holds a number that is none of the enumerators; the message shows it.
    std::ostringstream name;
    name << type;
    throw yul::db::db_error("Can't update unknown type=" + name.str());
  };
  return Query(db, statement())
      .bind("@success", success)
      .bind("@timestamp", timestamp)
      .bind("@id", id)
      .bind("@url", url)
      .run();
}

std::ostream& operator<<(std::ostream& out, const StickerDownload& download) {
  return out << className << "[type=" << download.type << " id=" << download.id
             << " url=" << yul::http::loggedUrl(download.url) << " path=\"" << download.path
             << "\"]";
}

}  // namespace kmx::data
