#include "groups/core/host/startup_manager.h"

namespace kgx::core {

StartupManager::StartupManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

}  // namespace kgx::core
