/*
 * Keeps channel posts in the ChannelPosts table and prints them, either whole or as changes.
 * Fields carries partial data: a ChannelPost made from it fills the gaps with defaults, and the
 * storing constructor then writes a whole row, unless an equal one is there. The static update
 * instead changes columns of an existing row. Rows are found by external id, while JSON uses the
 * sequence as the id, which is made of the time posted and the external id.
 */
#include "channels/store/post.h"

#include "channels/store/channel_data.h"
#include "ports/ui/list_message.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/profile/event_flags.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Update;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelPost";

std::string externalUri(const std::string& channelExternalId) {
  return ChannelExternalUri(channelExternalId).text();
}

}  // namespace

ChannelPost::Fields::Fields(std::string channelExternalId, std::string externalId,
                            std::uint64_t timePosted)
    : channelExternalId(std::move(channelExternalId)),
      externalId(std::move(externalId)),
      timePosted(timePosted),
      sequence(makeSequence(timePosted, this->externalId)) {}

// The other way round: takes the time and the external id out of the sequence. A text that can't
// be parsed, or holds an invalid id, throws, so a finished object has all three in agreement.
ChannelPost::Fields::Fields(std::string channelExternalId, const std::string& sequence)
    : channelExternalId(std::move(channelExternalId)), sequence(sequence) {
  auto key = parseSequence(sequence);
  if (!key) throw invalid_sequence(sequence);
  if (!isValidExternalId(key->externalId)) throw invalid_external_id(key->externalId);
  timePosted = key->timePosted;
  externalId = std::move(key->externalId);
}

void ChannelPost::Fields::toJson(JsonWriter& element) const {
  element.add("id", sequence).add("channelUri", externalUri(channelExternalId));
  // The outer optional says whether the title changes, the inner one whether there is a title
  // afterwards.
  if (title) element.addOptional("title", *title);
  element.addOptional("content", content);
  // The value is JSON text already, so it goes in raw; quoting it would make it a string. A change
  // to no images adds nothing here.
  if (imageJson && *imageJson) element.addRaw("images", **imageJson);
  element.addOptionalQuoted("timeUpdated", timeUpdated)
      .addOptionalQuoted("likeCount", likeCount)
      .addOptionalQuoted("readCount", readCount)
      .addOptionalQuoted("commentCount", commentCount)
      .addOptionalQuoted("activeConversationsCount", activeConversationsCount)
      .addOptional("hyped", isLiked)
      .addOptional("isNew", isNew)
      .addOptional("isRead", isRead)
      .addOptional("flagged", isFlagged);
  if (flagCount) element.addOptionalQuoted("flagCount", *flagCount);
  element.addOptionalQuoted("statsRefreshTimestamp", statsRefreshTimestamp);
}

void ChannelPost::toJson(JsonWriter& element) const {
  element.add("id", sequence)
      .add("externalId", externalId)
      .add("channelUri", externalUri(channelExternalId))
      .addOptional("title", title)
      .add("content", content);
  // Raw as well; the constructor from Fields has dropped text that doesn't parse as an array.
  if (imageJson) element.addRaw("images", *imageJson);
  element.addQuoted("timePosted", timePosted)
      .addQuoted("timeUpdated", timeUpdated)
      .addQuoted("likeCount", likeCount)
      .addQuoted("readCount", readCount)
      .addQuoted("commentCount", commentCount)
      .addQuoted("activeConversationsCount", activeConversationsCount)
      .add("isNew", isNew)
      .add("isRead", isRead)
      .add("hyped", isLiked)
      .add("flagged", isFlagged)
      .addOptional("flagIgnoredByOwner", flagIgnoredByOwner)
      .addOptionalQuoted("flagCount", flagCount)
      .addOptionalQuoted("statsRefreshTimestamp", statsRefreshTimestamp);
}

