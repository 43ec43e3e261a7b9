#pragma once

#include <filesystem>
#include <string>

#include "runtime/db/database.h"

namespace yul::crypto {
class KpCrypto;
}

namespace kmx::db {

// A small database of its own for the id under which the profile service knows this installation.
struct EndpointDb {
  static yul::db::Scripts scripts();

  // The stored id, or a new one. Throws when the database can't be opened.
  static std::string read(const yul::db::Sqlite3& library, const yul::crypto::KpCrypto& crypto,
                          const std::filesystem::path& file, yul::db::Database::Settings settings);
};

}  // namespace kmx::db
