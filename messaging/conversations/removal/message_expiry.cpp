#include "messaging/conversations/removal/message_expiry.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

MessageExpiry::~MessageExpiry() = default;

void MessageExpiry::schedule() { yul::unbuilt("kmx::core::MessageExpiry::schedule", dueTime_); }

}  // namespace kmx::core
