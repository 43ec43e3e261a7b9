#include "store/id_generator.h"

#include "store/query.h"
#include "store/record.h"

namespace kmx::data {

namespace {
constexpr std::uint32_t step = 256;  // the database is written once for so many ids
}

// LastId is a multiple of the step, and no id above it was issued.
IdGenerator::IdGenerator(db::MasterDb& db)
    : db_(db), last_(db::Query(db, "select LastId from IdGenerator").value<std::uint32_t>()) {
  prv_record(last_ + step);
}

std::uint32_t IdGenerator::next() const {
  if (++last_ % step == 0) prv_record(last_ + step);
  if (!last_) ++last_;
  return last_;
}

void IdGenerator::prv_record(std::uint32_t reserved) const {
  succeeds("kmx::data::IdGenerator", ": Failed to record the last id: ", [&] {
    db::Query(db_, "update IdGenerator set LastId = @id").bind("@id", reserved).run();
  });
}

}  // namespace kmx::data
