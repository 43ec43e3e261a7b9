#include "transfer/directory_whitelist.h"

#include <filesystem>

#include "ports/device/init_error.h"
#include "runtime/unbuilt.h"

namespace kmx::core {

DirectoryWhitelist::DirectoryWhitelist(std::vector<std::string> directories)
    : directories_(std::move(directories)), allowsSymlink_(directories_.size()) {
  if (directories_ == std::vector<std::string>{"/"}) return;
  for (std::size_t i = 0; i < directories_.size(); ++i) {
    auto& directory = directories_[i];
    if (directory.ends_with('!')) {
      directory.pop_back();
      allowsSymlink_[i] = true;
    }
    const std::filesystem::path path(directory);
    if (path.filename().empty() || path.filename() == ".") directory = path.parent_path();
    if (!directory.starts_with('/')) throw init_error("Not absolute path: " + directory);
  }
}

bool DirectoryWhitelist::isAllowed(const std::string&, std::optional<SymlinkRules>&) const {
  yul::unbuilt("kmx::core::DirectoryWhitelist::isAllowed");
}

yul::os::File DirectoryWhitelist::open(const std::string&) const {
  yul::unbuilt("kmx::core::DirectoryWhitelist::open");
}

yul::os::File DirectoryWhitelist::openRegularFile(const std::string&,
                                                  const std::optional<SymlinkRules>&) {
  yul::unbuilt("kmx::core::DirectoryWhitelist::openRegularFile");
}

std::ostream& operator<<(std::ostream&, const DirectoryWhitelist&) {
  yul::unbuilt("kmx::core::operator<<");
}

}  // namespace kmx::core
