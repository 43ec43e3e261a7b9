#pragma once

#include <string>

#include "runtime/os/file.h"

namespace yul::os {

// Returns to the working directory of its construction when it ends; ends the process if it can't,
// since every relative path would be wrong from then on.
class SavedCwd : public BasicDescriptor {
 public:
  SavedCwd();
  explicit SavedCwd(const std::string& path);  // and changes into this one; throws system_error
  ~SavedCwd() override;
};

}  // namespace yul::os
