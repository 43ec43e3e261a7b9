/*
 * Ties a database transaction to a scope: the constructor begins it, commit() makes it last, and
 * the destructor rolls back what is still open. An object that joined an outer transaction does
 * nothing in any of the three. The work itself is done by Database.
 */
#include "runtime/db/transaction.h"

#include <exception>
#include <ostream>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"

namespace yul::db {

Transaction::Transaction(Database& database, bool joinExisting)
    : database_(database),
      joined_(joinExisting && database.inTransaction()),
      exceptions_(std::uncaught_exceptions()) {
  if (joined_) return;
  YUL_LOG(7) << *this << ": Beginning transaction.";
  database_.prv_begin();
}

void Transaction::commit() {
  if (joined_ || committed_) return;
  YUL_LOG(7) << *this << ": Committing transaction";
  database_.prv_commit();
  // Set after prv_commit returns: if that throws, the destructor still rolls back.
  committed_ = true;
}

Transaction::~Transaction() noexcept(false) {
  if (joined_ || committed_) return;
  // SQLite may have rolled back by itself, as "insert or rollback" does on a conflict.
  if (!database_.inTransaction()) {
    YUL_LOG(7) << *this << ": Won't rollback already terminated transaction";
    database_.prv_complete(false);
    return;
  }
  YUL_LOG(7) << *this << ": Rolling-back transaction";
  try {
    database_.prv_rollback();
  } catch (const db_error& e) {
    // Compared with the count at the start, since a transaction may itself begin during unwinding:
    // 1 then and 1 now means no new exception.
    if (std::uncaught_exceptions() > exceptions_) {
      YUL_LOG(1) << *this
                 << ": Failed to commit or rollback transaction during stack unwinding for "
                    "previous exception; this exception: "
                 << e.what();
      if (const auto& onRollbackFailure = database_.onRollbackFailure_) {
        YUL_LOG(1) << *this
                   << ": Calling user's unwinding rollback failure function in an attempt to "
                      "shutdown cleanly: "
                   << e.what();
        // If this returns, the throw below leaves a destructor during unwinding, and
        // std::terminate ends the process.
        onRollbackFailure();
      }
    }
    YUL_LOG(1) << *this
               << ": Failed to commit or rollback transaction; must throw in an attempt to "
                  "shutdown cleanly: "
               << e.what();
    throw fatal_error("yul::db::Transaction: Failed to commit or rollback database transaction");
  }
}

std::ostream& operator<<(std::ostream& out, const Transaction&) {
  return out << "yul::db::Transaction";
}

}  // namespace yul::db
