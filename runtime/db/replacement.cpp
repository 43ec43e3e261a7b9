#include "runtime/db/replacement.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <cstdio>

#include "runtime/db/errors.h"
#include "runtime/os/file.h"

namespace yul::db {
namespace {

std::filesystem::path journal(const std::filesystem::path& file) {
  return file.native() + "-journal";
}

std::filesystem::path replacement(const std::filesystem::path& file) {
  return file.native() + "-new";
}

}  // namespace

std::vector<std::filesystem::path> filesOf(const std::filesystem::path& file) {
  const auto unfinished = replacement(file);
  return {damageMark(file), journal(unfinished), unfinished, journal(file), file};
}

void removeFiles(const std::filesystem::path& file) {
  for (const auto& path : filesOf(file)) unlink(path.c_str());
}

Replacement::Replacement(const std::filesystem::path& file)
    : file_(file), path_(replacement(file)) {
  removeFiles(path_);
}

Replacement::~Replacement() { removeFiles(path_); }

void Replacement::commit() {
  std::error_code error;
  if (const auto size = std::filesystem::file_size(journal(path_), error); !error && size > 0) {
    throw db_error(
        "Can't replace database file=" + file_.native() + ": a transaction is unfinished",
        SQLITE_IOERR_WRITE);
  }
  try {
    if (!os::fsync(os::File(path_, O_RDONLY).descriptor())) throw os::system_error(errno);
    // SQLite would play a journal of the old file back into the new one. The old one has been read,
    // or there is none, so nobody needs it.
    if (unlink(journal(file_).c_str()) && errno != ENOENT) throw os::system_error(errno);
    if (std::rename(path_.c_str(), file_.c_str())) throw os::system_error(errno);
    const auto folder = file_.parent_path();
    os::fsync(os::File(folder.empty() ? "." : folder.native(), O_RDONLY).descriptor());
  } catch (const os::system_error& e) {
    throw db_error("Can't replace database file=" + file_.native() + ": " + e.what(),
                   SQLITE_IOERR_WRITE);
  }
}

}  // namespace yul::db
