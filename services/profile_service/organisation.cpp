#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void BusClient::getOrgInfo() { yul::unbuilt("kmx::core::BusClient::getOrgInfo"); }

void BusClient::doOrgInfoRequests() { yul::unbuilt("kmx::core::BusClient::doOrgInfoRequests"); }

}  // namespace kmx::core
