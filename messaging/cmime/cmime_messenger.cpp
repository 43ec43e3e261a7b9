#include "messaging/cmime/cmime_messenger.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

CmimeMessenger::CmimeMessenger(Neighbours neighbours) : core_(std::move(neighbours)) {}

yul::hvx::DeliveryResult::type CmimeMessenger::receive(const yul::hvx::MessageIn&) {
  yul::unbuilt("kmx::core::CmimeMessenger::receive");
}

CmimeMessenger::SendResult CmimeMessenger::sendInvite(const invitation::CmimeInvitation&) {
  yul::unbuilt("kmx::core::CmimeMessenger::sendInvite");
}

CmimeMessenger::SendResult CmimeMessenger::sendProxied(const yul::pin::Pin&,
                                                       std::string_view) const {
  yul::unbuilt("kmx::core::CmimeMessenger::sendProxied");
}

}  // namespace kmx::core
