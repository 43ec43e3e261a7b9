#include "messaging/client_status/client_status_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

ClientStatusManager::ClientStatusManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

ClientStatusManager::~ClientStatusManager() = default;

void ClientStatusManager::start() { yul::unbuilt("kmx::core::ClientStatusManager::start"); }

void ClientStatusManager::receivePlatformControlRequest(const EnvelopeIn&,
                                                        const yul::yul_im::PlatformControlRequest&,
                                                        const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ClientStatusManager::receivePlatformControlRequest");
}

void ClientStatusManager::receivePlatformControlMultiRequest(
    const EnvelopeIn&, const yul::yul_im::PlatformControlMultiRequest&, const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::ClientStatusManager::receivePlatformControlMultiRequest");
}

}  // namespace kmx::core
