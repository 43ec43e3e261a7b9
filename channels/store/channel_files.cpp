// The files of channels, and how their data goes.

#include <filesystem>

#include "channels/store/channel_data.h"
#include "runtime/http/logged_url.h"
#include "runtime/log/log.h"
#include "store/files.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;
namespace fs = std::filesystem;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelData";

// Whether an image can be recorded for a channel: it lies in the channel's folder.
bool isInDirectory(const fs::path& path, const fs::path& directory) {
  if (path.parent_path() == directory) return true;
  YUL_LOG(2) << className << ": Can't set ImagePath; expected parentDir=" << directory
             << " actualParentDir=" << path.parent_path();
  return false;
}

bool isEmpty(const std::string& path) {
  if (path.empty()) YUL_LOG(2) << className << ": Can't set ImagePath to empty file path";
  return path.empty();
}

}  // namespace

bool ChannelData::setImagePath(MasterDb& db, const std::string& externalId,
                               const std::string& imageUrl, const std::string& path) {
  if (isEmpty(path)) return false;
  const auto text = ": Failed to set ImagePath for channelId=" + externalId;
  bool changed = false;
  succeeds(className, text + ": ", [&] {
    if (!isInDirectory(path, getDirectory(db, getId(db, externalId)))) return;
    changed = Query(db,
                    "update ChannelData set ImagePath = @imagePath,"
                    " ImageUrlIsDirty = case when ImageUrl != @imageUrl then 1 else 0 end"
                    " where ExternalId = @externalId")
                  .bind("@imagePath", fs::path(path).filename().string())
                  .bind("@imageUrl", imageUrl)
                  .bind("@externalId", externalId)
                  .run();
    if (!changed) {
      YUL_LOG(2) << className << text << "; ImageUrl=" << yul::http::loggedUrl(imageUrl)
                 << " ImagePath=" << fs::path(path);
    }
  });
  return changed;
}

bool ChannelData::setImagePath(MasterDb& db, std::int64_t id, const std::string& path) {
  if (isEmpty(path) || !isInDirectory(path, getDirectory(db, id))) return false;
  const auto text = ": Failed to set ImagePath for channelDataId=" + std::to_string(id);
  bool changed = false;
  succeeds(className, text + ": ", [&] {
    changed = db::Update(db, "ChannelData")
                  .put("ImagePath", fs::path(path).filename().string())
                  .where("ChannelDataId", id)
                  .run();
    if (!changed) YUL_LOG(2) << className << text << "; ImagePath=" << fs::path(path);
  });
  return changed;
}

bool ChannelData::clearImagePath(MasterDb& db, const std::string& externalId) {
  return succeeds(className, ": Failed to clear ImagePath for channelId=" + externalId + ": ", [&] {
    db::Update(db, "ChannelData")
        .put("ImagePath", std::nullopt)
        .where("ExternalId", externalId)
        .run();
  });
}

bool ChannelData::imageFileMissing(const std::optional<std::string>& path) {
  std::error_code error;
  return path && !fs::exists(*path, error);
}

bool ChannelData::needsImageDownload(MasterDb& db, const std::string& externalId) try {
  Query row(db,
            "select ChannelDataId, ImageUrlIsDirty, ImagePath from ChannelData"
            " where ExternalId = @externalId");
  if (!row.bind("@externalId", externalId).next()) return false;
  std::int64_t id;
  bool isDirty;
  std::optional<std::string> name;
  row >> id >> isDirty >> name;
  return isDirty || (name && imageFileMissing(prv_imagePath(db, id, *name)));
} catch (const yul::db::db_error&) {
  return false;
}

void ChannelData::syncDirectories(MasterDb& db) {
  kmx::data::files::removeUnreferenced(db, "ChannelData", "ChannelDataId",
                                       db.config().channelsDirectory);
  succeeds(className, ": Failed to retrieve channel data ids to syncronize directories: ", [&] {
    for (const auto id :
         Query(db, "select ChannelDataId from ChannelData").column<std::int64_t>()) {
      const auto directory = getDirectory(db, id);
      std::error_code error;
      if (fs::is_directory(directory, error)) continue;
      try {
        kmx::data::files::recreateDirectory(directory, db.config().channelsDirectoryMode);
      } catch (const fs::filesystem_error& e) {
        YUL_LOG(2) << className
                   << ": Failed to verify or recreate directory for channel data with row id=" << id
                   << ": " << e.what();
      }
    }
  });
}

