#pragma once

#include "runtime/db/database.h"

namespace kgx::database {

// The scripts that bring the groups database to its newest schema.
yul::db::Scripts groupsScripts();

}  // namespace kgx::database
