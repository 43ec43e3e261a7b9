#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace kmx::android {

// The modulus of an RSA key with the public exponent 65537.
using RecipientKey = std::array<std::uint8_t, 128>;
extern const RecipientKey recipientKey;  // deployment value: of whoever reads the files

// Encrypts a file so that only the owner of the recipient's private key can read the result, which
// also holds the PIN, of 8 hexadecimal digits. Any thread may call this; it uses nothing of the
// core. False when anything fails, with the reason in the Android log and no output file.
bool encryptFile(const std::string& input, const std::string& output, const std::string& pin,
                 const RecipientKey& recipient = recipientKey);

}  // namespace kmx::android
