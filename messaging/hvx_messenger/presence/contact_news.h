#pragma once

#include <cstdint>
#include <optional>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct ChangeInfoBlob;
struct Like;
struct NotificationDataBlob;
}  // namespace yul::yul_im
namespace kmx::data {
class User;
struct Contact;
struct ContactWithPin;
}  // namespace kmx::data

namespace kmx::core {

// What contacts tell of themselves. Notifications bring their status (contact_notifications.cpp),
// or go on to those who know music, avatars, places and typing; other messages bring a new name and
// what they like (contact_changes.cpp).
class ContactNews : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  void receiveNotificationDataBlob(const EnvelopeIn& envelope,
                                   const yul::yul_im::NotificationDataBlob& message,
                                   const yul::pin::Pin& from);
  void receiveChangeInfoBlob(const EnvelopeIn& envelope, const yul::yul_im::ChangeInfoBlob& message,
                             const yul::pin::Pin& from);
  void receiveLike(const EnvelopeIn& envelope, const yul::yul_im::Like& message,
                   const data::ContactWithPin& from);

 private:
  using Notification = yul::yul_im::NotificationDataBlob;

  void prv_take(const EnvelopeIn& envelope, const Notification& message, data::User& user);
  void prv_updateContactFromNotification(const Notification& message, const data::User& user);
  void prv_apply(const Notification& message, data::Contact& contact);
  bool prv_fitsPacket(const EnvelopeIn& envelope, const yul::yul_im::ChangeInfoBlob& message,
                      const yul::pin::Pin& from) const;
};

}  // namespace kmx::core
