#include "groups/core/conversations/typing_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

TypingManager::TypingManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

bool TypingManager::handleTypingStartedRequest(const utils::Uri& conversation) {
  yul::unbuilt("kgx::core::TypingManager::handleTypingStartedRequest", conversation, core_);
}

void TypingManager::handleImtListUpdate(std::uint32_t groupId, const Pin& member,
                                        const std::string& table) {
  yul::unbuilt("kgx::core::TypingManager::handleImtListUpdate", groupId, member, table);
}

}  // namespace kgx::core
