/*
 * Wraps file operations so that a failure of the file system is logged and comes back as false, an
 * empty value or the unchanged path instead of an exception. The second half derives the paths of
 * avatars and pictures from a base folder and creates their folders. Those functions set
 * permissions through the first half and report failure in the same way.
 */
#include "groups/common/files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <vector>

#include "runtime/log/log.h"
#include "runtime/os/file.h"
#include "runtime/text/files.h"

namespace kgx::utils {

namespace fs = std::filesystem;

namespace file {

namespace {

constexpr const char* logName = "KGX::utils::file";

}  // namespace

bool readFromFile(const Path& path, std::string& bytes) {
  // Read into a string of its own, so that the caller's bytes stay as they were if reading fails.
  std::string content;
  if (!yul::string::readFile(path, content)) {
    // The reason is taken from errno, so no other call belongs between the failed read and this
    // line.
    YUL_LOG(2) << logName << "::readFromFile: error: " << yul::os::errorText(errno);
    return false;
  }
  bytes = std::move(content);
  return true;
}

bool change_permissions(const Path& path, const yul::os::Permissions& permissions) {
  if (permissions.apply(path)) return true;
  YUL_LOG(2) << logName << "::change_permissions: can't set " << permissions
             << " error=" << yul::os::errorText(errno);
  return false;
}

// False means that nothing was deleted: a missing file and a failed deletion differ only in the
// log. The try covers the whole body, and its handler can still use the parameter. An empty
// directory is removed as well, while one with content is an error.
bool remove(const Path& path) try {
  const bool removed = fs::remove(path);
  removed ? YUL_LOG(6) << logName << "::remove: deleted file=" << path
          : YUL_LOG(5) << logName << "::remove: no such file=" << path;
  return removed;
} catch (const fs::filesystem_error& e) {
  YUL_LOG(2) << logName << "::remove: cannot delete file: " << e.what();
  YUL_LOG(6) << logName << "::remove: file: " << path;
  return false;
}

bool rename(const Path& from, const Path& to) try {
  // Replaces a file that already has the new name. It can't move a file to another file system;
  // that ends in the handler.
  fs::rename(from, to);
  YUL_LOG(6) << logName << "::rename: " << from << " -> " << to;
  return true;
} catch (const fs::filesystem_error& e) {
  YUL_LOG(2) << logName << "::rename: cannot rename file: " << e.what();
  YUL_LOG(6) << logName << "::rename: " << from << " -> " << to;
  return false;
}

bool copy_file(const Path& from, const Path& to) try {
  // The mode applies only if the target is created here; an existing file keeps its own and is
  // truncated, so a copy that fails after that has cost it its old content. Errors come from
  // yul::os, hence the different type in the handler.
  yul::os::copy(yul::os::File(to, O_WRONLY | O_CREAT | O_TRUNC, 0600), from);
  YUL_LOG(6) << logName << "::copy_file: " << from << " -> " << to;
  return true;
} catch (const yul::os::exception& e) {
  YUL_LOG(2) << logName << "::copy_file: cannot copy file: " << e.what();
  YUL_LOG(6) << logName << "::copy_file: " << from << " -> " << to;
  return false;
}

Path canonical(const Path& path) {
  std::error_code error;
  // This works only for a path that exists. For others the caller gets its own path back, possibly
  // with links and ".." in it.
  const Path canonical = fs::canonical(path, error);
  if (!error) return canonical;
  YUL_LOG(6) << logName << "::canonical: unable to normalize path: " << path;
  return path;
}

// False can also mean that the path couldn't be examined, for example for lack of access to a
// parent folder.
bool exists(const Path& path) try {
  const bool exists = fs::exists(path);
  YUL_LOG(6) << logName << "::exists: " << path << " result=" << exists;
  return exists;
} catch (const fs::filesystem_error& e) {
  YUL_LOG(2) << logName << "::exists: cannot read file: " << e.what();
  YUL_LOG(6) << logName << "::exists: file=" << path;
  return false;
}

bool deleteAllFiles(const Path& directory) try {
  if (fs::exists(directory)) {
    // Removes the directory itself along with its content, and counts it. If this throws midway,
    // what was deleted by then stays deleted.
    const auto count = fs::remove_all(directory);
    YUL_LOG(6) << logName << "::deleteAllFiles:  files removed: " << count;
  } else {
    YUL_LOG(6) << logName << "::deleteAllFiles: directory " << directory << " does not exist";
  }
  // A directory that wasn't there is a success, too, since nothing is left of it either way.
  return true;
} catch (const fs::filesystem_error& e) {
  YUL_LOG(2) << logName << "::deleteAllFiles: " << e.what();
  YUL_LOG(6) << logName << "::deleteAllFiles: path=" << directory;
  return false;
}

std::optional<std::uint64_t> last_write_time(const Path& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) {
    YUL_LOG(6) << logName << "::last_write_time: cannot read file " << path << ": "
               << yul::os::errorText(errno);
    return {};
  }
  // A time at or before the epoch counts as unknown, which also keeps negative values out of the
  // unsigned result.
  if (status.st_mtime <= 0) {
    YUL_LOG(6) << logName << "::last_write_time: cannot read file " << path;
    return {};
  }
  YUL_LOG(6) << logName << "::last_write_time: file=" << path << " time=" << status.st_mtime;
  // Milliseconds: 5 seconds become 5000. Converting before the multiplication makes it a 64-bit
  // one whatever the width of time_t.
  return std::uint64_t(status.st_mtime) * 1000;
}

// An empty file gives 0, which differs from no value, so callers have to test the optional and not
// the number. A missing file or a directory gives no value.
std::optional<std::uint64_t> file_size(const Path& path) try {
  const std::uint64_t size = fs::file_size(path);
  YUL_LOG(6) << logName << "::file_size: file=" << path << " size=" << size;
  return size;
} catch (const fs::filesystem_error& e) {
  YUL_LOG(2) << logName << "::file_size: cannot read file: " << e.what();
  YUL_LOG(6) << logName << "::file_size: file=" << path;
  return {};
}

}  // namespace file

