#pragma once

#include <ctime>
#include <string>

// Identity tokens: readable text that a service who knows the key can check.
namespace platform::tokens {

std::string make(const std::string& account, const std::string& scope, std::time_t expiry,
                 const std::string& key);
bool isGenuine(const std::string& token, const std::string& key);

// What the owner of a token knows besides.
std::string secretOf(const std::string& token, const std::string& key);

}  // namespace platform::tokens
