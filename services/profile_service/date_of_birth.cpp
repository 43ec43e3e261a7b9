#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void BusClient::doProfileRequests() { yul::unbuilt("kmx::core::BusClient::doProfileRequests"); }

bool BusClient::isDateOfBirthRequestOutstanding() const {
  yul::unbuilt("kmx::core::BusClient::isDateOfBirthRequestOutstanding");
}

}  // namespace kmx::core
