#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/os/permissions.h"
#include "store/sql.h"

namespace yul::crypto {
class KpCrypto;
}
namespace kmx::db {
class MasterDb;
}

// Folders of files that belong to records.
namespace kmx::data::files {

// Both throw std::filesystem::filesystem_error. The first accepts a folder that is there, and gives
// it the mode; the second empties it.
void createDirectory(const std::filesystem::path& path, const yul::os::Permissions& mode);
void recreateDirectory(const std::filesystem::path& path, const yul::os::Permissions& mode);

// To a name that is free or an empty folder, also on another file system. Throws
// std::filesystem::filesystem_error when it can't; then all stays where it was.
void moveDirectory(const std::filesystem::path& from, const std::filesystem::path& to);

// Removes the entries whose names aren't ids that the column holds. Logs errors.
void removeUnreferenced(db::MasterDb& db, db::Sql table, db::Sql column,
                        const std::filesystem::path& directory, std::string_view exempt = {});

// For files of records that are being removed: runs the action when that is stored, which is at
// once or with the commit of the open transaction.
void afterCommit(db::MasterDb& db, std::function<void()> action);
// Then removes a file or folder. When it can't, that is logged: the failure's text and the reason.
void removeWithRecord(db::MasterDb& db, const std::filesystem::path& path, std::string failure,
                      int logLevel = 3);

}  // namespace kmx::data::files

namespace kmx::data::avatar {

// What names a picture; empty for none, and when it can't be computed.
std::string hashAvatar(const yul::crypto::KpCrypto& crypto, const std::string& image);
bool isValidHash(std::string_view hash);

}  // namespace kmx::data::avatar
