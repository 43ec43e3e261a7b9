#include "ads/data/image_files.h"

#include <map>

#include "ads/data/ads_db.h"
#include "runtime/log/log.h"

namespace kmxads::data {

bool isPlainFileName(std::string_view name) {
  constexpr std::string_view separators("/\0", 2);
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(separators) == name.npos;
}

namespace {

// The new values by key.
std::map<std::int64_t, std::string> fileNames(AdsDb& db, const PathColumn& paths) {
  std::map<std::int64_t, std::string> names;
  Query rows(db, "select " + paths.key + ", " + paths.column + " from " + paths.table + " where " +
                     paths.column + " is not null");
  while (rows.next()) {
    std::int64_t key;
    std::string stored;
    rows >> key >> stored;
    const std::filesystem::path path = stored;
    const std::string name = stored.ends_with('/') ? "." : path.filename().native();
    if (name == stored) {
      YUL_LOG(7) << paths.record << ": Not updating " << paths.label << " path=" << path;
      return {};
    }
    if (paths.keepUrls && !path.is_absolute()) continue;
    YUL_LOG(5) << paths.record << ": Updating " << paths.label << " path=" << path
               << " to=" << name;
    names[key] = name;
  }
  return names;
}

}  // namespace

void cutToFileNames(AdsDb& db, const PathColumn& paths) {
  succeeds(paths.record, ": Failed to update all " + std::string(paths.label) + " paths: ", [&] {
    yul::db::Transaction transaction(db.database(), true);
    for (const auto& [key, name] : fileNames(db, paths)) {
      yul::db::Update(db, paths.table).put(paths.column, name).where(paths.key, key).run();
    }
    transaction.commit();
  });
}

}  // namespace kmxads::data
