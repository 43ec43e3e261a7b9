/*
 * Keeps stickers and their images in step with the JSON definitions of a sticker pack, and reads
 * them back for lists. Sticker::createOrUpdate is the way in for writing: it finds or inserts the
 * sticker, passes each image to StickerImage::createOrUpdate, deletes images the definition no
 * longer names, and reloads the result, all in one transaction. Reading goes through a shared
 * select per type and its prv_read, which depend on the same column order. A download count that
 * is null marks a file as stored, and toJson then gives out its local path.
 */
#include "store/messages/stickers/sticker.h"

#include <set>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/query.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {

// The column order is the one Sticker::prv_read extracts. The join adds the pack's external id, so
// a sticker without a pack row isn't found.
constexpr Sql stickerSelect =
    "select S.StickerId, S.ExternalId, S.StickerPackId, SP.ExternalId, S.DisplayOrder,"
    " S.DisplayName, S.Hidden, S.IconUrl, S.DownloadAttemptsCount, S.DownloadAttemptTime,"
    " S.ThumbnailUrl, S.ThumbnailDownloadCount, S.ThumbnailDownloadTime from Stickers S"
    " join StickerPacks SP on S.StickerPackId = SP.StickerPackId";
// The column order is the one StickerImage::prv_read extracts. The pack id comes from the
// sticker's row.
constexpr Sql imageSelect =
    "select SI.StickerImageId, SI.ExternalId, SI.StickerId, SI.Url, SI.Description,"
    " S.StickerPackId, SI.Behaviour from StickerImages SI"
    " join Stickers S on SI.StickerId = S.StickerId";

// The URL of a file that is stored; empty while it has to be fetched.
std::string fileUrl(const std::string& path, bool isPending) {
  return isPending ? "" : "file://" + path;
}

}  // namespace

void Sticker::prv_setPaths(MasterDb& db) {
  // Paths aren't stored but built from the pack's folder and the sticker's id: sticker 7 has
  // icons/7 and thumbnails/7 there. Both id and stickerPackId must be set before this runs.
  const auto folder = StickerPack::directoryOf(db, stickerPackId);
  iconPath = (folder / "icons" / std::to_string(id)).string();
  thumbnailPath = (folder / "thumbnails" / std::to_string(id)).string();
}

void Sticker::prv_read(MasterDb& db, Query& row) {
  row >> id >> externalId >> stickerPackId >> externalStickerPackId >> displayOrder >>
      displayName >> hidden >> iconUrl >> downloadAttemptsCount >> downloadAttemptTime >>
      thumbnailUrl >> thumbnailDownloadCount >> thumbnailDownloadTime;
  // Has to follow the extraction, which sets the two ids it uses.
  prv_setPaths(db);
}

Sticker::Sticker(MasterDb& db, std::int64_t wanted) {
  Query row(db, stickerSelect + " where S.StickerId = @stickerId");
  if (!row.bind("@stickerId", wanted).next()) {
    throw not_found("Sticker not found by id=" + std::to_string(wanted));
  }
  prv_read(db, row);
}

Sticker::Sticker(const ListRequest& request, const JsonReader& element)
    : Sticker(request.db, idMember(element)) {}

bool Sticker::loadMatching(const ListRequest& request, std::vector<Sticker>& stickers) {
  // The request must carry criteria, as they are dereferenced unchecked. Without a pack id the
  // parameter is null, the condition holds for each row, and stickers of all packs are listed.
  const auto packId = request.criteria->getOptionalInt64FromString("internalStickerPackId");
  return succeeds([&] {
    Query rows(request.db,
               stickerSelect + " where @stickerPackId is null or S.StickerPackId = @stickerPackId");
    rows.bind("@stickerPackId", packId);
    while (rows.next()) stickers.emplace_back(Sticker()).prv_read(request.db, rows);
  });
}

