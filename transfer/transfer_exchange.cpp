/*
 * processDeliveryInfo leaves its report unread and passes its own name to yul::unbuilt.
 */
#include "transfer/transfer_exchange.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool TransferExchange::processDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::core::TransferExchange::processDeliveryInfo");
}

}  // namespace kmx::core
