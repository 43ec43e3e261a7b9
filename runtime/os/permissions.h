#pragma once

#include <sys/types.h>

#include <cstdint>
#include <iosfwd>
#include <string>

namespace yul::os {

class BasicDescriptor;

// These log what they do and answer whether it worked, with errno set when not.
bool chmod(int descriptor, mode_t mode);
bool chmod(const std::string& path, mode_t mode);
bool chown(int descriptor, uid_t uid, gid_t gid);
bool chown(const std::string& path, uid_t uid, gid_t gid);

// Mode and owner of files and folders. The umask keeps others out whatever mode is given to open()
// and mkdir(), so apply these afterwards.
struct Permissions {
  std::uint16_t mode = 0600;
  uid_t uid = -1;  // when both ids are -1 the owner stays
  gid_t gid = -1;

  bool apply(int descriptor) const;
  bool apply(const BasicDescriptor& descriptor) const;
  bool apply(const std::string& path) const;
};

std::ostream& operator<<(std::ostream& out, const Permissions& permissions);

}  // namespace yul::os
