#include "services/upgrade/version_upgrade_monitor.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

VersionUpgradeMonitor::VersionUpgradeMonitor(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

VersionUpgradeMonitor::~VersionUpgradeMonitor() = default;

void VersionUpgradeMonitor::check() { yul::unbuilt("kmx::core::VersionUpgradeMonitor::check"); }

}  // namespace kmx::core
