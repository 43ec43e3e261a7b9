#include "messaging/conversations/texts/ephemeral_messages.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void EphemeralMessages::sendUpdate(const data::Pin&, const std::string&, bool, bool) {
  yul::unbuilt("kmx::core::EphemeralMessages::sendUpdate");
}

void EphemeralMessages::publish(kmxds::ListMessage::type, const data::EphemeralMetaData&,
                                const kmxds::SendArgs&) {
  yul::unbuilt("kmx::core::EphemeralMessages::publish");
}

void EphemeralMessages::receiveEphemeralMessageUpdate(const EnvelopeIn&,
                                                      const yul::yul_im::EphemeralMessageUpdate&,
                                                      const data::UserWithPin&) {
  yul::unbuilt("kmx::core::EphemeralMessages::receiveEphemeralMessageUpdate");
}

}  // namespace kmx::core
