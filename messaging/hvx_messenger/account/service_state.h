#pragma once

#include <optional>
#include <string>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct DeviceSwitchConfirm;
struct DeviceSwitchResponse;
struct DeviceSwitched;
struct ReRegistrationRequest;
}  // namespace yul::yul_im
namespace yul::pin {
class Pin;
}

namespace kmx::core {

// Whether this device may use the account: the server can disable the service, want a new
// registration, or have moved the account to another device.
class ServiceState : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // What a delivery error says of the service.
  void updateDisabled(yul::hvx::DeliveryInfo::Error::type error,
                      const std::optional<std::string>& text, const yul::hvx::DeliveryInfo* info,
                      bool allowEnable);

  void receiveDeviceSwitched(const EnvelopeIn& envelope, const yul::yul_im::DeviceSwitched& message,
                             const yul::hvx::Endpoint& from);
  void receiveReRegistrationRequest(const EnvelopeIn& envelope,
                                    const yul::yul_im::ReRegistrationRequest& message,
                                    const yul::hvx::Endpoint& from);
  void receiveDeviceSwitchResponse(const EnvelopeIn& envelope,
                                   const yul::yul_im::DeviceSwitchResponse& message,
                                   const yul::hvx::Endpoint& from);
  void receiveDeviceSwitchConfirm(const EnvelopeIn& envelope,
                                  const yul::yul_im::DeviceSwitchConfirm& message,
                                  const yul::pin::Pin& from);
};

}  // namespace kmx::core
