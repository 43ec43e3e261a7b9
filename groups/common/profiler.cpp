/*
 * Measures steps by the wall clock against one stored start time.
 */
#include "groups/common/profiler.h"

#include "groups/common/text.h"
#include "runtime/log/log.h"

namespace kgx::utils {

namespace {

constexpr std::uint64_t slow = 1000;  // milliseconds

}  // namespace

ServiceProfiler::ServiceProfiler(std::string name) : name_(std::move(name)), last_(nowMs()) {}

void ServiceProfiler::log(const char* step, bool restart) {
  const std::uint64_t now = nowMs(), elapsed = now - last_;
  // Exactly 1000 ms still logs at level 6; 1001 is slow.
  YUL_LOG(elapsed > slow ? 4 : 6) << "KGX::utils::ServiceProfiler: " << name_ << " - " << step
                                  << " - ELAPSED TIME = " << elapsed << " ms";
  // Without a restart the next figure includes this step as well.
  if (restart) last_ = now;
}

}  // namespace kgx::utils
