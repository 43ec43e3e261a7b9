#include "messaging/conversations/texts/receiving.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void Receiving::receiveTextMessage(const EnvelopeIn&, const yul::yul_im::TextMessage&,
                                   const data::Pin&) {
  yul::unbuilt("kmx::core::Receiving::receiveTextMessage");
}

std::unique_ptr<data::EphemeralMetaData> Receiving::addEphemeralMetaData(data::TextMessage&,
                                                                         const EnvelopeIn&) {
  yul::unbuilt("kmx::core::Receiving::addEphemeralMetaData");
}

}  // namespace kmx::core
