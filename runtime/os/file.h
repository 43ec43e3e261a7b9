#pragma once

#include <sys/types.h>

#include <iosfwd>
#include <string>

#include "runtime/os/system_error.h"

namespace yul::os {

// Closes, also when a signal interrupts it; false with errno set when that fails.
bool closeNoIntr(int descriptor);

bool fsync(int descriptor);  // false with errno set, or true with errno 0

// Owns a file descriptor, -1 when empty, and closes it at its end without touching errno.
class BasicDescriptor {
 public:
  virtual ~BasicDescriptor();
  BasicDescriptor(const BasicDescriptor&) = delete;
  BasicDescriptor& operator=(const BasicDescriptor&) = delete;

  int descriptor() const { return descriptor_; }
  int release();  // hands the descriptor to its next owner

 protected:
  explicit BasicDescriptor(int descriptor) : descriptor_(descriptor) {}
  void reset(int descriptor) { descriptor_ = descriptor; }

 private:
  int descriptor_;
};

// Holds a descriptor until it goes to its final owner.
class Descriptor : public BasicDescriptor {
 public:
  explicit Descriptor(int descriptor) : BasicDescriptor(descriptor) {}
};

// An open file and its path. Opening throws system_error.
class File : public BasicDescriptor {
 public:
  File(const std::string& path, int flags);
  File(const std::string& path, int flags, mode_t mode);
  // A new file of a name of its own: the template's last six characters, "XXXXXX", are filled in.
  explicit File(std::string nameTemplate);
  File(int descriptor, std::string path);  // adopts the descriptor

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

std::ostream& operator<<(std::ostream& out, const File& file);

// Writes all of the source at the destination's current position, without cutting what lies behind;
// throws system_error.
void copy(const File& destination, const File& source);
void copy(const File& destination, const std::string& sourcePath);

}  // namespace yul::os
