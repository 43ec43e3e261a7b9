#include "runtime/os/unlinker.h"

#include <unistd.h>

#include <filesystem>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/os/text.h"

namespace yul::os {

Unlinker::~Unlinker() {
  const SavedErrno saved;
  if (path_.empty() || ::unlink(path_.c_str()) == 0) return;
  if (errno != ENOENT || reportMissing_) {
    YUL_LOG(2) << "yul::os::Unlinker: Can't unlink file=" << quotedPath(path_) << ": "
               << errorText(errno);
  }
}

RecursiveUnlinker::~RecursiveUnlinker() {
  const SavedErrno saved;
  if (path_.empty()) return;
  std::error_code error;
  std::filesystem::remove_all(path_, error);
  if (error) {
    YUL_LOG(2) << "yul::os::RecursiveUnlinker: Can't recursively unlink file=" << quotedPath(path_)
               << ": " << error.message();
  }
}

}  // namespace yul::os
