/*
 * Deletes rows of shared post images together with their files, either for one message context or
 * for those whose context is gone. Both entry points pass a condition to one helper and turn its
 * errors into false.
 */
#include "channels/store/shared_channel_post_image.h"

#include <filesystem>

#include "runtime/log/log.h"
#include "store/files.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::SharedChannelPostImage";

// The condition serves the select and the delete alike, so both must get the same binding; without
// a `contextId` it may hold no parameter. File names are the row ids, which have to be collected
// before the rows vanish.
void remove(MasterDb& db, Sql condition, std::optional<std::int64_t> contextId) {
  yul::db::Transaction transaction(db.database(), true);
  std::vector<std::filesystem::path> files;
  {
    Query rows(db, Sql("select SharedChannelPostImageId from SharedChannelPostImages") + condition);
    if (contextId) rows.bind("@textMessageContextId", *contextId);
    while (rows.next()) {
      std::string id;
      rows >> id;
      files.push_back(std::filesystem::path(db.config().sharedChannelPostDirectory) / id);
    }
  }
  Query deletion(db, Sql("delete from SharedChannelPostImages") + condition);
  if (contextId) deletion.bind("@textMessageContextId", *contextId);
  deletion.run();
  // Files can't be rolled back, so they wait for the commit; otherwise a failed transaction would
  // leave rows without images. A file that can't be removed is logged, and the others still go.
  files::afterCommit(db, [files = std::move(files)] {
    for (const auto& file : files) {
      std::error_code error;
      std::filesystem::remove(file, error);
      if (error) YUL_LOG(4) << className << ": Can't remove " << file << ": " << error.message();
    }
  });
  transaction.commit();
}

}  // namespace

bool SharedChannelPostImage::removeAll(MasterDb& db, std::int64_t textMessageContextId) {
  const auto text = ": Error removing sharedChannelPostImages for textMessageContextId=" +
                    std::to_string(textMessageContextId) + ": ";
  return succeeds(className, text, [&] {
    remove(db, " where TextMessageContextId = @textMessageContextId", textMessageContextId);
  });
}

bool SharedChannelPostImage::removeUnreferenced(MasterDb& db) {
  return succeeds(className, ": Error removing orphaned sharedChannelPostImages: ", [&] {
    remove(db,
           " where not exists (select 1 from TextMessageContext TM"
           " where TM.TextMessageContextId = SharedChannelPostImages.TextMessageContextId)",
           std::nullopt);
  });
}

}  // namespace kmx::data