void ChannelData::migrateImagePaths(MasterDb& db) {
  succeeds(className, ": Failed to update all image paths: ", [&] {
    db::Transaction transaction(db);
    std::map<std::int64_t, std::string> names;
    {
      Query rows(db,
                 "select ChannelDataId, ImagePath from ChannelData where ImagePath is not null");
      while (rows.next()) {
        std::int64_t id;
        std::string path;
        rows >> id >> path;
        const auto name = fs::path(path).filename().string();
        if (name == path) {  // all were migrated before
          YUL_LOG(7) << className << ": Not updating current image path=" << fs::path(path);
          return;
        }
        YUL_LOG(5) << className << ": Updating image path=" << fs::path(path) << " to=" << name;
        names.emplace(id, name);
      }
    }
    for (const auto& [id, name] : names) {
      db::Update(db, "ChannelData").put("ImagePath", name).where("ChannelDataId", id).run();
    }
    transaction.commit();
  });
}

bool ChannelData::remove(MasterDb& db, std::int64_t id,
                         const std::optional<std::string>& externalId) {
  const auto text = ": Can't remove ChannelData row id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    db::Transaction transaction(db);
    // One that the service doesn't know yet has no posts with images.
    if (const auto known = externalId ? externalId : findExternalId(db, id)) {
      Query(db, "delete from PostImages where ChannelExternalId = @id").bind("@id", *known).run();
    }
    Query(db, "delete from ChannelData where ChannelDataId = @id").bind("@id", id).run();
    const auto directory = getDirectory(db, id);
    kmx::data::files::removeWithRecord(
        db, directory,
        std::string(className) + ": Can't remove directory=\"" + directory +
            "\" associated with ChannelData row id=" + std::to_string(id));
    transaction.commit();
    YUL_LOG(5) << className << ": Removed channel data with row id=" << id;
  });
}

bool ChannelData::removeIfUnreferenced(MasterDb& db, std::int64_t id,
                                       const std::optional<std::string>& externalId,
                                       std::optional<ChannelExternalUri>& removed) {
  const auto text =
      ": Failed to remove channel data for ChannelDataId=" + std::to_string(id) + ": ";
  bool referenced = false;
  if (!succeeds(className, text, [&] { referenced = isReferenced(db, id, externalId); })) {
    return false;
  }
  if (referenced) return true;
  if (!remove(db, id, externalId)) return false;
  if (externalId) removed = ChannelExternalUri(*externalId);
  return true;
}

bool ChannelData::removeIfUnreferenced(MasterDb& db, const std::string& externalId,
                                       std::optional<ChannelExternalUri>& removed) try {
  return removeIfUnreferenced(db, getId(db, externalId), externalId, removed);
} catch (const not_found&) {
  return true;
} catch (const yul::db::db_error& e) {
  YUL_LOG(2) << className << ": Failed to remove channel data for channelId=" << externalId << ": "
             << e.what();
  return false;
}

bool ChannelData::removeIfUnreferenced(MasterDb& db, std::int64_t id,
                                       std::optional<ChannelExternalUri>& removed) try {
  return removeIfUnreferenced(db, id, findExternalId(db, id), removed);
} catch (const not_found&) {
  return true;
} catch (const yul::db::db_error& e) {
  YUL_LOG(2) << className << ": Failed to remove channel data for ChannelDataId=" << id << ": "
             << e.what();
  return false;
}

bool ChannelData::removeUnreferenced(MasterDb& db, std::vector<ChannelExternalUri>& removed) {
  return succeeds(className, ": Failed to remove unreferenced cached data: ", [&] {
    std::vector<std::pair<std::int64_t, std::optional<std::string>>> cached;
    {
      Query rows(db,
                 "select D.ChannelDataId, D.ExternalId from ChannelData D where not exists"
                 " (select 1 from Channels C where D.ChannelDataId = C.ChannelId)");
      while (rows.next()) {
        auto& [id, externalId] = cached.emplace_back();
        rows >> id >> externalId;
      }
    }
    for (const auto& [id, externalId] : cached) {
      if (isReferenced(db, std::nullopt, externalId) || !remove(db, id, externalId)) continue;
      if (externalId) removed.emplace_back(*externalId);
    }
  });
}

}  // namespace kmx::channels::data
