#include "store/files.h"

#include <algorithm>
#include <cctype>
#include <set>

#include "runtime/log/log.h"
#include "runtime/os/unlinker.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/query.h"
#include "store/record.h"

namespace kmx::data::files {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view className = "kmx::data::files";

void applyMode(const fs::path& path, const yul::os::Permissions& mode) {
  if (!mode.apply(path.string())) {
    const std::error_code error(errno, std::generic_category());
    YUL_LOG(2) << className << ": Can't set permissions on data directory=" << path << ": "
               << error.message();
    throw fs::filesystem_error("Can't set permissions on directory", path, error);
  }
}

}  // namespace

void createDirectory(const fs::path& path, const yul::os::Permissions& mode) {
  std::error_code error;
  fs::create_directories(path, error);
  if (error) {
    YUL_LOG(2) << className << ": Can't create data directory=" << path << ": " << error.message();
    throw fs::filesystem_error("Can't create data directory", path, error);
  }
  applyMode(path, mode);
}

void recreateDirectory(const fs::path& path, const yul::os::Permissions& mode) {
  YUL_LOG(5) << className << ": (Re-)creating data directory=" << path << " " << mode;
  std::error_code error;
  fs::remove_all(path, error);
  if (error) {
    YUL_LOG(2) << className << ": Can't remove existing conflicting data path=" << path << ": "
               << error.message();
    throw fs::filesystem_error("Can't remove old conflicting path", path, error);
  }
  createDirectory(path, mode);
}

void moveDirectory(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::rename(from, to, error);
  if (!error) return;
  if (error != std::errc::cross_device_link) {
    throw fs::filesystem_error("Can't move directory", from, to, error);
  }
  yul::os::RecursiveUnlinker copy(to.string() + ".new");
  fs::remove_all(copy.path());  // what a run has left that was killed here
  fs::copy(from, copy.path(), fs::copy_options::recursive | fs::copy_options::copy_symlinks);
  fs::rename(copy.path(), to);
  copy.release();
  fs::remove_all(from, error);
  if (error) {
    YUL_LOG(4) << className << ": Ignoring failure to remove moved directory=" << from << ": "
               << error.message();
  }
}

void removeUnreferenced(db::MasterDb& db, db::Sql table, db::Sql column, const fs::path& directory,
                        std::string_view exempt) {
  std::set<std::string> ids;
  const auto text = ": Error retrieving all " + std::string(table.text()) + " ids: ";
  if (!succeeds(className, text, [&] {
        ids = db::Query(db, db::Sql("select ") + column + " from " + table)
                  .column<std::string, std::set>();
      })) {
    return;
  }
  YUL_LOG(6) << className << ": Found " << ids.size() << " ids";

  std::error_code error;
  std::vector<fs::path> orphans;
  for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error)) {
    const auto name = entry->path().filename().string();
    if ((exempt.empty() || name != exempt) && !ids.contains(name)) {
      orphans.push_back(entry->path());
    }
  }
  if (error && error != std::errc::no_such_file_or_directory) {
    YUL_LOG(2) << className << ": Can't check for orphan " << table.text() << " in " << directory
               << ": " << error.message();
  }
  for (const auto& path : orphans) {
    YUL_LOG(5) << className << ": Removing orphaned " << table.text() << " path=" << path;
    fs::remove_all(path, error);
    if (error) YUL_LOG(2) << className << ": Can't remove " << path << ": " << error.message();
  }
}

void afterCommit(db::MasterDb& db, std::function<void()> action) {
  if (!db.database().inTransaction()) return action();
  db.database().onTransactionComplete([action = std::move(action)](bool committed) {
    if (committed) action();
  });
}

void removeWithRecord(db::MasterDb& db, const fs::path& path, std::string failure, int logLevel) {
  afterCommit(db, [path, failure = std::move(failure), logLevel] {
    std::error_code error;
    fs::remove_all(path, error);
    if (error) YUL_LOG(logLevel) << failure << ": " << error.message();
  });
}

}  // namespace kmx::data::files

namespace kmx::data::avatar {

std::string hashAvatar(const yul::crypto::KpCrypto& crypto, const std::string& image) {
  if (image.empty()) return "";
  try {
    std::string digest;
    crypto.sha1(image, digest);
    std::uint32_t number = 0;
    for (int i = 0; i < 4; ++i) number = number << 8 | static_cast<unsigned char>(digest[i]);
    return std::to_string(static_cast<std::int32_t>(number));
  } catch (const yul::crypto::crypto_error& e) {
    YUL_LOG(2) << "kmx::data::avatar::hashAvatar: Can't compute hash: " << e.what();
    return "";
  }
}

bool isValidHash(std::string_view hash) {
  const auto isAllowed = [](unsigned char c) {
    return c < 0x80 && (std::isalnum(c) || c == '_' || c == '-');
  };
  return !hash.empty() && hash.size() <= 32 && std::all_of(hash.begin(), hash.end(), isAllowed);
}

}  // namespace kmx::data::avatar
