#include "channels/location/location_reporter.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

LocationReporter::LocationReporter(kmx::data::Profile& profile, core::ZdrsClient& routing,
                                   yul::io::AsyncLoop& loop, Options options)
    : profile_(profile), routing_(routing), loop_(loop), options_(std::move(options)) {}

LocationReporter::~LocationReporter() = default;

bool LocationReporter::setEnabled(bool, std::uint32_t) {
  yul::unbuilt("kmx::channels::LocationReporter::setEnabled", profile_, routing_, loop_);
}

void LocationReporter::reportLocation(const core::ZdrsLocation&) {
  yul::unbuilt("kmx::channels::LocationReporter::reportLocation");
}

void LocationReporter::handleReportLocation(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::LocationReporter::handleReportLocation");
}

bool LocationReporter::getLastKnownLocation(double&, double&) const {
  yul::unbuilt("kmx::channels::LocationReporter::getLastKnownLocation");
}

void LocationReporter::toJson(yul::json::Object&) const {
  yul::unbuilt("kmx::channels::LocationReporter::toJson");
}

}  // namespace kmx::channels
