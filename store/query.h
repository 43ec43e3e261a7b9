#pragma once

#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "store/master_db.h"
#include "store/sql.h"

// Statements on the master database: Query(db, "select …"), Insert(db, "Users") and
// Update(db, "Users").
namespace kmx::db {

using yul::db::Bytes;
using yul::db::Insert;
using yul::db::optionalBytes;
using yul::db::Update;

// Joins the transaction that is open, or is one of its own.
struct Transaction : yul::db::Transaction {
  explicit Transaction(MasterDb& db) : yul::db::Transaction(db.database(), true) {}
};

}  // namespace kmx::db
