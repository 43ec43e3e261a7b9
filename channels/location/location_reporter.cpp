/*
 * Passes the handset's position on to the routing service while the profile allows it.
 * reportLocation() remembers each fix it accepts and sends it if the minimum interval has passed
 * and the handset has moved far enough. One report is under way at a time, held in pending_; its
 * answer arms a timer that later sends the last known fix. Switching off withdraws the position
 * instead and repeats that until it succeeds or reporting is on again. Reports and withdrawals
 * share the one timer.
 */
#include "channels/location/location_reporter.h"

#include <cmath>

#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "services/routing/zdrs_client.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using core::ZdrsLocation;
using yul::io::Clock;

constexpr char className[] = "kmx::channels::LocationReporter";
// Failed withdrawals are repeated after 5, 10, 20, 40, 80, 160 and 320 minutes, and then every
// 360, as 640 is over the limit.
constexpr std::chrono::minutes firstPause{5}, longestPause{6 * 60};  // of withdrawals

// In metres, along the surface of the earth.
double distance(const ZdrsLocation& from, const ZdrsLocation& to) {
  constexpr double radians = 0.017453292519943295, radius = 6372797.560856;
  const auto haversine = [](double degrees) {
    return std::pow(std::sin(degrees * radians / 2), 2);
  };
  const double a = haversine(to.latitude - from.latitude) +
                   std::cos(from.latitude * radians) * std::cos(to.latitude * radians) *
                       haversine(to.longitude - from.longitude);
  // Rounding can bring the value slightly above 1 for opposite points, where asin gives no number.
  // One degree of latitude comes to about 111.2 km.
  return radius * 2 * std::asin(std::sqrt(std::min(a, 1.0)));
}

}  // namespace

LocationReporter::LocationReporter(kmx::data::Profile& profile, core::ZdrsClient& routing,
                                   yul::io::AsyncLoop& loop, Options options,
                                   PollingChanged pollingChanged)
    : profile_(profile),
      routing_(routing),
      loop_(loop),
      options_(std::move(options)),
      pollingChanged_(std::move(pollingChanged)) {
  if (!pollingChanged_) return;
  // The task holds copies and not this, so it may run after the reporter is gone.
  loop_.schedule([tell = pollingChanged_, enabled = prv_isEnabled()] { tell(enabled); },
                 "Set enabled for location polling", std::chrono::milliseconds(0));
}

LocationReporter::~LocationReporter() { prv_cancelReportTimer(); }

bool LocationReporter::prv_isEnabled() const { return profile_->isLocationReportingEnabled; }

bool LocationReporter::setEnabled(bool enabled, std::uint32_t now) {
  if (enabled == prv_isEnabled()) return true;
  kmx::data::Profile::Changes changes;
  changes.isLocationReportingEnabled = enabled;
  if (!profile_.update(changes)) return false;
  YUL_LOG(5) << className << ": Location reporting is now " << (enabled ? "en" : "dis") << "abled";
  prv_cancelReportTimer();
  if (enabled) {
    // With no last report and no wait, the first fix after switching on is sent wherever it is.
    lastKnown_ = lastReported_ = std::nullopt;
    nextReportTime_ = Clock::now();
  } else {
    prv_withdraw(ZdrsLocation(90, 180, 0, now), firstPause);  // stands for "nowhere"
  }
  if (pollingChanged_) pollingChanged_(enabled);
  return true;
}

// Else the service would keep the last position.
void LocationReporter::prv_withdraw(const ZdrsLocation& nowhere, std::chrono::minutes pause) {
  routing_.reportLocation(nowhere, [=, this](bool success) {
    // Once reporting is on again, a repeated withdrawal would wipe out the new position.
    if (success || prv_isEnabled()) return;
    prv_schedule([=, this] { prv_withdraw(nowhere, std::min(2 * pause, longestPause)); },
                 "Withdraw location from ZDRS", pause);
  });
}

void LocationReporter::handleReportLocation(const yul::json::parser::Object& body) {
  constexpr char name[] = "kmx::channels::kmxds::handleReportLocation";
  try {
    reportLocation(ZdrsLocation(body));
  } catch (const yul::json::parser::exception& e) {
    YUL_LOG(2) << name << ": Failed to parse location from KMXDS data: " << e.what();
  } catch (const core::invalid_location& e) {
    YUL_LOG(2) << name << ": Ignoring location with invalid data: " << e.what();
  }
}

