/*
 * Declares the part of the messenger that shares a position in a chat and takes in what others
 * tell of themselves. The message and data types are only declared by name, since the methods take
 * them by reference; code that looks inside one needs its full definition. The receivers differ in
 * how they are given the sender: as a PIN, as an endpoint of the relay, or, for a like, as a
 * contact together with the PIN.
 */
#pragma once

#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct ChangeInfoBlob;
struct DisplayImageUpdate;
struct Like;
struct NotificationDataBlob;
}  // namespace yul::yul_im
namespace kmx::data {
class Conversation;
class TextMessage;
struct ContactWithPin;
struct Location;
struct Participant;
}  // namespace kmx::data

namespace kmx::core {

// What contacts tell of themselves: status, music, avatar, name, position.
class ContactNews : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Shares a position in a chat.
  void sendLocation(const data::Location& location,
                    const std::vector<data::Participant>& participants,
                    const data::Conversation& conversation, const data::TextMessage& message);

  void receiveNotificationDataBlob(const EnvelopeIn& envelope,
                                   const yul::yul_im::NotificationDataBlob& message,
                                   const yul::pin::Pin& from);
  void receiveDisplayImageUpdate(const EnvelopeIn& envelope,
                                 const yul::yul_im::DisplayImageUpdate& message,
                                 const yul::hvx::Endpoint& from);
  void receiveChangeInfoBlob(const EnvelopeIn& envelope, const yul::yul_im::ChangeInfoBlob& message,
                             const yul::pin::Pin& from);
  void receiveLike(const EnvelopeIn& envelope, const yul::yul_im::Like& message,
                   const data::ContactWithPin& from);
};

}  // namespace kmx::core
