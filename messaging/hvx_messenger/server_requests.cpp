#include "messaging/hvx_messenger/server_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

hvx::YulImSender::Result::type ServerRequests::send(const yul::yul_im::ServerMessageTle&, bool) {
  yul::unbuilt("kmx::core::ServerRequests::send");
}

bool ServerRequests::take(std::uint32_t, MessageType) {
  yul::unbuilt("kmx::core::ServerRequests::take");
}

void ServerRequests::clear(bool, Clock::time_point) {
  yul::unbuilt("kmx::core::ServerRequests::clear");
}

bool ServerRequests::onDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::core::ServerRequests::onDeliveryInfo");
}

}  // namespace kmx::core