namespace paths {

namespace {

constexpr const char* logName = "KGX::utils::paths::";

}  // namespace

Path getAvatarPath(const Path& base, const std::string& name, bool temporary) {
  return base / "avatar" / (name + (temporary ? ".temp" : ".jpg"));
}

Path getContactFilePath(const Path& base, std::uint32_t contactId, bool temporary) {
  // Contacts share the folder of the other avatars, so contact 42 and the name "42" mean the same
  // file.
  return getAvatarPath(base, std::to_string(contactId), temporary);
}

Path getPicturePath(const Path& base, std::uint32_t groupId, std::uint64_t pictureId,
                    bool thumbnail) {
  // Picture 345 of group 12 is 12/345.jpg below the base, its thumbnail 12/345-thumb.jpg. The
  // folder has to match the one that createAndReturnPhotosDir makes.
  return base / std::to_string(groupId) /
         (std::to_string(pictureId) + (thumbnail ? "-thumb.jpg" : ".jpg"));
}

bool createPhotosDir(const Path& path, const yul::os::Permissions& permissions) try {
  std::vector<Path> missing;  // the deepest first
  // Collected before anything is created, because afterwards new folders can't be told from old
  // ones, whose permissions must stay. If only "a" exists, "a/b/c" yields "a/b/c" and "a/b". An
  // empty parent ends the loop for relative paths.
  for (Path folder = path; !folder.empty() && !fs::exists(folder); folder = folder.parent_path()) {
    missing.push_back(folder);
  }
  fs::create_directories(path);
  // From the deepest up, so that a parent's new permissions can't bar the way to a child that
  // still waits for its own. The first failure ends it, and the folders remain.
  for (const auto& folder : missing) {
    if (!file::change_permissions(folder, permissions)) return false;
  }
  return true;
} catch (const fs::filesystem_error& e) {
  YUL_LOG(2) << logName << "createPhotosDir: error creating dir: " << e.what();
  return false;
}

Path createAvatarDir(const Path& base, const yul::os::Permissions& permissions) {
  const Path path = base / "avatar";
  return createPhotosDir(path, permissions) ? path : Path();
}

Path createAndReturnPhotosDir(const Path& base, const yul::os::Permissions& permissions,
                              std::uint32_t groupId) {
  const Path path = base / std::to_string(groupId);
  if (createPhotosDir(path, permissions)) return path;
  // The cause has been logged by the call above; these lines add which step failed and, at level
  // 6, the path.
  YUL_LOG(2) << logName << "createAndReturnPhotosDir: can't create path";
  YUL_LOG(6) << logName << "createAndReturnPhotosDir: path=" << path;
  return {};
}

}  // namespace paths

}  // namespace kgx::utils
