#pragma once

#include <string>

// What happens to the text of a migration script before SQLite gets it.
namespace yul::db {

// Cuts "reindex; vacuum; analyze;" before the last pragma: that runs once, after all scripts.
// Answers whether there was any.
bool cutMaintenance(std::string& script);

// Replaces each block
//   #if sqlite3.version >= 3.8
//   lines
//   #else
//   lines
//   #endif
// by the lines for the running library. Throws yul::version::invalid_version.
void resolveConditions(std::string& script);

}  // namespace yul::db
