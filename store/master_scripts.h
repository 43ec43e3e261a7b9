#pragma once

#include "runtime/db/database.h"

namespace kmx::db {

// The scripts that bring the master database to its newest schema.
yul::db::Scripts masterScripts();

}  // namespace kmx::db
