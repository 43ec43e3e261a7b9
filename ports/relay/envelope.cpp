/*
 * Looks up the sender's registration id, giving none without packet info.
 */
#include "ports/relay/envelope.h"

#include "protocol/packet_info.h"

namespace kmx::core {

std::optional<std::int64_t> EnvelopeIn::registrationId() const {
  return packetInfo ? packetInfo->registrationId : std::nullopt;
}

}  // namespace kmx::core
