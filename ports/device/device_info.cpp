#include "ports/device/device_info.h"

#include <algorithm>
#include <charconv>
#include <ostream>
#include <string_view>

#include "runtime/version/version.h"

namespace kmx::marlow {
namespace {

bool isForeign(char c) {
  constexpr std::string_view allowed =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_.-";
  return allowed.find(c) == allowed.npos;
}

std::string identifier(std::string text) {
  std::ranges::replace_if(text, isForeign, '_');
  return text;
}

// Up to four numbers, and behind four anything after a dot; all else is version 0.
yul::version::Version versionOf(std::string text) {
  std::erase_if(text, isForeign);
  std::uint16_t parts[4] = {};
  const char *at = text.data(), *const end = at + text.size();
  for (std::uint16_t& part : parts) {
    const auto [next, error] = std::from_chars(at, end, part);
    if (error != std::errc() || (next != end && *next != '.')) return {0, 0, 0, 0};
    if (next == end) break;
    at = next + 1;
  }
  return {parts[0], parts[1], parts[2], parts[3]};
}

}  // namespace

DeviceInfo::DeviceInfo(Report report)
    : manufacturer(identifier(std::move(report.manufacturer))),
      model(identifier(std::move(report.model))),
      uiccCarrier(std::move(report.uiccCarrier)),
      uiccCountryCode(std::move(report.uiccCountryCode)),
      oobeCountryCode(std::move(report.oobeCountryCode)),
      displayWidth(report.displayWidth),
      displayHeight(report.displayHeight),
      displayDensity(report.displayDensity),
      databaseKey(std::move(report.databaseKey)) {
  const auto osRead = versionOf(report.os), appRead = versionOf(report.app);
  os = osRead.text();
  osVersion = osRead.value();
  app = appRead.text();
  appVersion = appRead.value();
}

std::ostream& operator<<(std::ostream& out, const DeviceInfo& info) {
  return out << "kmx::marlow::DeviceInfo[manufacturer=" << info.manufacturer
             << " model=" << info.model << " os=" << info.os << " app=" << info.app
             << " uiccCarrier=" << info.uiccCarrier << " uiccCountryCode=" << info.uiccCountryCode
             << " oobeCountryCode=" << info.oobeCountryCode << ']';
}

}  // namespace kmx::marlow
