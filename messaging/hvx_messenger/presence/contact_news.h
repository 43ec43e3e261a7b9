#pragma once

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
struct ContactWithPin;
}  // namespace kmx::data

namespace kmx::core {

// What contacts tell of themselves: status, music, avatar, name, position.
class ContactNews : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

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
