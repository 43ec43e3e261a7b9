#include "ui_service/users/user_manager.h"

#include "ports/relay/envelope.h"
#include "protocol/packet_info.h"
#include "runtime/guarded.h"
#include "runtime/unbuilt.h"

namespace kmx::core {

GetUserOptions::GetUserOptions(const EnvelopeIn* envelope) {
  if (!envelope || !envelope->packetInfo) return;
  clientVersion = envelope->packetInfo->clientVersion;
  capabilities = envelope->packetInfo->clientCapabilities;
}

UserManager::UserManager(Neighbours neighbours) : core_(std::move(neighbours)) {}

std::unique_ptr<data::User> UserManager::getUser(const data::Pin&, std::optional<std::int64_t>,
                                                 const GetOptions&) {
  yul::unbuilt("kmx::core::UserManager::getUser");
}

void UserManager::removeNewUnreferencedUser(data::User&) {
  yul::unbuilt("kmx::core::UserManager::removeNewUnreferencedUser");
}

void UserManager::process(data::User&) const { yul::unbuilt("kmx::core::UserManager::process"); }

void UserManager::process(data::Contact&) const { yul::unbuilt("kmx::core::UserManager::process"); }

void UserManager::emitUser(data::User&) const { yul::unbuilt("kmx::core::UserManager::emitUser"); }

ScopedUser::~ScopedUser() {
  if (kept_ || !user_) return;
  yul::guarded("kmx::core::UserManager", [this] { users_.removeNewUnreferencedUser(*user_); });
}

}  // namespace kmx::core
