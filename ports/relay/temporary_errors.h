#pragma once

#include "ports/relay/message.h"

namespace yul::hvx {

// Whether a message that has failed so may get through when it is sent again.
constexpr bool isTemporary(DeliveryInfo::Error::type error) {
  using Error = DeliveryInfo::Error;
  return error == Error::GeneralFailure || error == Error::NotSent || error == Error::Timeout ||
         error == Error::RouteFailure || error == Error::FailureAtService ||
         error == Error::HvxTimeout;
}

}  // namespace yul::hvx
