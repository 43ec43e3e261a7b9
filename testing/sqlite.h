#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "runtime/db/sqlite3.h"

namespace yul::db {
class Database;
class StatementCache;
}  // namespace yul::db

namespace testing_support {

// The SQLite library of the test program. It derives keys in no time.
const yul::db::Sqlite3& sqlite();

// Runs one or more statements.
void run(const yul::db::Database& database, const std::string& sql);
// The first column of the result, null as "NULL".
std::vector<std::string> column(yul::db::Database& database, const std::string& sql);

// Spoils the page at which a table or an index begins, as cheap storage does. Nobody has the file
// open.
void damage(const std::filesystem::path& file, const std::string& key, const std::string& name);

// The fingerprints of a schema's versions, from the first that was released. Files with them are
// out there: a new version adds one, and none ever changes, or these files would be made anew,
// empty.
std::vector<std::string> schemaHashes(std::span<const char* const> scripts,
                                      std::size_t firstVersion = 1);

// The statements that ran lately and read one of these tables ("Users|Contacts") from end to end.
std::vector<std::string> scans(const yul::db::StatementCache& statements,
                               const std::string& tables);

}  // namespace testing_support
