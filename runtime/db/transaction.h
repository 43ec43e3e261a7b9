#pragma once

#include <iosfwd>

namespace yul::db {

class Database;

// A transaction that is rolled back unless commit() was called. With joinExisting it is a part of
// the transaction that is open already, if there is one, and leaves commit and rollback to it.
class Transaction {
 public:
  explicit Transaction(Database& database, bool joinExisting = false);
  // Throws yul::fatal_error when the rollback fails: the run can't go on.
  ~Transaction() noexcept(false);
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  void commit();

 private:
  Database& database_;
  const bool joined_;
  bool committed_ = false;
  const int exceptions_;  // in flight when the transaction began
};

std::ostream& operator<<(std::ostream& out, const Transaction&);

}  // namespace yul::db
