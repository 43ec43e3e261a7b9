#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "runtime/pin/pin.h"

namespace kgx::core {

// What the groups engine knows of the local user.
struct Profile {
  enum class Platform : std::uint32_t { Quillstone, Android, iOS, OSX, windows };

  yul::pin::Pin pin = {};
  std::int64_t registrationId = 0;  // 0: none
  std::string displayName = {};
  std::string personalMessage = {};
  std::string avatarHash = {};  // Base64; empty: no avatar
  std::filesystem::path avatarLocation = {};
  std::string setupState = {};
  bool blocked = false;
  std::optional<std::uint32_t> protectedMessageExpiry = {};  // seconds
  std::string encryptedRegistrationKey = {};
  std::string guid = {};  // the address of the relay's service for PINs
  bool isProtectionAllowed = false;
  bool isAutoPassphraseSupported = false;
  utils::Uri uri = utils::Uri::contact(1);
  Platform platform = Platform::Android;
  std::uint32_t displayWidth = 0, displayHeight = 0;

  bool isReady() const { return setupState == "Success"; }
  void
  resetKmxProfileAttributes();  // before a restore: all that is the account's, not the device's
};

// Bits that say what has changed of it.
struct ProfileChange {
  enum type : std::uint32_t {
    None = 0,
    RegistrationId = 0x1,
    RegistrationKey = 0x2,
    DisplayName = 0x4,
    PersonalMessage = 0x8,
    Avatar = 0x10,
    SetupState = 0x40,
    Blocked = 0x80,
    Validated = 0x100,  // it is complete now; once in a run
    ProtectionDisallowed = 0x200,
    ProtectedMessageExpiry = 0x400,
  };
};

std::ostream& operator<<(std::ostream& out, const Profile& profile);

}  // namespace kgx::core
