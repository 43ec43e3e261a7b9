#pragma once

#include "ads/data/record.h"

// For requests that come round, also across restarts.
namespace kmxads::ads {

// What a timer waits for a period that the service has named: a minute at least, and no more than
// the loop can count.
Duration boundedDelay(Duration period);

// What is left now of the period that began with the last request. Logs the sums for the caller,
// and the period too if it has a label.
Duration remainingDelay(std::string_view caller, std::int64_t lastRequestTime, Duration period,
                        const char* periodLabel = nullptr);

}  // namespace kmxads::ads
