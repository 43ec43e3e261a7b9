#include "messaging/protection/protection_manager.h"

#include "messaging/protection/chat_protection.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/protection/pending_messages.h"
#include "messaging/protection/protected_messages.h"
#include "messaging/protection/protection_policy.h"
#include "messaging/protection/secondary_keys.h"
#include "runtime/unbuilt.h"

namespace kmx::core {

ProtectionManager::ProtectionManager(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      keyExchanges(std::make_unique<KeyExchanges>(*this, core_)),
      messages(std::make_unique<ProtectedMessages>(*this, core_)),
      pending(std::make_unique<PendingMessages>(*this, core_)),
      chats(std::make_unique<ChatProtection>(*this, core_)),
      policy(std::make_unique<ProtectionPolicy>(*this, core_)),
      secondaryKeys(std::make_unique<SecondaryKeys>(*this, core_)) {
  yul::whenBuilt([this] { prv_requireKeyPairs(); });
}

ProtectionManager::~ProtectionManager() = default;

void ProtectionManager::prv_requireKeyPairs() {
  yul::unbuilt("kmx::core::ProtectionManager::prv_requireKeyPairs");
}

bool ProtectionManager::isProtectionPossible(const data::Profile&, const data::User&, int) {
  yul::unbuilt("kmx::core::ProtectionManager::isProtectionPossible");
}

void ProtectionManager::requireProtectionPossible(const data::Profile&, const data::User&, int) {
  yul::unbuilt("kmx::core::ProtectionManager::requireProtectionPossible");
}

}  // namespace kmx::core
