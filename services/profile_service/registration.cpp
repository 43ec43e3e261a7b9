#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void BusClient::registrationRequest(bool) {
  yul::unbuilt("kmx::core::BusClient::registrationRequest");
}

bool BusClient::requestPin(const std::vector<std::int64_t>&,
                           std::function<void(const yul::json::parser::Array* pins,
                                              std::optional<std::chrono::seconds> checkPeriod)>) {
  yul::unbuilt("kmx::core::BusClient::requestPin");
}

bool BusClient::kmxTokenRequest(const Text&, yul::qaid::TokenCallback) {
  yul::unbuilt("kmx::core::BusClient::kmxTokenRequest");
}

}  // namespace kmx::core