bool Sticker::loadByExternalIds(MasterDb& db, const std::string& externalPackId,
                                const std::string& externalStickerId, std::int64_t& id) {
  return succeeds([&] {
    // When the lookup throws, the assignment doesn't happen and id keeps the caller's value.
    id = Query(db,
               "select S.StickerId from Stickers S"
               " join StickerPacks SP on S.StickerPackId = SP.StickerPackId"
               " where S.ExternalId = @extId and SP.ExternalId = @extPackId")
             .bind("@extId", externalStickerId)
             .bind("@extPackId", externalPackId)
             .value<std::int64_t>();
  });
}

bool Sticker::stickerIdsOfConversation(MasterDb& db, std::int64_t conversationId,
                                       std::vector<std::int64_t>& ids) {
  return succeeds([&] {
    // Replaces the contents of ids. There is no distinct, so a sticker sent twice in the
    // conversation is listed twice.
    ids = Query(db,
                "select StickerId from TextMessages where ConversationId = @id"
                " and Type = 19 and Type != 0 and StickerId is not null")
              .bind("@id", conversationId)
              .column<std::int64_t>();
  });
}

bool Sticker::anyThumbnailUrlMissing(MasterDb& db) {
  bool missing = false;
  succeeds("kmx::data::Sticker",
           ": Unable to check whether we have any empty thumbnail URL: ", [&] {
             // One row is enough to decide. A null URL doesn't equal '' in SQL and isn't counted.
             // If the query throws, the answer stays false.
             missing = Query(db, "select 1 from Stickers S where S.ThumbnailUrl = ''").next();
           });
  return missing;
}

namespace {

void insert(MasterDb& db, Sticker& sticker) {
  // Hands the new row's id back through sticker, since its images refer to it. The download counts
  // start at 0, not null, which marks both files as still to be fetched.
  sticker.id = Insert(db, "Stickers")
                   .put("ExternalId", sticker.externalId)
                   .put("StickerPackId", sticker.stickerPackId)
                   .put("DisplayOrder", sticker.displayOrder)
                   .put("DisplayName", sticker.displayName)
                   .put("Hidden", sticker.hidden)
                   .put("IconUrl", sticker.iconUrl)
                   .put("DownloadAttemptsCount", 0)
                   .put("DownloadAttemptTime", 0)
                   .put("ThumbnailUrl", sticker.thumbnailUrl)
                   .put("ThumbnailDownloadCount", 0)
                   .put("ThumbnailDownloadTime", 0)
                   .run();
}

// The one that the pack has with this external id; adds its images. False when there is none.
bool update(MasterDb& db, Sticker& sticker, std::set<std::string>& images) {
  {
    Query row(db,
              "select StickerId from Stickers"
              " where ExternalId = @externalId and StickerPackId = @stickerPackId");
    row.bind("@externalId", sticker.externalId).bind("@stickerPackId", sticker.stickerPackId);
    // Leaves images and sticker.id untouched, so the caller can go on to insert.
    if (!row.next()) return false;
    row >> sticker.id;
  }
  // Taken before the caller writes images, so it holds what the sticker had until now.
  images = Query(db, "select ExternalId from StickerImages where StickerId = @stickerId")
               .bind("@stickerId", sticker.id)
               .column<std::string, std::set>();
  // What an unchanged URL names was perhaps fetched already.
  Query(db,
        "update Stickers set DisplayOrder = @displayOrder, DisplayName = @displayName,"
        " Hidden = @hidden, IconUrl = @iconUrl, DownloadAttemptsCount ="
        " case when IconUrl = @iconUrl then DownloadAttemptsCount else 0 end,"
        " DownloadAttemptTime = case when IconUrl = @iconUrl then DownloadAttemptTime else 0 end,"
        " ThumbnailUrl = @thumbnailUrl, ThumbnailDownloadCount ="
        " case when ThumbnailUrl = @thumbnailUrl then ThumbnailDownloadCount else 0 end,"
        " ThumbnailDownloadTime ="
        " case when ThumbnailUrl = @thumbnailUrl then ThumbnailDownloadTime else 0 end"
        " where StickerId = @id")
      .bind("@displayOrder", sticker.displayOrder)
      .bind("@displayName", sticker.displayName)
      .bind("@hidden", sticker.hidden)
      .bind("@iconUrl", sticker.iconUrl)
      .bind("@thumbnailUrl", sticker.thumbnailUrl)
      .bind("@id", sticker.id)
      .run();
  // SQL evaluates the right-hand sides against the old row, so the cases above compare with the
  // previous URL even though the same statement assigns the new one. With a count of 2, the same
  // URL keeps 2 and a new one restarts at 0. A null count of a stored file likewise survives while
  // its URL is the same.
  return true;
}

}  // namespace

