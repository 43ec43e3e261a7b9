#include "groups/core/conversations/message_expiry.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void MessageExpiry::scheduleExpiryTimer() {
  yul::unbuilt("kgx::core::MessageExpiry::scheduleExpiryTimer");
}

void MessageExpiry::startExpiryTimerIfIdle() {
  yul::unbuilt("kgx::core::MessageExpiry::startExpiryTimerIfIdle");
}

void MessageExpiry::updateProtectedExpiry() {
  yul::unbuilt("kgx::core::MessageExpiry::updateProtectedExpiry");
}

}  // namespace kgx::core
