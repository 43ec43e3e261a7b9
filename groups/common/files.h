#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "runtime/os/permissions.h"

namespace kgx::utils {

// Operations on files that don't throw for the file system's sake: they log a failure and answer
// false or nothing.
namespace file {

using Path = std::filesystem::path;

bool readFromFile(const Path& path, std::string& bytes);
bool change_permissions(const Path& path, const yul::os::Permissions& permissions);
bool remove(const Path& path);  // whether there was a file
bool rename(const Path& from, const Path& to);
bool copy_file(const Path& from, const Path& to);  // replaces what is there
Path canonical(const Path& path);                  // without "..", links and the like, if possible
bool exists(const Path& path);
bool deleteAllFiles(const Path& directory);                      // and the directory
std::optional<std::uint64_t> last_write_time(const Path& path);  // milliseconds since 1970
std::optional<std::uint64_t> file_size(const Path& path);

}  // namespace file

// Where avatars and pictures lie below a folder.
namespace paths {

using file::Path;

Path getAvatarPath(const Path& base, const std::string& name, bool temporary);
Path getContactFilePath(const Path& base, std::uint32_t contactId, bool temporary);
Path getPicturePath(const Path& base, std::uint32_t groupId, std::uint64_t pictureId,
                    bool thumbnail);

// Makes the folder, and those above it that are missing, with these permissions.
bool createPhotosDir(const Path& path, const yul::os::Permissions& permissions);
// These answer the folder, or an empty path.
Path createAvatarDir(const Path& base, const yul::os::Permissions& permissions);
Path createAndReturnPhotosDir(const Path& base, const yul::os::Permissions& permissions,
                              std::uint32_t groupId);

}  // namespace paths

}  // namespace kgx::utils
