/*
 * Works out how long a timer still has to wait for a recurring request, from the wall clock and
 * the stored time of the last one.
 */
#include "ads/engine/schedule.h"

#include <algorithm>

#include "runtime/log/log.h"
#include "runtime/os/text.h"

namespace kmxads::ads {

Duration boundedDelay(Duration period) {
  // A period of 10 seconds becomes a minute, and a negative one too.
  return std::clamp<Duration>(period, std::chrono::minutes(1), std::chrono::years(100));
}

Duration remainingDelay(std::string_view caller, std::int64_t lastRequestTime, Duration period,
                        const char* periodLabel) {
  using yul::os::durationText;
  const Duration time(kmx::data::nowInMilliseconds());
  Duration since = time - std::chrono::seconds(lastRequestTime);
  if (since < Duration()) since = time;  // the clock was ahead: that time says nothing
  // With a period of 10 minutes and 4 gone by, 6 are left. Once the period is over the result is
  // zero, never negative, and the request is due at once.
  const Duration delay = std::max<Duration>(boundedDelay(period) - since, {});
  YUL_LOG(6) << caller << ": lastRequestTime = " << lastRequestTime
             << ", now = " << durationText(time)
             << ", timeSinceLastRequest = " << durationText(since)
             << (periodLabel ? periodLabel + durationText(period) : "")
             << ", delay = " << durationText(delay);
  return delay;
}

}  // namespace kmxads::ads
