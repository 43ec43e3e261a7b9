#pragma once

#include <span>

namespace kmx::db {

// The scripts that bring the master database to its newest schema, for yul::db::Database: the one
// at index n raises version n - 1 to n, the first is never run.
std::span<const char* const> masterScripts();

}  // namespace kmx::db
