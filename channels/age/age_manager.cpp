#include "channels/age/age_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

AgeManager::AgeManager(Neighbours neighbours) : core_(std::move(neighbours)) {}

void AgeManager::setDateOfBirth(std::int64_t) {
  yul::unbuilt("kmx::channels::AgeManager::setDateOfBirth");
}

void AgeManager::evaluateChannelsState() {
  yul::unbuilt("kmx::channels::AgeManager::evaluateChannelsState");
}

void AgeManager::onProfileSync(std::optional<std::int64_t>, kmx::data::BusProfileState::type) {
  yul::unbuilt("kmx::channels::AgeManager::onProfileSync");
}

}  // namespace kmx::channels
