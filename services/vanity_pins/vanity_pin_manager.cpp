#include "services/vanity_pins/vanity_pin_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

VanityPinManager::VanityPinManager(Neighbours neighbours) : core_(std::move(neighbours)) {}

void VanityPinManager::setVanityPin(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::VanityPinManager::setVanityPin");
}

void VanityPinManager::resolveVanityPin(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::VanityPinManager::resolveVanityPin");
}

void VanityPinManager::refreshVanityPin() {
  yul::unbuilt("kmx::core::VanityPinManager::refreshVanityPin");
}

void VanityPinManager::requestVanityPinRefresh() {
  yul::unbuilt("kmx::core::VanityPinManager::requestVanityPinRefresh");
}

}  // namespace kmx::core
