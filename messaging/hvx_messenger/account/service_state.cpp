#include "messaging/hvx_messenger/account/service_state.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ServiceState::updateDisabled(yul::hvx::DeliveryInfo::Error::type,
                                  const std::optional<std::string>&, const yul::hvx::DeliveryInfo*,
                                  bool) {
  yul::unbuilt("kmx::core::ServiceState::updateDisabled");
}

void ServiceState::receiveDeviceSwitched(const EnvelopeIn&, const yul::yul_im::DeviceSwitched&,
                                         const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ServiceState::receiveDeviceSwitched");
}

void ServiceState::receiveReRegistrationRequest(const EnvelopeIn&,
                                                const yul::yul_im::ReRegistrationRequest&,
                                                const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ServiceState::receiveReRegistrationRequest");
}

void ServiceState::receiveDeviceSwitchResponse(const EnvelopeIn&,
                                               const yul::yul_im::DeviceSwitchResponse&,
                                               const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ServiceState::receiveDeviceSwitchResponse");
}

void ServiceState::receiveDeviceSwitchConfirm(const EnvelopeIn&,
                                              const yul::yul_im::DeviceSwitchConfirm&,
                                              const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ServiceState::receiveDeviceSwitchConfirm");
}

}  // namespace kmx::core
