#pragma once

#include <string>

#include "protocol/groups/shared_group.h"

// What the groups' log calls the codes of a recovery's messages.
namespace kgx::proxy {

std::string nameOf(yul::yul_im::SharedGroupRecoveryPeerHandshake::Action::type action);
std::string nameOf(yul::yul_im::SharedGroupPinUpdateResponse::ResultCode::type result);
std::string nameOf(yul::yul_im::SharedGroupRecoveryResponse::ResultCode::type result);

}  // namespace kgx::proxy
