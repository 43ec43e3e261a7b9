#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>

#include "runtime/main/config.h"
#include "runtime/os/permissions.h"

namespace kgx::core {

// The file kgxgroups.cfg, with a default for every key, and the paths that follow from it. Throws
// Boost's option errors for a file with other keys or bad values.
struct Setup {
  Setup(const std::filesystem::path& dataDirectory,
        const std::filesystem::path& configurationDirectory, const std::string& databaseKey);

  std::string text(const char* key) const { return config.get<std::string>(key); }
  bool flag(const char* key) const { return config.get<bool>(key); }
  std::uint32_t number(const char* key) const { return config.get<std::uint32_t>(key); }
  std::chrono::milliseconds duration(const char* key) const {
    return std::chrono::milliseconds(config.get<std::uint64_t>(key));
  }
  yul::os::Permissions readPermissions(const char* key) const;  // with this process as the owner

  const yul::main::Config config;
  const std::filesystem::path databaseFile;
  const std::filesystem::path photosDirectory;
};

}  // namespace kgx::core
