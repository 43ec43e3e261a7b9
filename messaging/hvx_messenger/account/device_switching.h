#pragma once

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct DeviceSwitchConfirm;
struct DeviceSwitchResponse;
struct DeviceSwitched;
}  // namespace yul::yul_im
namespace yul::pin {
class Pin;
}

namespace kmx::core {

// An account lives on one device at a time.
class DeviceSwitching : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // On the new device. Contacts with old clients hear of it from here and confirm it, the others
  // from the server.
  SetupFailure sendDeviceSwitch();
  void receiveDeviceSwitchResponse(const EnvelopeIn& envelope,
                                   const yul::yul_im::DeviceSwitchResponse& message,
                                   const yul::hvx::Endpoint& from);
  void receiveDeviceSwitchConfirm(const EnvelopeIn& envelope,
                                  const yul::yul_im::DeviceSwitchConfirm& message,
                                  const yul::pin::Pin& from);

  // On the old one, which wipes its data.
  void receiveDeviceSwitched(const EnvelopeIn& envelope, const yul::yul_im::DeviceSwitched& message,
                             const yul::hvx::Endpoint& from);

 private:
  bool prv_isAboutThisDevice(const yul::yul_im::DeviceSwitched& message) const;
};

}  // namespace kmx::core
