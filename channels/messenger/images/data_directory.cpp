#include "channels/messenger/images/data_directory.h"

#include <algorithm>

#include "channels/steps.h"
#include "channels/store/channel_data.h"
#include "store/files.h"

namespace kmx::channels {
namespace {

namespace fs = std::filesystem;

fs::path withoutLastSlash(const fs::path& path) {
  return path.has_filename() ? path : path.parent_path();
}

void move(const fs::path& from, const fs::path& to) try {
  if (fs::exists(to) || !fs::is_directory(from) || fs::is_empty(from)) return;
  YUL_LOG(5) << messengerName << ": Moving existing data directory from=" << from << " to=" << to;
  std::error_code error;
  fs::rename(from, to, error);
  if (error) {
    YUL_LOG(3) << messengerName << ": Failed to move existing channel data directory from=" << from
               << ", to=" << to
               << "; all existing data will need to be re-fetched, received: " << error.message();
  }
} catch (const fs::filesystem_error& e) {
  YUL_LOG(3) << messengerName
             << ": Unable to determine if any existing channel data directory needs "
             << "to be moved to=" << to
             << "; any existing data will need to be re-fetched, received: " << e.what();
}

// Not if it is the present one under another name, or holds it.
void removePrevious(const fs::path& previous, const fs::path& present) try {
  if (!fs::exists(previous)) return;
  const auto outer = fs::canonical(previous), inner = fs::weakly_canonical(present);
  if (std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end()).first != outer.end()) {
    fs::remove_all(previous);
  }
} catch (const fs::filesystem_error& e) {
  YUL_LOG(4) << messengerName
             << ": Ignoring failure to remove old channel data directory=" << previous
             << ", received: " << e.what();
}

}  // namespace

void prepareDataDirectory(db::MasterDb& db, const fs::path& previous) {
  const fs::path directory = db.config().channelsDirectory;
  YUL_LOG(6) << messengerName << ": Verifying data directory=" << directory << " is setup";
  move(previous, withoutLastSlash(directory));
  try {
    kmx::data::files::createDirectory(directory, db.config().channelsDirectoryMode);
  } catch (const fs::filesystem_error& e) {
    YUL_LOG(2) << messengerName << ": Can't create data directory=" << directory << ": "
               << e.what();
  }
  data::ChannelData::syncDirectories(db);
  data::ChannelData::migrateImagePaths(db);
  removePrevious(previous, directory);
}

}  // namespace kmx::channels
