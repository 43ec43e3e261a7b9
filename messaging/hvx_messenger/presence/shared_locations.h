#pragma once

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct NotificationDataBlob;
}
namespace kmx::data {
struct Contact;
}  // namespace kmx::data

namespace kmx::core {

// Takes the places that contacts share in chats. The coordinates travel under the key of the two
// contacts, so nobody else can send one.
class SharedLocations : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // A notification that has a sharedLocation. Refuses one that it can't decrypt or store.
  void receiveSharedLocation(const EnvelopeIn& envelope,
                             const yul::yul_im::NotificationDataBlob& message, data::Contact& from);
};

}  // namespace kmx::core
