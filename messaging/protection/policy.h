#pragma once

#include <optional>
#include <string>

#include "protocol/enumeration.h"
#include "store/profile/settings.h"

namespace kmx::core {

// Policies that a device's administrator sets.
struct Policy {
  YUL_IM_VALUES(std::int32_t, EnterpriseExists, ChannelsBlocked);
};

// What an organisation allows its members in chats. Members that aren't set leave all as it is.
struct ProtectedAttributes {
  void setDefaults();        // all is off, as for a user who has left his organisation
  void setOrgInfoRemoval();  // he leaves its directory

  std::optional<bool> allowed = {};
  std::optional<bool> preferred = {};
  std::optional<bool> autoPassphrase = {};
  std::optional<data::OrgInfo::Update> orgInfoUpdate = {};
  std::optional<bool> wipeOnDisable = {};
  std::optional<std::uint32_t> messageExpiry = {};  // seconds; 0: none
  std::optional<bool> disableChannels = {};
  std::optional<bool> disableShop = {};
  std::optional<bool> disableCopy = {};
  std::optional<bool> teamChat = {};
  std::optional<bool> teamChatForHealthcare = {};
  std::optional<bool> recallEditDisabled = {};
  std::optional<bool> ephemeralDisabled = {};
  std::optional<bool> privateChatDisabled = {};
};

std::ostream& operator<<(std::ostream& out, const ProtectedAttributes& attributes);
// Of these only the three that are capabilities of the client.
std::string printCapabilities(const ProtectedAttributes& attributes);

}  // namespace kmx::core
