#pragma once

#include <string>
#include <vector>

#include "runtime/db/database.h"

namespace yul::db {

// The scripts of a database, made of a list of changes: the first creates it, each further one
// raises its version by one. A new change goes at the end of the list; one that a release has run
// never changes by a byte. A script that is interrupted leaves version -1 behind, and the database
// is built anew.
class Schema {
 public:
  enum class ForeignKeys { Enforced, AsTheChangesSay };

  explicit Schema(const std::vector<std::string>& changes,
                  ForeignKeys foreignKeys = ForeignKeys::Enforced);
  Schema(const Schema&) = delete;
  Schema& operator=(const Schema&) = delete;

  operator Scripts() const { return scripts_; }

 private:
  std::vector<std::string> texts_;
  std::vector<const char*> scripts_;  // into the texts
};

}  // namespace yul::db
