#include "messaging/protection/pending_messages.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void PendingMessages::resendPendingMessages(const data::User&) {
  yul::unbuilt("kmx::core::PendingMessages::resendPendingMessages");
}

void PendingMessages::failPendingMessages(const data::User&) {
  yul::unbuilt("kmx::core::PendingMessages::failPendingMessages");
}

void PendingMessages::receiveProtectedMessageRejected(const EnvelopeIn&,
                                                      const yul::yul_im::ProtectedMessageRejected&,
                                                      const data::UserWithPin&) {
  yul::unbuilt("kmx::core::PendingMessages::receiveProtectedMessageRejected");
}

}  // namespace kmx::core
