#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>

#include "runtime/pin/pin.h"

namespace kgx::core {

// What the groups engine knows of the local user.
struct Profile {
  yul::pin::Pin pin = {};
  std::int64_t registrationId = 0;  // 0: none
  std::string displayName = {};
  std::string personalMessage = {};
  std::string avatarHash = {};  // Base64; empty: no avatar
  std::filesystem::path avatarLocation = {};
  std::string setupState = {};
  bool blocked = false;
  std::optional<std::uint32_t> protectedMessageExpiry = {};  // seconds

  bool isReady() const { return setupState == "Success"; }
};

std::ostream& operator<<(std::ostream& out, const Profile& profile);

}  // namespace kgx::core
