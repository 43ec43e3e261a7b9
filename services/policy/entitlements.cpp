#include "services/policy/entitlements.h"

#include <limits>

#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "security/shared_values.h"

namespace kmx::core {

using yul::json::parser::Object;

namespace {

constexpr auto name = "kmx::core::IntersectMessenger";

constexpr std::pair<const char*, std::optional<bool> ProtectedAttributes::*> switches[] = {
    {"wipedata", &ProtectedAttributes::wipeOnDisable},
    {"disablechannels", &ProtectedAttributes::disableChannels},
    {"disablekmxshop", &ProtectedAttributes::disableShop},
    {"disablecopy", &ProtectedAttributes::disableCopy},
    {"enableteammessaging", &ProtectedAttributes::teamChat},
    {"enableteammessagingforhealthcare", &ProtectedAttributes::teamChatForHealthcare},
    {"disableretractandeditmessage", &ProtectedAttributes::recallEditDisabled},
    {"disabletimedmessage", &ProtectedAttributes::ephemeralDisabled},
    {"disableprivatechat", &ProtectedAttributes::privateChatDisabled},
};

// What a function makes of the policy's full name; nothing when it can't be read.
template <class Read>
auto readPolicy(const char* policy, Read read) -> std::optional<decltype(read(policy))> {
  const auto key = policy + std::string(yul::crypto::shared::policySuffix);
  try {
    return read(key);
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(4) << name << ": Error parsing " << key << ": " << error.what() << "; " << key
               << " will be disabled";
    return std::nullopt;
  }
}

bool isOn(const Object& policies, const char* policy) {
  return readPolicy(policy, [&](const std::string& key) {
           const auto value = policies.get(key).asValue();
           return value.kind() == yul::json::parser::Kind::Boolean
                      ? value.as<bool>()
                      : value.as<std::string>() == "true";
         }) == true;
}

std::uint32_t secondsOf(const Object& policies, const std::string& key) {
  const std::uint64_t minutes = policies.get(key).asValue().asFromString<std::uint32_t>();
  const auto seconds = minutes * 60;
  constexpr auto most = std::numeric_limits<std::uint32_t>::max();
  if (seconds <= most) return seconds;
  YUL_LOG(4) << name << ": Converting " << key << " minutes=" << minutes
             << " to seconds=" << seconds << " exceeds max 32-bit int; capping to seconds=" << most;
  return most;
}

data::OrgInfo::Update directoryEntryOf(const Object& policies) {
  data::OrgInfo::Update entry{.orgId = policies.get("internalOrgId").asString(),
                              .email = policies.get("userEmail").asString(),
                              .busState = data::OrgInfo::BusState::SetNeeded,
                              .activeSyncEnabled = isOn(policies, "activedirectoryenabled")};
  const auto first = policies.getOptionalString("firstName").value_or("");
  const auto last = policies.getOptionalString("lastName").value_or("");
  if (!first.empty()) entry.setFirstName(first);
  if (!last.empty()) entry.setLastName(last);
  entry.readOnly = entry.firstName || entry.lastName || *entry.activeSyncEnabled;
  return entry;
}

}  // namespace

ProtectedAttributes readEntitlements(const Object& service, bool isActive) {
  ProtectedAttributes attributes;
  attributes.setDefaults();
  attributes.allowed = isActive;
  const auto holder = isActive ? service.find("attributes") : std::nullopt;
  const auto text =
      holder ? holder->asObject().getOptionalString("ENTITLEMENT_ATTRIBUTES") : std::nullopt;
  if (!text) return attributes;

  const Object policies(*text);
  attributes.autoPassphrase = !isOn(policies, "enablemanualpassphrase");
  for (const auto& [policy, member] : switches) attributes.*member = isOn(policies, policy);
  attributes.messageExpiry =
      readPolicy("messageexpiry", [&](const std::string& key) { return secondsOf(policies, key); });
  if (isOn(policies, "cloudds")) {
    const auto entry =
        readPolicy("cloudds", [&](const std::string&) { return directoryEntryOf(policies); });
    if (entry) attributes.orgInfoUpdate = entry;
  }
  return attributes;
}

}  // namespace kmx::core
