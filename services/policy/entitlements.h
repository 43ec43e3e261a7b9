#pragma once

#include "messaging/protection/policy.h"

namespace yul::json::parser {
class Object;
}

namespace kmx::core {

// What the policy service's element for protected chats demands. A single attribute that can't be
// read is logged and counts as off; throws the JSON reader's errors when the element can't be.
ProtectedAttributes readEntitlements(const yul::json::parser::Object& service, bool isActive);

}  // namespace kmx::core
