/*
 * Writes each setting as a key=value line to a file named after the process id, so that processes
 * can share a folder, and points KMX_PLATFORM_CONFIG at it.
 */
#include "testing/platform.h"

#include <unistd.h>

#include <cstdlib>
#include <fstream>

namespace testing_support {

std::filesystem::path setPlatform(const std::filesystem::path& folder,
                                  const std::map<std::string, std::string>& settings) {
  const auto file = folder / ("platform" + std::to_string(::getpid()));
  std::ofstream out(file);
  for (const auto& [key, value] : settings) out << key << '=' << value << '\n';
  ::setenv("KMX_PLATFORM_CONFIG", file.c_str(), 1);
  return file;
}

}  // namespace testing_support
