#include "messaging/protection/protected_messages.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

std::optional<hvx::ProtectionContext> ProtectedMessages::prepareProtectedSend(
    int, data::Conversation&, std::optional<std::uint32_t>) {
  yul::unbuilt("kmx::core::ProtectedMessages::prepareProtectedSend");
}

bool ProtectedMessages::rejectUnprotected(const EnvelopeIn&, const data::User*,
                                          const Unprotected&) {
  yul::unbuilt("kmx::core::ProtectedMessages::rejectUnprotected");
}

void ProtectedMessages::receiveProtectedMessage(const EnvelopeIn&,
                                                const yul::yul_im::ProtectedMessage&,
                                                const data::UserWithPin&) {
  yul::unbuilt("kmx::core::ProtectedMessages::receiveProtectedMessage");
}

}  // namespace kmx::core
