/*
 * Chooses the folder for a database's files by whether an .enc file lies beside it.
 */
#include "runtime/db/files_folder.h"

namespace yul::db {

std::filesystem::path filesFolder(const std::filesystem::path& file, const std::string& key,
                                  const std::filesystem::path& folder) {
  std::error_code error;
  const auto encrypted = std::filesystem::path(file).replace_extension(".enc");
  // A failed lookup doesn't throw, and answers the plain folder.
  return key.empty() && std::filesystem::exists(encrypted, error) ? folder / unkeyedFolder : folder;
}

}  // namespace yul::db
