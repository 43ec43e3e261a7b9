#pragma once

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct ContactListUpdate;
struct ContactListUpdateResponse;
}  // namespace yul::yul_im

namespace kmx::core {

// Keeps the contacts and the server's list in step. The records queue what changed here; each
// change goes out once the one before it is answered.
class ContactList : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Sends the next queued change. False when that failed.
  bool processRequests();

  void receiveContactListUpdate(const EnvelopeIn& envelope,
                                const yul::yul_im::ContactListUpdate& message,
                                const yul::hvx::Endpoint& from);
  void receiveContactListUpdateResponse(const EnvelopeIn& envelope,
                                        const yul::yul_im::ContactListUpdateResponse& message,
                                        const yul::hvx::Endpoint& from);
};

}  // namespace kmx::core
