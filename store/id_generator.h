#pragma once

#include <cstdint>

namespace kmx::db {
class MasterDb;
}

namespace kmx::data {

// Numbers messages, requests and transfers: never 0, and none twice until all are used, also across
// restarts and rollbacks. A new database begins at random, and each start leaps ahead by chance:
// peers remember the ids that a former database gave, or this one before an older copy of it was
// put back.
class IdGenerator {
 public:
  explicit IdGenerator(db::MasterDb& db);
  std::uint32_t next() const;

 private:
  void prv_reserve() const;

  db::MasterDb& db_;
  mutable std::uint32_t last_;
  mutable bool isReserved_ = false;
};

}  // namespace kmx::data
