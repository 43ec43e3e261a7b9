// Takes any bytes for a calendar that a member has stored: they are refused with the calendar's own
// errors, or what is read can be asked for its occurrences, and stays the same once it is written.
#include <cstdlib>
#include <string>

#include "groups/media/calendar/calendar.h"
#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/media/calendar/time_zone_converter.h"
#include "runtime/log/sinks.h"

using namespace kgx::calendar;

namespace {

std::string rewritten(const std::string& bytes) {
  static const data::TimeZoneConverter zones;
  const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes.data());
  const Calendar calendar(zones, pos, pos + bytes.size());
  const Event& event = calendar.mainEvent();
  for (const std::uint32_t now : {0U, event.firstEnd + 1, 2'000'000'000U, 4'294'967'295U}) {
    const auto next = event.getNextEventTimes(now, false);
    if (next && (next->end < now || next->start < event.firstStart)) std::abort();
  }
  std::string output;
  calendar.toCiCal(output);
  return output;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::useNoSink();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    // Twice, since long notes are cut once more after a conference's details.
    const std::string bytes = rewritten(rewritten({reinterpret_cast<const char*>(data), size}));
    if (rewritten(bytes) != bytes) std::abort();
  } catch (const invalid_calendar&) {
  }
  return 0;
}
