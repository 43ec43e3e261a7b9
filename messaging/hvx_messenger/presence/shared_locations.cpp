#include "messaging/hvx_messenger/presence/shared_locations.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void SharedLocations::sendLocation(const data::Location&, const std::vector<data::Participant>&,
                                   data::Conversation&, const data::TextMessage&) {
  yul::unbuilt("kmx::core::SharedLocations::sendLocation");
}

}  // namespace kmx::core
