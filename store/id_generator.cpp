#include "store/id_generator.h"

#include "runtime/os/random.h"
#include "store/query.h"
#include "store/record.h"

namespace kmx::data {

namespace {
constexpr std::uint32_t step = 256;      // the database is written once for so many ids
constexpr std::uint32_t maxLeap = 1024;  // steps
// A phone that starts all day leaps so far within a year. Ids beyond would be new to all.
constexpr std::uint32_t largest = 0x7fffffff;
}  // namespace

// LastId is a multiple of the step, and no id above it was issued.
IdGenerator::IdGenerator(db::MasterDb& db)
    : db_(db), last_(db::Query(db, "select LastId from IdGenerator").value<std::uint32_t>()) {
  auto& random = yul::random::generator();
  if (!last_) last_ = random() % (1u << 30) / step * step;
  last_ += (random() % maxLeap + 1) * step;
  prv_reserve();
}

std::uint32_t IdGenerator::next() const {
  last_ = last_ % largest + 1;
  if (last_ % step == 0 || !isReserved_) prv_reserve();
  return last_;
}

void IdGenerator::prv_reserve() const {
  isReserved_ = succeeds("kmx::data::IdGenerator", ": Failed to record the last id: ", [&] {
    const std::uint32_t reserved = last_ / step * step + step;
    db::Query(db_, "update IdGenerator set LastId = @id").bind("@id", reserved).run();
    if (!db_.database().inTransaction()) return;
    db_.database().onTransactionComplete([this](bool committed) {
      if (!committed) prv_reserve();
    });
  });
}

}  // namespace kmx::data
