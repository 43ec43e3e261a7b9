#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "runtime/io/clock.h"
#include "services/routing/zdrs_location.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io
namespace yul::json {
class Object;
}
namespace kmx::core {
class ZdrsClient;
}
namespace kmx::data {
class Profile;
}

namespace kmx::channels {

// Reports where the handset is, if the user wants that: not often, and only when it has moved.
class LocationReporter {
 public:
  struct Options {
    std::uint32_t displacement;  // metres
    std::chrono::milliseconds sampleInterval;
    std::chrono::milliseconds minUpdateInterval;
    std::chrono::milliseconds maxUpdateInterval;
  };

  // Hears whether fixes are wanted: once from the loop, and then at each change. May be empty.
  using PollingChanged = std::function<void(bool enabled)>;

  LocationReporter(kmx::data::Profile& profile, core::ZdrsClient& routing, yul::io::AsyncLoop& loop,
                   Options options, PollingChanged pollingChanged = {});
  ~LocationReporter();
  LocationReporter(const LocationReporter&) = delete;
  LocationReporter& operator=(const LocationReporter&) = delete;

  bool setEnabled(bool enabled, std::uint32_t now);  // false when it couldn't be stored
  void reportLocation(const core::ZdrsLocation& fix);
  void handleReportLocation(const yul::json::parser::Object& body);  // from the user interface
  bool getLastKnownLocation(double& latitude, double& longitude) const;
  void toJson(yul::json::Object& element) const;  // the global "locationReporting"

 private:
  bool prv_isEnabled() const;
  void prv_withdraw(const core::ZdrsLocation& nowhere, std::chrono::minutes pause);
  void prv_send(const core::ZdrsLocation& fix);
  void prv_onLocationSent(bool success);
  void prv_reportLastKnownLocation();
  void prv_schedule(std::function<void()> report, const char* name,
                    std::chrono::milliseconds delay);
  void prv_cancelReportTimer();

  kmx::data::Profile& profile_;
  core::ZdrsClient& routing_;
  yul::io::AsyncLoop& loop_;
  const Options options_;
  const PollingChanged pollingChanged_;
  yul::io::Clock::time_point nextReportTime_ = yul::io::Clock::now();
  std::optional<core::ZdrsLocation> lastKnown_, lastReported_, pending_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::channels
