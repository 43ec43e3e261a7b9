#pragma once

#include <map>
#include <string>

namespace platform {

// This machine's settings: lines key=value in the file that KMX_PLATFORM_CONFIG names. KMX_PIN
// holds over its "transport.pin".
class Settings {
 public:
  Settings();  // reads the file

  std::string operator[](const std::string& key) const;  // empty when it isn't there

 private:
  std::map<std::string, std::string> values_;
};

}  // namespace platform
