#pragma once

#include "runtime/db/sql.h"

namespace yul::db {
class Query;
}

namespace kmx::db {

using yul::db::Query;  // include store/query.h to run one
using yul::db::Sql;
using yul::db::SqlText;

}  // namespace kmx::db
