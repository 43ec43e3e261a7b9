#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "groups/forward.h"

namespace kgx::core {

// Keeps the engine's copy of the user's profile, and tells its core what has changed.
class ProfileSubscriber {
 public:
  // The profile as the rest of the library has it.
  struct Update {
    Pin pin;
    std::int64_t registrationId;  // 0: none
    std::string encryptedRegistrationKey;
    std::string displayName;
    std::string personalMessage;
    std::string avatarHash;  // bytes
    std::string setupState;
    bool blocked;
    std::string guid;
    bool isProtectionAllowed;
    bool isAutoPassphraseSupported;
    std::optional<std::uint32_t> protectedMessageExpiry;  // seconds
    std::function<bool(std::string& image)> loadAvatar;
  };
  struct Neighbours {
    Profile& profile;
    Core& core;
  };
  struct Options {
    std::filesystem::path dataDirectory;
  };

  ProfileSubscriber(Neighbours neighbours, Options options);
  ProfileSubscriber(const ProfileSubscriber&) = delete;
  ProfileSubscriber& operator=(const ProfileSubscriber&) = delete;

  void handleKmxProfileUpdate(const Update& update);

  const Options options;

 private:
  bool prv_storeAvatar(const Update& update, const std::string& hash,
                       const std::filesystem::path& file) const;
  void pro_checkForProfileChanges(const Update& update, const std::string& avatarHash,
                                  const std::filesystem::path& avatarLocation);
  bool checkProfileComplete();

  const Neighbours core_;
  bool reportedComplete_ = false;
};

}  // namespace kgx::core
