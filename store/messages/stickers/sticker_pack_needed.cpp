/*
 * Keeps the queue of requests for pack definitions, one row for each. Several rows may ask for the
 * same pack, each with its own reason, message or time owned. StickerDownload::loadPending fetches
 * only once for all of them, so whoever stores the definition reads every request with loadForPack
 * and then clears them with removeForPack.
 */
#include "store/messages/stickers/sticker_pack.h"
#include "store/query.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {
constexpr std::string_view className = "kmx::data::StickerPackNeeded";
// prv_read takes these columns by position; keep both in the same order.
constexpr Sql baseSelect =
    "select StickerPackNeededId, ExternalStickerPackId, ExternalStickerId, TextMessageId, Reason,"
    " DownloadAttemptsCount, DownloadAttemptTime, TimeOwned from StickerPacksNeeded";
}  // namespace

// Inserts without looking for an earlier request for the pack, so that no message or time owned is
// lost. The zeros for count and time equal the members' defaults, so the object matches its row
// without reading it again.
StickerPackNeeded::StickerPackNeeded(MasterDb& db, const New& fields)
    : externalStickerPackId(fields.externalStickerPackId),
      externalStickerId(fields.externalStickerId),
      textMessageId(fields.textMessageId),
      reason(fields.reason),
      timeOwned(fields.timeOwned) {
  id = Insert(db, "StickerPacksNeeded")
           .put("ExternalStickerPackId", externalStickerPackId)
           .put("ExternalStickerId", externalStickerId)
           .put("TextMessageId", textMessageId)
           .put("Reason", reason)
           .put("DownloadAttemptsCount", 0)
           .put("DownloadAttemptTime", 0)
           .put("TimeOwned", timeOwned)
           .run();
}

void StickerPackNeeded::prv_read(Query& row) {
  row >> id >> externalStickerPackId >> externalStickerId >> textMessageId >> reason >>
      downloadAttemptsCount >> downloadAttemptTime >> timeOwned;
}

// Throws not_found if the request has been removed in the meantime, for instance together with
// others for its pack.
StickerPackNeeded::StickerPackNeeded(MasterDb& db, std::int64_t wanted) {
  Query row(db, baseSelect + " where StickerPackNeededId = @id");
  if (!row.bind("@id", wanted).next()) {
    throw not_found("StickerPackNeeded not found by id=" + std::to_string(wanted));
  }
  prv_read(row);
}

bool StickerPackNeeded::loadForPack(MasterDb& db, std::vector<StickerPackNeeded>& requests,
                                    const std::string& externalPackId) {
  requests.clear();
  const auto text =
      ": Can't retrieve StickerPacksNeeded for external StickerPackId=" + externalPackId + ": ";
  return succeeds(className, text, [&] {
    Query rows(db, baseSelect + " where ExternalStickerPackId = @packId");
    rows.bind("@packId", externalPackId);
    while (rows.next()) requests.emplace_back(StickerPackNeeded()).prv_read(rows);
  });
}

// Having nothing to remove counts as success; false means that the statement failed.
bool StickerPackNeeded::removeForPack(MasterDb& db, const std::string& externalPackId) {
  const auto text =
      ": Can't remove StickerPacksNeeded for external StickerPackId=" + externalPackId + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from StickerPacksNeeded where ExternalStickerPackId = @packId")
        .bind("@packId", externalPackId)
        .run();
  });
}

// Removes one request and leaves others for the same pack. The one with the next lowest id then
// stands for the pack in loadPending, with its own attempts count and time.
bool StickerPackNeeded::remove(MasterDb& db, std::int64_t id) {
  const auto text = ": Can't remove StickerPackNeeded for id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from StickerPacksNeeded where StickerPackNeededId = @id")
        .bind("@id", id)
        .run();
  });
}

}  // namespace kmx::data
