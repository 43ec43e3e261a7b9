#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

BusClient::BusClient(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

void BusClient::doRequests() { yul::unbuilt("kmx::core::BusClient::doRequests"); }

void BusClient::doAvatarRequests() { yul::unbuilt("kmx::core::BusClient::doAvatarRequests"); }

}  // namespace kmx::core
