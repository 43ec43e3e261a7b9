/*
 * Clears the account's part of a profile and prints the profile by its PIN alone.
 */
#include "groups/common/profile.h"

#include <ostream>

#include "runtime/log/log.h"

namespace kgx::core {

void Profile::resetKmxProfileAttributes() {
  YUL_LOG(5) << *this << "::resetKmxProfileAttributes: prepare for a restore";
  registrationId = 0;
  // With setupState empty, isReady answers false until it is Success again.
  encryptedRegistrationKey = displayName = personalMessage = avatarHash = setupState = "";
  protectedMessageExpiry.reset();
  blocked = false;
}

std::ostream& operator<<(std::ostream& out, const Profile& profile) {
  return out << "KGX::core::Profile[pin=" << profile.pin << ']';
}

}  // namespace kgx::core
