#pragma once

#include "groups/sync/wire/outgoing_message.h"

namespace kgx::msg::kgxd {

// Data for some members of a group: records, tables, a hello. In a protected group it is encrypted
// and signed.
class OutgoingKgxdMessage : public OutgoingOuterMessage {};

}  // namespace kgx::msg::kgxd
