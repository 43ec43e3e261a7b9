/*
 * Defines the BusClient::requestAvatar that takes a registration id, as a call to yul::unbuilt.
 */
#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool BusClient::requestAvatar(std::int64_t,
                              std::function<void(AvatarResult::type, const Avatar&)>) {
  yul::unbuilt("kmx::core::BusClient::requestAvatar");
}

}  // namespace kmx::core
