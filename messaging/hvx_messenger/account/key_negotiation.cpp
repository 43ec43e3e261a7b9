#include "messaging/hvx_messenger/account/key_negotiation.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

std::optional<SetupError::type> KeyNegotiation::start() {
  yul::unbuilt("kmx::core::KeyNegotiation::start");
}

void KeyNegotiation::clear(bool, std::chrono::steady_clock::time_point) {
  yul::unbuilt("kmx::core::KeyNegotiation::clear");
}

void KeyNegotiation::receive(const yul::hvx::MessageIn&) {
  yul::unbuilt("kmx::core::KeyNegotiation::receive");
}

void KeyNegotiation::onDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::core::KeyNegotiation::onDeliveryInfo");
}

void KeyNegotiation::checkServiceDisabled() {
  yul::unbuilt("kmx::core::KeyNegotiation::checkServiceDisabled");
}

}  // namespace kmx::core
