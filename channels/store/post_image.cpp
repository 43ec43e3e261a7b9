/*
 * Ties the URL of a post's picture to one file in a channel's folder through a row of PostImages.
 * The constructor looks the URL up first and, if it may, inserts a row for an unknown one; the
 * row's id then gives the path. removeUnreferenced starts from the stored posts of a channel and
 * removes the row and file of each image whose post is gone. toJson points to the local file when
 * there is a path, else to the URL.
 */
#include "channels/store/post_image.h"

#include <filesystem>

#include "channels/store/channel_data.h"
#include "channels/store/sequence.h"
#include "runtime/http/logged_url.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/files.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;

namespace {

constexpr std::string_view className = "kmx::channels::data::PostImage";

// The file is named by the row id alone, so nothing in the URL shapes the path: image 1 is
// postImages/1 in its channel's directory.
std::string pathOf(MasterDb& db, std::int64_t channelDataId, std::int64_t id) {
  return std::filesystem::path(ChannelData::getDirectory(db, channelDataId)) / "postImages" /
         std::to_string(id);
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const PostImage& image) {
  return out << className << "[url=" << yul::http::loggedUrl(image.url)
             << ", sequence=" << image.sequence << ", path=" << image.path.value_or("") << "]";
}

PostImage::PostImage(MasterDb& db, ChannelExternalUri channel, std::string post, std::string from,
                     bool create)
    : url(std::move(from)), channelUri(std::move(channel)), sequence(std::move(post)) {
  {
    // Matches on the URL alone; the caller's channel and sequence stay in the object but aren't
    // checked on a hit. The block ends the query before the insert below.
    Query row(db, "select PostImageId, ChannelExternalId from PostImages where Url = @url");
    if (row.bind("@url", url).next()) {
      std::int64_t id;
      std::string owner;  // posts of several channels may have one picture
      row >> id >> owner;
      // The path follows the channel in the row, not the caller's, whose folder doesn't hold the
      // file.
      channelDataId = ChannelData::getId(db, owner);
      path = pathOf(db, channelDataId, id);
      return;
    }
  }
  if (!create) throw not_found("No PostImage for url=" + yul::http::loggedUrl(url));
  YUL_LOG(5) << *this << ": No PostImage found for url=" << yul::http::loggedUrl(url)
             << "; inserting";
  // Parsed only now, since just a new row needs the post's id; a bad sequence throws before
  // anything is inserted.
  const auto key = parseSequence(sequence);
  if (!key) {
    YUL_LOG(3) << *this << ": Invalid sequence=\"" << sequence << '"';
    throw invalid_sequence(sequence);
  }
  channelDataId = ChannelData::getId(db, channelUri.value());
  const auto id = db::Insert(db, "PostImages")
                      .orReplace()
                      .put("Url", url)
                      .put("ExternalPostId", key->externalId)
                      .put("Sequence", sequence)
                      .put("ChannelExternalId", channelUri.value())
                      .run();
  path = pathOf(db, channelDataId, id);
}

void PostImage::removeUnreferenced(MasterDb& db, const std::string& channelExternalId,
                                   std::vector<PostImage>& removed) {
  db::Transaction transaction(db);
  const auto channelDataId = ChannelData::getId(db, channelExternalId);
  const ChannelExternalUri channel(channelExternalId);
  // Rows are collected first and deleted after the query is closed, so no delete disturbs the
  // running select.
  std::vector<std::int64_t> ids;
  {
    Query rows(db,
               "select PostImageId, Url, Sequence from PostImages"
               " where ChannelExternalId = @externalChannelId and ExternalPostId not in"
               " (select ExternalId from ChannelPosts where ChannelDataId = @channelDataId)");
    rows.bind("@externalChannelId", channelExternalId).bind("@channelDataId", channelDataId);
    while (rows.next()) {
      std::string url, sequence;
      rows >> ids.emplace_back() >> url >> sequence;
      // These have no path, so toJson gives their remote URL.
      removed.emplace_back(std::move(url), channel, std::move(sequence));
    }
  }
  for (const auto id : ids) {
    Query(db, "delete from PostImages where PostImageId = @id").bind("@id", id).run();
    const auto path = pathOf(db, channelDataId, id);
    kmx::data::files::removeWithRecord(db, path,
                                       std::string(className) + ": Can't remove \"" + path + '"');
  }
  transaction.commit();
}

void PostImage::toJson(JsonWriter& element) const {
  element.addObject("imageId")
      .add("url", url)
      .add("channelUri", channelUri.text())
      .add("postId", sequence);
  element.add("url", path ? "file://" + *path : url);
}

}  // namespace kmx::channels::data
