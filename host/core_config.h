#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace yul::main {
class Config;
class Main;
}  // namespace yul::main

namespace kmx::marlow {

class Service;

// Where the profile service is unless the configuration names another one.
extern const std::string defaultProfileServiceUrl;

// Declares every option of the core with its default, and its file, kmxcore/kmxcore.cfg below the
// second directory. What the core stores goes, unless that file says otherwise, to kmxcore below
// the first one.
void declareCoreOptions(yul::main::Main& main, const std::filesystem::path& dataBase,
                        const std::filesystem::path& configBase);

// Sends the log to files below the home directory, if so configured; there it stays.
struct LogRedirector {
  LogRedirector(const yul::main::Config& config, Service& service);
};

// The paths with the home directory in place of "$HOME", and without "." in them.
std::vector<std::filesystem::path> expandHome(const std::vector<std::filesystem::path>& paths,
                                              const std::string& home);

}  // namespace kmx::marlow