std::ostream& operator<<(std::ostream& out, const ChannelPost& post) {
  return out << className << "[id=" << post.id << " ext=" << post.externalId << " seq=\""
             << post.sequence << "\"]";
}

// Missing counts become 0, and a post counts as new and unread unless the fields say otherwise.
// That suits a first arrival, but not a partial change of a stored post, which is what update is
// for.
ChannelPost::ChannelPost(const Fields& fields)
    : sequence(fields.sequence),
      channelExternalId(fields.channelExternalId),
      externalId(fields.externalId),
      title(fields.title.value_or(std::nullopt)),
      content(fields.content.value_or("")),
      imageJson(fields.imageJson.value_or(std::nullopt)),
      timePosted(fields.timePosted),
      timeUpdated(fields.timeUpdated.value_or(0)),
      likeCount(fields.likeCount.value_or(0)),
      readCount(fields.readCount.value_or(0)),
      commentCount(fields.commentCount.value_or(0)),
      activeConversationsCount(fields.activeConversationsCount.value_or(0)),
      isNew(fields.isNew.value_or(true)),
      isRead(fields.isRead.value_or(false)),
      isLiked(fields.isLiked.value_or(false)),
      isFlagged(fields.isFlagged.value_or(false)),
      flagIgnoredByOwner(fields.flagIgnoredByOwner.value_or(std::nullopt)),
      flagCount(fields.flagCount.value_or(std::nullopt)),
      statsRefreshTimestamp(fields.statsRefreshTimestamp) {
  // Needed although one Fields constructor checks the id, since the one that takes a time and an
  // id doesn't.
  if (!isValidExternalId(externalId)) throw invalid_external_id(externalId);
  // The array is parsed just to see whether it can be. Bad image data costs the post its images,
  // but the post itself is kept.
  if (imageJson) try {
      yul::json::parser::Array array(*imageJson);
    } catch (const yul::json::parser::exception& e) {
      YUL_LOG(2) << className << ": ImageJson field is not a proper Json array string for"
                 << " ChannelPost with externalId=" << externalId << ": " << e.what();
      imageJson.reset();
    }
}

// Stores the post, replacing a row with the same external id. The whole row is written, so what
// the fields leave out is reset: without a readCount, a stored count of 12 becomes 0. The id and
// isNew are what is taken from the stored post.
ChannelPost::ChannelPost(MasterDb& db, const Fields& fields,
                         std::optional<std::uint32_t> maxCachedPosts, Removed& removed)
    : ChannelPost(fields) {
  channelDataId = ChannelData::getId(db, channelExternalId);
  const bool isStored = exists(db, externalId);
  if (isStored) {
    const ChannelPost stored(db, externalId);
    id = stored.id;
    // Must come before the comparison and the insert: the fields' default is true, so a post
    // fetched again would otherwise turn new once more.
    isNew = stored.isNew;
    // Returns before the cache limit is applied, so removed isn't touched either.
    if (*this == stored) return;  // as most posts of a page that is fetched again
  }
  // Joins the delete and the insert, so that the old row isn't lost if the insert fails.
  db::Transaction transaction(db);
  if (isStored && !remove(db, externalId)) {
    YUL_LOG(2) << className << ": Failed to remove ChannelPost externalId=" << externalId
               << " before inserting the record";
  }
  // The id comes from the insert and takes the place of the one copied from the stored post, so a
  // row id noted earlier may no longer fit.
  id = Insert(db, "ChannelPosts")
           .put("ExternalId", externalId)
           .put("ChannelDataId", channelDataId)
           .put("Title", title)
           .put("Content", content)
           .put("ImageUrl", imageJson)
           .put("TimePosted", timePosted)
           .put("TimeUpdated", timeUpdated)
           .put("LikeCount", likeCount)
           .put("ReadCount", readCount)
           .put("CommentCount", commentCount)
           .put("IsNew", isNew)
           .put("IsRead", isRead)
           .put("IsLiked", isLiked)
           .put("IsFlagged", isFlagged)
           .put("FlagIgnoredByOwner", flagIgnoredByOwner)
           .put("FlagCount", flagCount)
           .put("ActiveConversationsCount", activeConversationsCount)
           .put("StatsRefreshTimestamp", statsRefreshTimestamp)
           .run();
  transaction.commit();
  // Done after the commit, so a failure here doesn't undo the insert. Without a limit no post is
  // dropped to make room.
  if (maxCachedPosts) enforceCacheLimit(db, *channelDataId, *maxCachedPosts, removed);
}

