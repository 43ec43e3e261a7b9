#pragma once

#include "messaging/protection/protection_manager.h"

namespace kmx::core {

// Takes over what an organisation demands of its members.
class ProtectionPolicy : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // Whether the local user's settings are stored.
  bool applyAttributes(ProtectedAttributes& attributes);
  void onItPolicy(Policy::type policy, bool value);
};

}  // namespace kmx::core
