#pragma once

#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct NotificationDataBlob;
}
namespace kmx::data {
class Conversation;
class TextMessage;
struct Contact;
struct Location;
struct Participant;
}  // namespace kmx::data

namespace kmx::core {

// Places that users share in chats. The coordinates travel under the key of the two contacts, so
// nobody else gets or sends one.
class SharedLocations : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // To each participant who is a contact. The stored message takes the state of what is sent.
  void sendLocation(const data::Location& location,
                    const std::vector<data::Participant>& participants,
                    data::Conversation& conversation, const data::TextMessage& message);

  // A notification that has a sharedLocation.
  void receive(const EnvelopeIn& envelope, const yul::yul_im::NotificationDataBlob& message,
               data::Contact& from);
};

}  // namespace kmx::core