// Writes the fields that are set and leaves the other columns as they are. The external id selects
// the row; the channel and the time posted can't be changed this way.
bool ChannelPost::update(MasterDb& db, const Fields& fields) {
  const auto& id = fields.externalId;
  bool updated = false;
  succeeds(className, ": Can't update ChannelPost for postId=" + id + ": ", [&] {
    updated = Update(db, "ChannelPosts")
                  .set("Title", fields.title)
                  .set("Content", fields.content)
                  .set("ImageUrl", fields.imageJson)
                  .set("TimeUpdated", fields.timeUpdated)
                  .set("LikeCount", fields.likeCount)
                  .set("ReadCount", fields.readCount)
                  .set("CommentCount", fields.commentCount)
                  .set("IsNew", fields.isNew)
                  .set("IsRead", fields.isRead)
                  .set("IsLiked", fields.isLiked)
                  .set("IsFlagged", fields.isFlagged)
                  .set("FlagIgnoredByOwner", fields.flagIgnoredByOwner)
                  .set("FlagCount", fields.flagCount)
                  .set("ActiveConversationsCount", fields.activeConversationsCount)
                  .set("StatsRefreshTimestamp", fields.statsRefreshTimestamp)
                  .where("ExternalId", id)
                  .run();
    // Reached without an exception, for instance when no row has this id; the caller gets false in
    // both cases.
    if (!updated) YUL_LOG(2) << className << ": Error updating ChannelPost for postId=" << id;
  });
  return updated;
}

// True also when there was no such post, as the number of deleted rows isn't looked at.
bool ChannelPost::remove(MasterDb& db, const std::string& externalId) {
  return succeeds(className, ": Can't remove ChannelPost externalId=" + externalId + ": ", [&] {
    Query(db, "delete from ChannelPosts where ExternalId = @externalId")
        .bind("@externalId", externalId)
        .run();
  });
}

bool ChannelPost::removeForChannel(MasterDb& db, std::int64_t channelDataId) {
  const auto text =
      ": Can't delete posts for channel rowId=" + std::to_string(channelDataId) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from ChannelPosts where ChannelDataId = @channelDataId")
        .bind("@channelDataId", channelDataId)
        .run();
  });
}

bool ChannelPost::exists(MasterDb& db, const std::string& externalId) {
  // Not wrapped in succeeds, unlike the removals, so a database error isn't turned into false,
  // which would read as a missing post.
  return Query(db, "select 1 from ChannelPosts where ExternalId = @externalId")
      .bind("@externalId", externalId)
      .next();
}

std::int64_t ChannelPost::rowId(MasterDb& db, const std::string& externalId) {
  Query row(db, "select ChannelPostId from ChannelPosts where ExternalId = @externalId");
  // Throws for an unknown post, so callers that aren't sure of it should ask exists first or catch
  // not_found.
  if (!row.bind("@externalId", externalId).next()) {
    throw not_found("No Post with externalId=" + externalId);
  }
  std::int64_t id;
  row >> id;
  return id;
}

std::uint64_t ChannelPost::newChannelUpdateCount(MasterDb& db) {
  // Counts the profile's event flags, not the rows with IsNew set, so changing IsNew through
  // update doesn't by itself alter this number.
  return kmx::data::ProfileEventFlags::count(db, kmx::data::ProfileEventFlags::ChannelUpdate);
}

}  // namespace kmx::channels::data
