#include "messaging/protection/protection_policy.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool ProtectionPolicy::applyAttributes(ProtectedAttributes&) {
  yul::unbuilt("kmx::core::ProtectionPolicy::applyAttributes");
}

void ProtectionPolicy::onItPolicy(Policy::type, bool) {
  yul::unbuilt("kmx::core::ProtectionPolicy::onItPolicy");
}

}  // namespace kmx::core
