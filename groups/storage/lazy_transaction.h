#pragma once

#include <utility>

#include "runtime/db/transaction.h"

namespace kgx::database {

// For writers that may have nothing to write: a transaction that begins, or joins the open one,
// once there is something. What isn't committed is rolled back.
class LazyTransaction {
 public:
  explicit LazyTransaction(yul::db::Database& database) : database_(database) {}
  ~LazyTransaction() noexcept(false) { delete transaction_; }  // a smart pointer wouldn't let throw
  LazyTransaction(const LazyTransaction&) = delete;
  LazyTransaction& operator=(const LazyTransaction&) = delete;

  void begin() {
    if (!transaction_) transaction_ = new yul::db::Transaction(database_, true);
  }
  void commit() {
    if (transaction_) transaction_->commit();
    delete std::exchange(transaction_, nullptr);
  }

 private:
  yul::db::Database& database_;
  yul::db::Transaction* transaction_ = nullptr;
};

}  // namespace kgx::database
