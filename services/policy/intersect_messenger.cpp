#include "services/policy/intersect_messenger.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

IntersectMessenger::IntersectMessenger(Neighbours neighbours) : core_(std::move(neighbours)) {}

void IntersectMessenger::poke() { yul::unbuilt("kmx::core::IntersectMessenger::poke"); }

void IntersectMessenger::handleNotification(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::core::IntersectMessenger::handleNotification");
}

}  // namespace kmx::core
