#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

namespace kmx::marlow {

// The device and the installed application, in a form fit for identifiers and headers.
struct DeviceInfo {
  // What the platform says of them.
  struct Report {
    std::string manufacturer = {}, model = {};
    std::string os = {}, app = {};  // version texts
    std::string uiccCarrier = {}, uiccCountryCode = {};
    std::string oobeCountryCode = {};
    int displayWidth = 0, displayHeight = 0, displayDensity = 0;
    std::string databaseKey = {};
  };

  DeviceInfo() = default;
  explicit DeviceInfo(Report report);

  std::string manufacturer, model;
  std::string os = "0.0.0.0";   // release of the operating system, always four parts
  std::uint64_t osVersion = 0;  // the same as yul::version::Version has it
  std::string app = "0.0.0.0";
  std::uint64_t appVersion = 0;
  std::string uiccCarrier, uiccCountryCode;  // of the SIM card
  std::string oobeCountryCode;  // where it was set up: the SIM card's country, or else the locale's
  std::int32_t displayWidth = 0, displayHeight = 0, displayDensity = 0;
  std::string databaseKey;  // of all databases; empty: they aren't encrypted
};

std::ostream& operator<<(std::ostream& out, const DeviceInfo& info);  // without the key

}  // namespace kmx::marlow
