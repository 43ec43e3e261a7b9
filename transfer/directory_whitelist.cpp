#include "transfer/directory_whitelist.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <ostream>

#include "ports/device/init_error.h"
#include "runtime/log/log.h"

namespace kmx::core {
namespace {

constexpr char className[] = "kmx::core::DirectoryWhitelist";

using Components = std::vector<std::string_view>;

bool isOpen(const std::vector<std::string>& directories) {
  return directories.size() == 1 && directories.front() == "/";
}

Components componentsOf(std::string_view path) {
  Components components;
  for (std::size_t begin = 0, end; begin < path.size(); begin = end + 1) {
    end = std::min(path.find('/', begin), path.size());
    if (end > begin) components.push_back(path.substr(begin, end - begin));
  }
  return components;
}

// Why a path can't name a file, whatever the folders; empty when it can.
std::string flawOf(const std::string& path, const Components& components) {
  if (!path.starts_with('/')) return "is not absolute";
  for (const auto component : components) {
    // The system would end the path at a null character, and take another than was checked.
    if (component == ".." || component.find('\0') != component.npos) {
      return "contains illegal component=\"" + std::string(component) + '"';
    }
  }
  if (path.starts_with("//") && !path.starts_with("///")) {
    return "starts with network root=" + path.substr(0, path.find('/', 2));
  }
  if (components.empty()) return "contains illegal filename leaf=/";
  if (path.ends_with('/') || components.back() == ".") return "contains illegal filename leaf=.";
  return "";
}

// A named pipe would wait for its writer.
int openToRead(const std::string& path) {
  return yul::os::File(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK).release();
}

int openToRead(const DirectoryWhitelist::SymlinkRules& rules) {
  const DirectoryWhitelist::SymlinkRules::Chdir inside(rules);
  return openToRead(rules.relativePath);
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const DirectoryWhitelist&) { return out << className; }

DirectoryWhitelist::DirectoryWhitelist(std::vector<std::string> directories)
    : directories_(std::move(directories)), allowsSymlink_(directories_.size()) {
  if (isOpen(directories_)) return;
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

bool DirectoryWhitelist::isAllowed(const std::string& path,
                                   std::optional<SymlinkRules>& rules) const {
  rules.reset();
  const auto components = componentsOf(path);
  if (const auto flaw = flawOf(path, components); !flaw.empty()) {
    YUL_LOG(4) << *this << ": Path=" << path << ' ' << flaw;
    return false;
  }
  if (isOpen(directories_)) return true;

  for (std::size_t i = 0; i < directories_.size(); ++i) {
    const auto prefix = componentsOf(directories_[i]);
    auto [unmatched, below] = std::ranges::mismatch(prefix, components);
    if (unmatched != prefix.end() || below == components.end()) continue;
    if (allowsSymlink_[i] && components.end() - below >= 2) {
      rules = SymlinkRules{directories_[i], std::string(below[0]), std::string(below[1])};
      for (below += 2; below != components.end(); ++below) (rules->relativePath += '/') += *below;
    }
    return true;
  }
  YUL_LOG(4) << *this << ": Path=" << path << " is not in a whitelisted directory";
  return false;
}

yul::os::File DirectoryWhitelist::open(const std::string& path) const {
  std::optional<SymlinkRules> rules;
  if (!isAllowed(path, rules)) throw yul::os::system_error(EACCES);
  return openRegularFile(path, rules);
}

yul::os::File DirectoryWhitelist::openRegularFile(const std::string& path,
                                                  const std::optional<SymlinkRules>& rules) {
  yul::os::Descriptor file(rules ? openToRead(*rules) : openToRead(path));
  struct stat status;
  if (::fstat(file.descriptor(), &status) != 0) {
    YUL_LOG(3) << className << ": Can't stat file=" << path << ": " << yul::os::errorText(errno)
               << "; refusing to open";
    throw yul::os::system_error(EACCES);
  }
  if (!S_ISREG(status.st_mode)) {
    if (yul::log::passes(3)) {
      yul::log::Line line(3);
      line << className << ": Source file=" << path << " is not a regular file (st_mode=";
      yul::log::printHex(line.stream(), status.st_mode) << "); refusing to open";
    }
    throw yul::os::system_error(EACCES);
  }
  return yul::os::File(file.release(), path);
}

DirectoryWhitelist::SymlinkRules::Chdir::Chdir(const SymlinkRules& rules) {
  constexpr char name[] = "::SymlinkRules::Chdir: ";
  YUL_LOG(7) << className << name << "prefixDir=" << rules.prefixDir
             << " allowedSymlink=" << rules.allowedSymlink;
  try {
    const yul::os::File prefix(rules.prefixDir, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    if (::fchdir(prefix.descriptor()) != 0) throw yul::os::system_error(errno);
  } catch (const yul::os::system_error& error) {
    YUL_LOG(4) << className << name << "Can't chdir() to prefix=" << rules.prefixDir
               << " with O_NOSYMLINK: " << yul::os::errorText(error.code());
    throw;
  }
  if (yul::os::retry([&] { return ::chdir(rules.allowedSymlink.c_str()); }) != 0) {
    YUL_LOG(4) << className << name << ": Can't chdir() to allowedSymlink=" << rules.allowedSymlink
               << ": " << yul::os::errorText(errno);
    throw yul::os::system_error(errno);
  }
}

}  // namespace kmx::core
