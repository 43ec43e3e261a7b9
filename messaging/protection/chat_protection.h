#pragma once

#include <optional>
#include <string>

#include "messaging/protection/protection_manager.h"

namespace kmx::core {

// Which chats are protected: it follows from the keys that users share, and from policy.
class ChatProtection : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // Applies a user's protection to the chats with him; with the secret of a new exchange they take
  // it, and say so.
  void updateChatProtection(data::User& user, const std::optional<std::string>& sharedSecret = {});
  bool disableProtection(data::User& user);  // whether it was on

  void onArchivingChanged(bool enabled);  // by the organisation
  void onOrgInfoUpdate(const data::OrgInfo::Update& update);
};

}  // namespace kmx::core
