#include "messaging/push/push_messenger.h"

#include "runtime/unbuilt.h"

namespace kmx::push {

PushMessenger::PushMessenger(Neighbours neighbours) : core_(std::move(neighbours)) {}

bool PushMessenger::isPushContentType(const std::string&) {
  yul::unbuilt("kmx::push::PushMessenger::isPushContentType");
}

void PushMessenger::receive(const std::string&, const std::string&) {
  yul::unbuilt("kmx::push::PushMessenger::receive");
}

}  // namespace kmx::push
