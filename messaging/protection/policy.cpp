#include "messaging/protection/policy.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

ProtectedAttributes ProtectedAttributes::allOff() {
  yul::unbuilt("kmx::core::ProtectedAttributes::allOff");
}

}  // namespace kmx::core
