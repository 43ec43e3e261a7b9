#include "host/platform_code.h"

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

}  // namespace kmx::core
