#pragma once

#include <filesystem>
#include <string>

namespace yul::db {

inline constexpr char unkeyedFolder[] = "unkeyed";

// Where the records of a database may keep files: in the folder, or, while an encrypted database
// lies beside the file and its key isn't there, in one of its own below. Whoever removes files that
// no record names would take those of the encrypted one.
std::filesystem::path filesFolder(const std::filesystem::path& file, const std::string& key,
                                  const std::filesystem::path& folder);

}  // namespace yul::db
