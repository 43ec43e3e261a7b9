#include "host/stats.h"

#include "runtime/unbuilt.h"

namespace kmx::stats {

void Counts::toJson(yul::json::Object&) const { yul::unbuilt("kmx::stats::Counts::toJson"); }

std::ostream& operator<<(std::ostream&, const Counts&) { yul::unbuilt("kmx::stats::operator<<"); }

void Stats::count(const std::string&) { yul::unbuilt("kmx::stats::Stats::count"); }

void Stats::count(const std::string&, const std::string&) {
  yul::unbuilt("kmx::stats::Stats::count");
}

void Stats::countTime(const char*, std::int64_t) { yul::unbuilt("kmx::stats::Stats::countTime"); }

std::vector<Counts> Stats::retrieve() { yul::unbuilt("kmx::stats::Stats::retrieve"); }

void Stats::decrement() { yul::unbuilt("kmx::stats::Stats::decrement"); }

}  // namespace kmx::stats