Sticker Sticker::createOrUpdate(MasterDb& db, const JsonReader& definition,
                                const std::string& externalPackId, std::int64_t stickerPackId,
                                std::uint32_t displayOrder) {
  Sticker sticker;
  // The sticker's own members are read before the transaction starts, so an exception here leaves
  // the database as it was.
  sticker.externalId = definition.get("id").asString();
  sticker.displayName = definition.get("name").asString();
  sticker.hidden = definition.get("hidden").asBool();
  sticker.iconUrl = definition.get("iconUrl").asString();
  sticker.thumbnailUrl = definition.get("thumbnailUrl").asString();
  sticker.externalStickerPackId = externalPackId;
  sticker.stickerPackId = stickerPackId;
  sticker.displayOrder = displayOrder;
  YUL_LOG(6) << sticker << ": Adding a new sticker displayOrder=" << displayOrder
             << " for stickerPackId=" << stickerPackId;

  // An exception further down skips the commit and undoes the sticker, its images and the removals
  // together.
  db::Transaction transaction(db);
  std::set<std::string> leftImages;
  // Either call sets sticker.id, which the images below need. For a known sticker, update also
  // fills leftImages.
  const bool isNew = !update(db, sticker, leftImages);
  if (isNew) insert(db, sticker);

  std::uint32_t count = 0;
  for (const auto image : definition.get("images").asArray()) {
    const auto added =
        StickerImage::createOrUpdate(db, image.asObject(), sticker.id, stickerPackId);
    // erase crosses off an image the sticker already had and returns 1, so the message is logged
    // for the others. A new sticker skips this, as its set is empty.
    if (!isNew && !leftImages.erase(added.externalId)) {
      YUL_LOG(6) << sticker
                 << ": Updated Sticker has added new sticker image externalId=" << added.externalId;
    }
    // Counts the images of the definition. With a limit of 3 the third passes and the fourth
    // throws after its row was written, which the transaction undoes.
    if (++count > db.config().maxStickerImages) {
      throw yul::db::db_error("Max sticker images limit exceeded");
    }
  }
  // What is left was not named by the definition. With a and b stored and b and c defined, b is
  // crossed off, c is added and a is deleted here.
  for (const auto& image : leftImages) {
    YUL_LOG(6) << "kmx::data::Sticker: Removing current sticker image externalId=" << image
               << " that is no longer in this sticker";
    Query(db, "delete from StickerImages where StickerId = @stickerId and ExternalId = @externalId")
        .bind("@stickerId", sticker.id)
        .bind("@externalId", image)
        .run();
  }
  // Loads the row again because the local sticker lacks the download state and the paths. Doing so
  // before the commit means a failed load undoes the changes too.
  Sticker result(db, sticker.id);
  transaction.commit();
  return result;
}

void Sticker::toJson(JsonWriter& element) const {
  // A count that is present means the file is pending, and its URL is written as empty. The remote
  // URLs are never written.
  element.add("id", id)
      .add("externalId", externalId)
      .add("internalStickerPackId", stickerPackId)
      .add("externalStickerPackId", externalStickerPackId)
      .addQuoted("displayOrder", displayOrder)
      .add("name", displayName)
      .add("hidden", hidden)
      .add("iconUrl", fileUrl(iconPath, downloadAttemptsCount.has_value()))
      .add("thumbnailUrl", fileUrl(thumbnailPath, thumbnailDownloadCount.has_value()));
}

void Sticker::Resources::toJson(JsonWriter& element) const {
  element.add("id", id);
  // No pending check here: a path that is set is taken as a stored file, and one that isn't set is
  // left out.
  if (iconPath) element.add("iconUrl", fileUrl(*iconPath, false));
  if (thumbnailPath) element.add("thumbnailUrl", fileUrl(*thumbnailPath, false));
}

