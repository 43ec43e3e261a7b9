#pragma once

#include "messaging/protection/protection_manager.h"
#include "ports/relay/envelope.h"

namespace yul::yul_im {
struct ProtectedMessageRejected;
}
namespace kmx::data {
struct UserWithPin;
}

namespace kmx::core {

// Messages that a peer couldn't read or that have no keys yet: they wait for a key exchange.
class PendingMessages : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // When the exchange has ended: the side that began it sends them again, the other gives them up.
  void resendPendingMessages(const data::User& user);
  void failPendingMessages(const data::User& user);

  void receiveProtectedMessageRejected(const EnvelopeIn& envelope,
                                       const yul::yul_im::ProtectedMessageRejected& message,
                                       const data::UserWithPin& from);
};

}  // namespace kmx::core
