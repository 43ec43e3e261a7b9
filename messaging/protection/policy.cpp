/*
 * Fills the protection attributes with the values for a user without an organisation, and prints
 * them for the log. Printing builds on one helper that puts a space before every pair, so pieces
 * can be joined as they are and the first space is cut off where a text begins.
 */
#include "messaging/protection/policy.h"

#include <sstream>

namespace kmx::core {
namespace {

// " name=value"
template <class T>
void print(std::ostream& out, const char* name, const std::optional<T>& value) {
  out << ' ' << name << '=';
  value ? out << std::boolalpha << *value : out << "<none>";
}

// Without what tells who the user is.
std::string printed(const data::OrgInfo::Update& update) {
  std::ostringstream text;
  print(text, "orgId", update.orgId);
  print(text, "readOnly", update.readOnly);
  print(text, "busState", update.busState);
  print(text, "activeSyncEnabled", update.activeSyncEnabled);
  // Cutting one character is valid because the first print always writes a space: " orgId=a
  // readOnly=true" becomes "orgId=a readOnly=true".
  return "kmx::data::OrgInfo::Update[" + text.str().substr(1) + ']';
}

}  // namespace

void ProtectedAttributes::setDefaults() {
  // These become set and false, which switches them off; preferred is unset instead, which leaves
  // the present preference alone.
  allowed = autoPassphrase = wipeOnDisable = false;
  preferred.reset();
  messageExpiry = 0;
  disableChannels = disableShop = disableCopy = teamChat = teamChatForHealthcare = false;
  recallEditDisabled = ephemeralDisabled = privateChatDisabled = false;
  setOrgInfoRemoval();
}

void ProtectedAttributes::setOrgInfoRemoval() {
  // Replaces the whole update, so fields set in it earlier are lost.
  orgInfoUpdate = {
      .email = "", .readOnly = false, .busState = data::OrgInfo::BusState::RemoveNeeded};
}

std::string printCapabilities(const ProtectedAttributes& attributes) {
  std::ostringstream text;
  print(text, "allowed", attributes.allowed);
  print(text, "preferred", attributes.preferred);
  print(text, "autoPassphrase", attributes.autoPassphrase);
  return text.str().substr(1);
}

std::ostream& operator<<(std::ostream& out, const ProtectedAttributes& attributes) {
  const auto& org = attributes.orgInfoUpdate;
  std::ostringstream rest;
  print(rest, "orgInfoUpdate", org ? std::optional(printed(*org)) : std::nullopt);
  print(rest, "wipeOnDisable", attributes.wipeOnDisable);
  print(rest, "messageExpiry", attributes.messageExpiry);
  print(rest, "disableChannels", attributes.disableChannels);
  print(rest, "disableShop", attributes.disableShop);
  print(rest, "disableCopy", attributes.disableCopy);
  print(rest, "teamChat", attributes.teamChat);
  print(rest, "teamChatForHealthcare", attributes.teamChatForHealthcare);
  // The rest follows the capabilities directly, as it brings its own leading space.
  return out << "kmx::core::ProtectedAttributes[" << printCapabilities(attributes) << rest.str()
             << ']';
}

}  // namespace kmx::core
