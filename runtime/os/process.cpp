#include "runtime/os/process.h"

#include <unistd.h>

#include <cstdlib>
#include <string_view>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace yul::os {

std::vector<gid_t> getGroups() {
  std::vector<gid_t> groups(65536);
  const int count = ::getgroups(static_cast<int>(groups.size()), groups.data());
  if (count == -1) {
    YUL_LOG(6) << "yul::os::getGroups: getgroups() failed: " << errorText(errno);
    throw system_error(errno);
  }
  groups.resize(count);
  return groups;
}

bool checkDefaultLocale() {
  constexpr auto name = "yul::os::checkDefaultLocale(): ";
  if (const char* value = std::getenv("LANG")) {
    const std::string_view locale = value;
    if (locale == "C" || locale == "POSIX") return true;
    YUL_LOG(2) << name << "Cowardly refusing to change LANG=" << locale
               << " environment variable that is not \"C\" or \"POSIX\"";
    return false;
  }
  YUL_LOG(5) << name
             << "Setting default locale by setting environment variable LANG=C since LANG was not "
                "set";
  if (::setenv("LANG", "C", false) == 0) return true;
  YUL_LOG(2) << name << "Couldn't set environment variable LANG=C: " << errorText(errno);
  return false;
}

}  // namespace yul::os