std::ostream& operator<<(std::ostream& out, const Sticker& sticker) {
  return out << "kmx::data::Sticker[ExternalId=" << sticker.externalId
             << " PackId=" << sticker.externalStickerPackId
             << " DisplayName=" << sticker.displayName << ']';
}

void StickerImage::prv_read(Query& row) {
  // The order must match the columns of imageSelect.
  row >> id >> externalId >> stickerId >> url >> description >> stickerPackId >> behaviour;
}

StickerImage::StickerImage(MasterDb& db, std::int64_t wanted) {
  Query row(db, imageSelect + " where SI.StickerImageId = @stickerImageId");
  if (!row.bind("@stickerImageId", wanted).next()) {
    throw not_found("StickerImage not found by id=" + std::to_string(wanted));
  }
  prv_read(row);
}

StickerImage::StickerImage(const ListRequest& request, const JsonReader& element)
    : StickerImage(request.db, idMember(element)) {}

bool StickerImage::loadMatching(const ListRequest& request, std::vector<StickerImage>& images) {
  const auto stickerId = request.criteria->getOptionalInt64FromString("internalStickerId");
  return succeeds([&] {
    // A null sticker id switches the filter off, which lists the images of all stickers.
    Query rows(request.db, imageSelect + " where @stickerId is null or SI.StickerId = @stickerId");
    rows.bind("@stickerId", stickerId);
    while (rows.next()) images.emplace_back(StickerImage()).prv_read(rows);
  });
}

// Opens no transaction of its own and relies on the one of Sticker::createOrUpdate. The sticker's
// row must exist by then. An image is matched by external id within its sticker, so the same
// external id under two stickers makes two rows.
StickerImage StickerImage::createOrUpdate(MasterDb& db, const JsonReader& definition,
                                          std::int64_t stickerId, std::int64_t stickerPackId) {
  StickerImage image;
  image.externalId = definition.get("id").asString();
  image.url = definition.get("url").asString();
  image.description = definition.get("description").asString();
  image.stickerId = stickerId;
  image.stickerPackId = stickerPackId;
  // The object is kept as JSON text. Without the member, behaviour stays empty, and an update then
  // clears what was stored before.
  if (const auto behaviour = definition.find("behaviour")) {
    behaviour->asObject().write(image.behaviour.emplace());
  }
  YUL_LOG(6) << image << ": Adding a new sticker image for stickerId=" << stickerId;

  std::optional<std::int64_t> stored;
  {
    Query row(db,
              "select StickerImageId from StickerImages"
              " where ExternalId = @externalId and StickerId = @stickerId");
    row.bind("@externalId", image.externalId).bind("@stickerId", stickerId);
    // stored stays empty without a match, which selects the insert below.
    if (row.next()) row >> stored;
  }
  if (stored) {
    image.id = *stored;
    Query(db,
          "update StickerImages set Url = @url, Description = @description,"
          " Behaviour = @behaviour where StickerImageId = @id")
        .bind("@url", image.url)
        .bind("@description", image.description)
        .bind("@behaviour", image.behaviour)
        .bind("@id", *stored)
        .run();
  } else {
    image.id = Insert(db, "StickerImages")
                   .put("ExternalId", image.externalId)
                   .put("StickerId", stickerId)
                   .put("Url", image.url)
                   .put("Description", image.description)
                   .put("Behaviour", image.behaviour)
                   .run();
  }
  return image;
}

void StickerImage::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("externalId", externalId)
      .add("internalStickerId", stickerId)
      .add("description", description)
      .add("url", url);
  // The text is JSON already. Adding it as a string would quote it and turn the object into text.
  if (behaviour) element.addRaw("behaviour", *behaviour);
}

std::ostream& operator<<(std::ostream& out, const StickerImage& image) {
  return out << "kmx::data::StickerImage[ExternalId=" << image.externalId
             << " Description=" << image.description << ']';
}

}  // namespace kmx::data
