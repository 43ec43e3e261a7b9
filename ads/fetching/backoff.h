#pragma once

#include "ads/data/settings.h"

namespace kmxads::ads {

// A back-off table is JSON such as "[[60,120],[3600,3600]]": for each failure in a row the range of
// seconds from which the wait is drawn. Its last row repeats. Throws yul::json::parser::exception.
void checkBackoffTable(const std::string& text);

// How long the ad server is left alone after a failure. Errors are logged.
class Backoff {
 public:
  using Kind = data::Ad::KmxdsType::type;

  explicit Backoff(data::Settings& settings);

  Duration nextBackoff(Kind kind, bool prefetch, data::Setback::type setback);
  void resetBackoff(Kind kind, bool prefetch);  // after a success

  // Refuses such requests for at least that long; without a delay, no longer. Throws db_error.
  void postponeRequests(Kind kind, bool prefetch, std::optional<Duration> delay);

 private:
  data::Settings& settings_;
  // The settings hold the rows that were used last, with which a new run goes on.
  std::uint32_t nextRows_[data::Lane::count][data::Setback::count];
};

}  // namespace kmxads::ads
