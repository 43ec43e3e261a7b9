#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace testing_support {

// An account that counts as set up, so that a core can chat from its first moment on.
struct ReadyHome {
  struct Contact {
    std::string pin;
    std::int64_t registrationId;
    std::string displayName = "";
  };

  std::string pin = "2a000001";  // the relay must know the core by the same one
  std::int64_t registrationId = 1001;
  std::string ecoId = "eco-a";
  std::string displayName = "Ann";
  std::vector<Contact> contacts = {};

  // What the core will get from its host: the profile tells the server of any difference.
  std::string osVersion = "";
  std::string appVersion = "1.0.0.0";
  std::uint32_t capabilities = 0x313dd;
  std::string whitelabelId = "";

  // Writes the master database below a home directory, before the core starts there. A core
  // that has a key encrypts it.
  void write(const std::filesystem::path& home) const;
};

}  // namespace testing_support
