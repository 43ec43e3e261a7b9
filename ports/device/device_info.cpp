#include "ports/device/device_info.h"

#include <algorithm>
#include <ostream>
#include <string_view>

#include "runtime/version/version.h"

namespace kmx::marlow {
namespace {

std::string identifier(std::string text) {
  constexpr std::string_view allowed =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_.-";
  std::replace_if(
      text.begin(), text.end(), [&](char c) { return allowed.find(c) == allowed.npos; }, '_');
  return text;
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
  const yul::version::Version osRead(report.os), appRead(report.app);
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
