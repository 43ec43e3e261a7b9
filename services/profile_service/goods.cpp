#include "services/profile_service/bus_client.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool BusClient::getVanityPin(std::function<void(bool success, const OptionalText& vanityPin)>) {
  yul::unbuilt("kmx::core::BusClient::getVanityPin");
}

bool BusClient::setVanityPin(
    const Text&, std::function<void(SetVanityPinResult::type, const OptionalText& current)>) {
  yul::unbuilt("kmx::core::BusClient::setVanityPin");
}

bool BusClient::resolveVanityPin(
    const Text&, std::function<void(bool success, std::optional<std::int64_t> registrationId,
                                    const std::optional<data::Pin>& pin)>) {
  yul::unbuilt("kmx::core::BusClient::resolveVanityPin");
}

void BusClient::requestStickerPacks(
    std::function<void(const std::vector<data::StickerPack::BusData>&)>) {
  yul::unbuilt("kmx::core::BusClient::requestStickerPacks");
}

}  // namespace kmx::core
