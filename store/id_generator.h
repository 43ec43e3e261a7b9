#pragma once

#include <cstdint>

namespace kmx::db {
class MasterDb;
}

namespace kmx::data {

// Numbers messages, requests and transfers: from 1 on, never 0, and none twice until all are used,
// also across restarts.
class IdGenerator {
 public:
  explicit IdGenerator(db::MasterDb& db);
  std::uint32_t next() const;

 private:
  void prv_record(std::uint32_t reserved) const;

  db::MasterDb& db_;
  mutable std::uint32_t last_;
};

}  // namespace kmx::data
