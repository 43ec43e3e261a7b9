#include "runtime/os/saved_cwd.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>

#include "runtime/log/log.h"

namespace yul::os {
namespace {

bool changeTo(const BasicDescriptor& folder) {
  return retry([&] { return ::fchdir(folder.descriptor()); }) == 0;
}

}  // namespace

SavedCwd::SavedCwd() : BasicDescriptor(File(".", O_RDONLY).release()) {}

// What this throws ends the object that the other constructor has made, and so changes back.
SavedCwd::SavedCwd(const std::string& path) : SavedCwd() {
  if (!changeTo(File(path, O_RDONLY | O_NOFOLLOW))) throw system_error(errno);
}

SavedCwd::~SavedCwd() {
  const SavedErrno saved;
  if (changeTo(*this)) return;
  YUL_LOG(1) << "yul::os::SavedCwd: Error restoring cwd; panic and abort: " << errorText(errno);
  std::abort();
}

}  // namespace yul::os
