/*
 * Stores images of shared channel posts, each as a database row and a file named after the row's
 * id. URL and context id together identify an image, and findId turns them into the row id from
 * which pathOf builds the path. So a row has to exist before its file can be written, and create
 * works in that order. Both removal functions only choose ids and leave rows and files to one
 * shared helper. In JSON an image is named by its URL and context id, never by the row id.
 */
#include "store/messages/texts/shared_post_image.h"

#include <filesystem>

#include "runtime/http/logged_url.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "store/files.h"
#include "store/messages/texts/text_message_context.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;

namespace {

constexpr std::string_view className = "kmx::data::SharedChannelPostImage";

// The name is the bare id without an extension: the image with id 42 is the file 42 in the
// configured directory.
std::string pathOf(MasterDb& db, std::int64_t id) {
  return std::filesystem::path(db.config().sharedChannelPostDirectory) / std::to_string(id);
}

// Empty if there is no such row. The same URL under another context is a different image with its
// own file.
std::optional<std::int64_t> findId(MasterDb& db, const std::string& url,
                                   std::int64_t textMessageContextId) {
  Query row(db,
            "select SharedChannelPostImageId from SharedChannelPostImages"
            " where Url = @url and TextMessageContextId = @textMessageContextId");
  std::optional<std::int64_t> id;
  if (row.bind("@url", url).bind("@textMessageContextId", textMessageContextId).next()) row >> id;
  return id;
}

// Removes the images of a query for their ids, and their files.
void remove(MasterDb& db, Query& rows) {
  // The ids are collected before the first delete, because the deletes change the table that the
  // query reads. The path depends on the id alone, so it can still be built when the row is gone.
  db::Transaction transaction(db);
  for (const auto id : rows.column<std::int64_t>()) {
    Query(db, "delete from SharedChannelPostImages where SharedChannelPostImageId = @id")
        .bind("@id", id)
        .run();
    const auto path = pathOf(db, id);
    files::removeWithRecord(db, path, std::string(className) + ": Can't remove \"" + path + '"', 4);
  }
  transaction.commit();
}

}  // namespace

// Creates the image or replaces its content. For a known URL and context the row is kept, so the
// id and the path stay the same and the new file lands on the old one. Throws not_found if the
// context doesn't exist and db_error if the file can't be written.
SharedChannelPostImage SharedChannelPostImage::create(MasterDb& db, const std::string& url,
                                                      std::int64_t textMessageContextId,
                                                      const std::string& image) {
  if (!TextMessageContext::exists(db, textMessageContextId)) {
    throw not_found("TextMessageContext not found for the given id=" +
                    std::to_string(textMessageContextId));
  }
  yul::db::Transaction transaction(db.database());
  if (!findId(db, url, textMessageContextId)) {
    db::Insert(db, "SharedChannelPostImages")
        .put("Url", url)
        .put("TextMessageContextId", textMessageContextId)
        .run();
  }
  // Looks up the row that was just inserted or found, which fills in path; the lines below rely on
  // that when they dereference it.
  SharedChannelPostImage created(db, url, textMessageContextId);
  const auto failure = "Can't save image to " + *created.path;
  // The new file takes the old one's place only when it is whole.
  const auto part = *created.path + ".part";
  try {
    files::createDirectory(db.config().sharedChannelPostDirectory,
                           db.config().sharedChannelPostDirectoryMode);
    // writeFile reports failure by its result, while rename throws. Both end as db_error, and in
    // both cases the commit below isn't reached.
    if (!yul::string::writeFile(part, image, 0644)) throw yul::db::db_error(failure);
    // The part file lies in the same directory as its target, so this is a rename within one file
    // system and not a copy.
    std::filesystem::rename(part, *created.path);
  } catch (const std::filesystem::filesystem_error& e) {
    throw yul::db::db_error(failure + ": " + e.what());
  }
  transaction.commit();
  return created;
}

SharedChannelPostImage::SharedChannelPostImage(MasterDb& db, std::string from,
                                               std::int64_t textMessageContextId)
    : url(std::move(from)), textMessageContextId(textMessageContextId) {
  // Uses the member url, since the parameter has been moved from by now.
  const auto id = findId(db, url, textMessageContextId);
  if (!id) {
    throw not_found("SharedChannelPostImage not found for url=" + yul::http::loggedUrl(url) +
                    ", textMessageContextId=" + std::to_string(textMessageContextId));
  }
  path = pathOf(db, *id);
}

namespace {
// The same object that toJson writes as "imageId", so a client can send back what it received.
JsonReader keyOf(const JsonReader& element) { return element.get("imageId").asObject(); }
}  // namespace

SharedChannelPostImage::SharedChannelPostImage(const ListRequest& request,
                                               const JsonReader& element)
    : SharedChannelPostImage(request.db, keyOf(element).get("url").asString(),
                             idMember(keyOf(element), "textMessageContextId")) {}

bool SharedChannelPostImage::removeAll(MasterDb& db, std::int64_t textMessageContextId) {
  const auto text = ": Error removing sharedChannelPostImages for textMessageContextId=" +
                    std::to_string(textMessageContextId) + ": ";
  return succeeds(className, text, [&] {
    Query rows(db,
               "select SharedChannelPostImageId from SharedChannelPostImages"
               " where TextMessageContextId = @id");
    remove(db, rows.bind("@id", textMessageContextId));
  });
}

bool SharedChannelPostImage::removeUnreferenced(MasterDb& db) {
  return succeeds(className, ": Error removing orphaned sharedChannelPostImages: ", [&] {
    // Selects by the missing context alone; neither age nor the state of the file matters.
    Query rows(db,
               "select SharedChannelPostImageId from SharedChannelPostImages S where not exists"
               " (select 1 from TextMessageContext T"
               " where T.TextMessageContextId = S.TextMessageContextId)");
    remove(db, rows);
  });
}

void SharedChannelPostImage::toJson(JsonWriter& element) const {
  element.addObject("imageId")
      .add("url", url)
      .addQuoted("textMessageContextId", textMessageContextId);
  // This "url" tells where to get the image: the local file if the path is known, otherwise the
  // original address. The one inside "imageId" is always the original, as it is part of the key.
  element.add("url", path ? "file://" + *path : url);
}

}  // namespace kmx::data
