/*
 * Gives the default capability bits for hosts that don't override them, and prints message types
 * by name.
 */
#include "ports/device/service.h"

#include "runtime/log/names.h"

namespace kmx::marlow {

std::uint32_t Service::clientCapabilities() { return 0x313dd; }

std::ostream& operator<<(std::ostream& out, Service::MessageType::type type) {
  using Type = Service::MessageType;
  return yul::log::printName(out, type,
                             {{Type::Core, "Core"}, {Type::Groups, "Groups"}, {Type::Ads, "Ads"}});
}

}  // namespace kmx::marlow
