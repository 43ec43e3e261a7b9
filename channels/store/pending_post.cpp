/*
 * Keeps the posts that wait to be published, from their creation until they are removed. The first
 * constructor inserts a row, whose Error column stays unset while the post is under way; setError
 * or failAll fills it in when publishing fails. The loading constructor and loadAll share one
 * select and prv_read, which must agree on the order of the columns.
 */
#include "channels/store/pending_post.h"

#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::channels::data::PendingPost";

// A new column must be added here and in prv_read at the same position.
constexpr Sql baseSelect =
    "select PendingPostId, Error, TimeCreated, ChannelExternalId, Content, ImagePath, ImageHash,"
    " CropRectWidth, CropRectHeight, CropRectXOffset, CropRectYOffset, Title from PendingPosts";

}  // namespace

PendingPost::PendingPost(MasterDb& db, std::string channelExternalId, std::string content,
                         std::optional<std::string> title, std::optional<std::string> imagePath,
                         std::optional<std::string> imageHash, std::optional<CropRect> crop)
    : channelExternalId(std::move(channelExternalId)),
      content(std::move(content)),
      title(std::move(title)),
      imagePath(std::move(imagePath)),
      imageHash(std::move(imageHash)),
      timeCreated(nowInMilliseconds()),
      crop(crop) {
  // The strings were moved into the members, so the values come from this->; the parameters of the
  // same names are now moved from.
  db::Insert insert(db, "PendingPosts");
  insert.put("ChannelExternalId", this->channelExternalId)
      .put("Title", this->title)
      .put("Content", this->content)
      .put("ImagePath", this->imagePath)
      .put("ImageHash", this->imageHash)
      .put("TimeCreated", timeCreated);
  // Without a crop the four columns are left out, and prv_read takes their nulls as no crop.
  if (crop) {
    insert.put("CropRectWidth", crop->width)
        .put("CropRectHeight", crop->height)
        .put("CropRectXOffset", crop->xOffset)
        .put("CropRectYOffset", crop->yOffset);
  }
  id = insert.run();
}

void PendingPost::prv_read(Query& row) {
  std::optional<std::uint32_t> width, height, xOffset, yOffset;
  row >> id >> error >> timeCreated >> channelExternalId >> content >> imagePath >> imageHash >>
      width >> height >> xOffset >> yOffset >> title;
  // A crop needs all four numbers; a row that lacks one is read as having none. Zero is a value,
  // so an offset of 0 still counts.
  if (width && height && xOffset && yOffset) crop = {*width, *height, *xOffset, *yOffset};
}

PendingPost::PendingPost(MasterDb& db, std::int64_t id) {
  Query row(db, baseSelect + " where PendingPostId = @id");
  if (!row.bind("@id", id).next()) throw not_found("No PendingPost with id=" + std::to_string(id));
  prv_read(row);
}

bool PendingPost::loadAll(const ListRequest& request, std::vector<PendingPost>& posts) {
  // Cleared outside the guarded part, so the caller's old entries are gone even if the query
  // fails. A failure midway leaves the posts read so far.
  posts.clear();
  return succeeds(className, ": Error loading all PendingPosts: ", [&] {
    // The default constructor is private, so the vector can't call it; an empty post is made here,
    // moved in and then filled.
    Query rows(request.db, baseSelect);
    while (rows.next()) posts.emplace_back(PendingPost()).prv_read(rows);
  });
}

bool PendingPost::remove(MasterDb& db, std::int64_t id) {
  const auto text = ": Error deleting PendingPost for id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from PendingPosts where PendingPostId = @id").bind("@id", id).run();
  });
}

bool PendingPost::setError(MasterDb& db, const Failure& failure) {
  const auto text = ": Error updating PendingPost for id=" + std::to_string(failure.id) + ": ";
  // A missing reason is refused, since a null Error would mark the post as under way.
  if (!failure.error) {
    YUL_LOG(2) << className << text << "no failure reason specified";
    return false;
  }
  bool updated = false;
  succeeds(className, text, [&] {
    // Replaces an earlier reason too, unlike failAll.
    updated = db::Update(db, "PendingPosts")
                  .put("Error", *failure.error)
                  .where("PendingPostId", failure.id)
                  .run();
    if (!updated) YUL_LOG(2) << className << text << "not found";
  });
  return updated;
}

void PendingPost::failAll(MasterDb& db) {
  succeeds(className, ": Error failing PendingPosts: ", [&] {
    // Posts that have failed already keep their own reason. A post whose sending has just begun
    // has no Error either, so this must run before new ones are started.
    const auto count = Query(db, "update PendingPosts set Error = @error where Error is null")
                           .bind("@error", Error::NetworkFailure)
                           .run();
    YUL_LOG(5) << className << ": Updated PendingPosts to a failed state; processed " << count
               << " posts";
  });
}

std::optional<std::string> PendingPost::cropRect() const {
  if (!crop) return std::nullopt;
  return std::to_string(crop->width) + 'x' + std::to_string(crop->height) + '+' +
         std::to_string(crop->xOffset) + '+' + std::to_string(crop->yOffset);
}

void PendingPost::toJson(JsonWriter& element) const {
  element.addQuoted("id", id)
      .add("channelUri", ChannelExternalUri(channelExternalId).text())
      .addQuoted("timestamp", timeCreated)
      .addOptional("title", title)
      .add("content", content)
      .addOptional("imagePath", imagePath)
      .addOptional("imageHash", imageHash);
  if (crop) {
    element.addObject("cropRect")
        .addQuoted("width", crop->width)
        .addQuoted("height", crop->height)
        .addQuoted("xOffset", crop->xOffset)
        .addQuoted("yOffset", crop->yOffset);
  }
  // Left out while the post is under way, whereas Failure prints an explicit null.
  if (error) element.add("failureReason", printed(*error));
}

void PendingPost::Failure::toJson(JsonWriter& element) const {
  element.addQuoted("id", id);
  error ? element.add("failureReason", printed(*error)) : element.addRaw("failureReason", "null");
}

}  // namespace kmx::channels::data
