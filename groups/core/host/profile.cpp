/*
 * Prints a profile by its PIN alone, without names or keys.
 */
#include "groups/core/host/profile.h"

#include <ostream>

namespace kgx::core {

std::ostream& operator<<(std::ostream& out, const Profile& profile) {
  return out << "KGX::core::Profile[pin=" << profile.pin << ']';
}

}  // namespace kgx::core
