#include "messaging/hvx_messenger/account/outstanding_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

hvx::YulImSender::Result::type OutstandingRequests::send(const yul::yul_im::ServerMessageTle&,
                                                         bool) {
  yul::unbuilt("kmx::core::OutstandingRequests::send");
}

bool OutstandingRequests::take(std::uint32_t, MessageType) {
  yul::unbuilt("kmx::core::OutstandingRequests::take");
}

void OutstandingRequests::clear(bool, Clock::time_point) {
  yul::unbuilt("kmx::core::OutstandingRequests::clear");
}

bool OutstandingRequests::onDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::core::OutstandingRequests::onDeliveryInfo");
}

}  // namespace kmx::core
