#include "runtime/os/permissions.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <ostream>

#include "runtime/log/log.h"
#include "runtime/os/file.h"
#include "runtime/os/text.h"

namespace yul::os {
namespace {

bool report(int result, const std::string& call) {
  if (result != 0) {
    YUL_LOG(4) << call << ": " << errorText(errno);
    return false;
  }
  YUL_LOG(7) << call;
  errno = 0;
  return true;
}

bool reportMode(int result, const std::string& target, mode_t mode) {
  char octal[16];
  std::snprintf(octal, sizeof octal, "%04o", static_cast<unsigned>(mode));
  return report(result, "yul::os::chmod(" + target + ", " + octal + ")");
}

bool reportOwner(int result, const std::string& target, uid_t uid, gid_t gid) {
  return report(result, "yul::os::chown(" + target + ", " + std::to_string(uid) + ", " +
                            std::to_string(gid) + ")");
}

template <typename Target>
bool applyTo(const Target& target, const Permissions& permissions) {
  const auto& [mode, uid, gid] = permissions;
  return chmod(target, mode) && ((uid == uid_t(-1) && gid == gid_t(-1)) || chown(target, uid, gid));
}

}  // namespace

bool chmod(int descriptor, mode_t mode) {
  return reportMode(::fchmod(descriptor, mode), std::to_string(descriptor), mode);
}

bool chmod(const std::string& path, mode_t mode) {
  return reportMode(::chmod(path.c_str(), mode), quotedPath(path), mode);
}

bool chown(int descriptor, uid_t uid, gid_t gid) {
  return reportOwner(::fchown(descriptor, uid, gid), std::to_string(descriptor), uid, gid);
}

bool chown(const std::string& path, uid_t uid, gid_t gid) {
  return reportOwner(::chown(path.c_str(), uid, gid), quotedPath(path), uid, gid);
}

bool Permissions::apply(int descriptor) const { return applyTo(descriptor, *this); }
bool Permissions::apply(const BasicDescriptor& file) const { return apply(file.descriptor()); }
bool Permissions::apply(const std::string& path) const { return applyTo(path, *this); }

std::ostream& operator<<(std::ostream& out, const Permissions& permissions) {
  return out << "yul::os::Permissions[uid=" << permissions.uid << " gid=" << permissions.gid
             << " mode=" << std::oct << permissions.mode << std::dec << ']';
}

}  // namespace yul::os
