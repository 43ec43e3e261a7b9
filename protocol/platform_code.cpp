#include "protocol/platform_code.h"

namespace kmx::core {

const char* platformName(std::int32_t platform) {
  switch (platform) {
    case 1:
      return "Android";
    case 2:
      return "iOS";
    case 3:
      return "OSX";
    case 4:
      return "windows";
    default:
      return "Quillstone";
  }
}

const char* platformServiceName(std::int32_t platform) {
  constexpr const char* names[] = {"qs10", "android", "ios", "osx", "windows"};
  return platform >= 0 && platform < 5 ? names[platform] : "Quillstone";
}

}  // namespace kmx::core
