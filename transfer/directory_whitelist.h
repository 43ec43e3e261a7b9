#pragma once

#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

#include "runtime/os/file.h"
#include "runtime/os/saved_cwd.h"

namespace kmx::core {

// The folders that the user interface may name files in. Below a folder whose entry ends in "!",
// one symbolic link is allowed. The one entry "/" allows everything.
class DirectoryWhitelist {
 public:
  // How to open a path that goes through such a link: from prefixDir/allowedSymlink on.
  struct SymlinkRules {
    // Makes that the working directory while it lives; throws yul::os::system_error.
    struct Chdir : yul::os::SavedCwd {
      explicit Chdir(const SymlinkRules& rules);
    };

    std::string prefixDir;
    std::string allowedSymlink;
    std::string relativePath;
  };

  // Throws init_error for an entry that isn't absolute.
  explicit DirectoryWhitelist(std::vector<std::string> directories);

  const std::vector<std::string>& directories() const { return directories_; }

  // Refusals are logged.
  bool isAllowed(const std::string& path, std::optional<SymlinkRules>& rules) const;

  // A regular file, for reading; throws yul::os::system_error.
  yul::os::File open(const std::string& path) const;
  static yul::os::File openRegularFile(const std::string& path,
                                       const std::optional<SymlinkRules>& rules);

 private:
  std::vector<std::string> directories_;
  std::vector<bool> allowsSymlink_;
};

std::ostream& operator<<(std::ostream& out, const DirectoryWhitelist&);

}  // namespace kmx::core
