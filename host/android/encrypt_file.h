#pragma once

#include <string>

namespace kmx::android {

// Encrypts a file so that only the holder of one RSA private key can read the result, which also
// tells the PIN, of 8 hexadecimal digits. Any thread may call this; it uses nothing of the core.
// False when anything fails, with the reason in the Android log and no output file.
bool encryptFile(const std::string& input, const std::string& output, const std::string& pin);

}  // namespace kmx::android