void LocationReporter::reportLocation(const ZdrsLocation& fix) {
  if (!prv_isEnabled()) {
    YUL_LOG(4) << className << ": Ignoring location; location reporting is disabled";
    return;
  }
  // Kept even if it isn't reported below: getLastKnownLocation() and the timer use it.
  lastKnown_ = fix;
  // While a report is pending, the checks of time and distance are skipped and prv_send() drops
  // the fix. It stays in lastKnown_, which the timer armed by the answer will send.
  if (!pending_ && Clock::now() < nextReportTime_) {
    YUL_LOG(6) << className << ": The next time  to report location "
               << nextReportTime_.time_since_epoch().count()
               << " hasn't been reached yet; ignoring reporting location";
    return;
  }
  if (!pending_ && lastReported_) {
    const double displacement = distance(*lastReported_, fix);
    YUL_LOG(6) << className << ": Displacement from last reported location: " << displacement;
    // With a displacement of 100, a move of 100 m is dropped and one of 100.5 m is sent.
    if (displacement <= options_.displacement) return;
  }
  prv_send(fix);
}

void LocationReporter::prv_send(const ZdrsLocation& fix) {
  if (pending_) {
    YUL_LOG(4) << className << ": Ignoring reported location; request outstanding";
  } else if (routing_.reportLocation(fix, [this](bool success) { prv_onLocationSent(success); })) {
    pending_ = fix;
  }
}

void LocationReporter::prv_onLocationSent(bool success) {
  // After a failure the last report and the next time stay as they were, so the next fix needn't
  // wait for the minimum interval.
  if (success) {
    lastReported_ = pending_;
    nextReportTime_ = Clock::now() + options_.minUpdateInterval;
  }
  pending_.reset();
  // If reporting was switched off meanwhile, scheduling here would cancel the repeat of a
  // withdrawal.
  if (!prv_isEnabled()) return;
  YUL_LOG(7) << className << ": Scheduling timer task to send last known location in "
             << options_.maxUpdateInterval.count() << " ms";
  prv_schedule([this] { prv_reportLastKnownLocation(); }, "Report last known location to ZDRS",
               options_.maxUpdateInterval);
}

void LocationReporter::prv_schedule(std::function<void()> report, const char* name,
                                    std::chrono::milliseconds delay) {
  prv_cancelReportTimer();
  timer_ = loop_.schedule([report = std::move(report)] { yul::guarded(className, report); }, name,
                          delay);
}

void LocationReporter::prv_reportLastKnownLocation() {
  if (!prv_isEnabled()) {
    prv_cancelReportTimer();
  } else if (!lastKnown_) {
    YUL_LOG(6) << className << ": Ignoring reported location; no known location";
  } else if (lastKnown_ == lastReported_) {
    // lastKnown_ is set here, so equality means that lastReported_ is set too. This tells the
    // service again about a handset that hasn't moved; with no completion, it neither sets
    // pending_ nor arms the timer.
    routing_.reportLocation(*lastReported_, {});
    nextReportTime_ = Clock::now() + options_.minUpdateInterval;
  } else {
    // Distance isn't checked here, so a move too small for reportLocation() gets through at last.
    prv_send(*lastKnown_);
  }
}

void LocationReporter::prv_cancelReportTimer() {
  if (const auto timer = std::exchange(timer_, nullptr)) timer->cancel();
}

bool LocationReporter::getLastKnownLocation(double& latitude, double& longitude) const {
  // On false the two outputs are left untouched.
  if (!prv_isEnabled() || !lastKnown_) return false;
  latitude = lastKnown_->latitude;
  longitude = lastKnown_->longitude;
  return true;
}

void LocationReporter::toJson(yul::json::Object& element) const {
  // Milliseconds become whole seconds, rounded down: 1500 is given as 1.
  element.add("name", "locationReporting")
      .addObject("value")
      .add("enabled", prv_isEnabled())
      .addQuoted("displacement", options_.displacement)
      .addQuoted("sampleInterval", options_.sampleInterval.count() / 1000)
      .addQuoted("maxUpdateInterval", options_.maxUpdateInterval.count() / 1000);
}

}  // namespace kmx::channels
