#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

namespace yul::os {
class BasicDescriptor;
}

// Whole files in one call. They answer false with errno set and don't throw for a file's sake.
namespace yul::string {

// What a text may hold, here and where others send it: as much as a string does on a small handset.
inline constexpr std::size_t longestText = 0x3FFFFFFC;

// These append to the output, and leave it as it was when they fail.
bool readFile(const std::string& path, std::string& output);
bool readAll(const os::BasicDescriptor& file, std::string& output);  // from its current offset on
bool readExactly(const os::BasicDescriptor& file, std::string& output, std::size_t count);

// Creates or replaces a file; what can't be written whole is removed.
bool writeFile(const std::string& path, std::string_view bytes, mode_t mode);

}  // namespace yul::string
