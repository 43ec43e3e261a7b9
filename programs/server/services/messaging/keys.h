#pragma once

#include <cstdint>
#include <string>

// The secrets of accounts on the development server.
namespace server::keys {

// What an account has that didn't register but was enrolled: the key of its device, its password,
// and the key that it shares with each of its contacts.
inline const std::string readyDeviceKey(32, 'k');
inline const std::string readyPassword = "tq7xk2vw";
std::string readyContactKey(const std::string& ecoId);  // as the account stores it

// It stays with the account, and each of its devices gets it under the device's own key.
std::string registrationKey(std::int64_t registrationId);

// Texts as they travel under a device's key. What doesn't decrypt is empty.
std::string encrypt(const std::string& key, const std::string& text);
std::string decrypt(const std::string& key, const std::string& base64);

std::string proofOf(const std::string& password);

}  // namespace server::keys
