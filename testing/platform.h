#pragma once

#include <filesystem>
#include <map>
#include <string>

namespace testing_support {

// Writes the settings of the platform's libraries to a file in the folder, for this process.
std::filesystem::path setPlatform(const std::filesystem::path& folder,
                                  const std::map<std::string, std::string>& settings);

}  // namespace testing_support
