/*
 * Loads the file into a map once; later lookups go to the map, or for the PIN to the environment
 * first.
 */
#include "platform/settings.h"

#include <cstdlib>
#include <fstream>

namespace platform {

Settings::Settings() {
  const char* const path = std::getenv("KMX_PLATFORM_CONFIG");
  if (!path) return;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    const auto separator = line.find('=');
    // The first = splits the line, so a=b=c gives a the value b=c; a later line with the same key
    // wins.
    if (separator != std::string::npos && line[0] != '#') {
      values_[line.substr(0, separator)] = line.substr(separator + 1);
    }
  }
}

std::string Settings::operator[](const std::string& key) const {
  if (const char* const pin = std::getenv("KMX_PIN"); pin && key == "transport.pin") return pin;
  const auto value = values_.find(key);
  return value == values_.end() ? "" : value->second;
}

}  // namespace platform
