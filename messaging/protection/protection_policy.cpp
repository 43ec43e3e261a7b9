/*
 * Applies the protection settings that an organisation gives the local user, and wipes the data
 * when protection ends under certain conditions. New attributes are first stored in one
 * transaction; then the capabilities from before and after are compared to tell the user, to
 * reconsider each known peer and to bring the server and contacts up to date. A second way in is
 * the IT policy on enterprise perimeters, which is remembered once it coincides with allowed
 * protection. Failures after the commit that concern a single notice or peer are mostly logged and
 * passed over, so that the rest still gets done.
 */
#include "messaging/protection/protection_policy.h"

#include "channels/messenger/account/availability.h"
#include "messaging/hvx_messenger/account/server_profile.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/protection/chat_protection.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/users/user_manager.h"
#include "ports/analytics/emitter.h"
#include "ports/ui/global.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "services/profile_service/bus_client.h"
#include "store/master_db.h"
#include "store/people/emittable_user.h"
#include "store/profile/server_requests_state.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"

namespace kmx::core {

using data::OrgInfo;
using data::ProtectionInfo;
using yul::db::db_error;
using yul::yul_im::Capabilities;
using Notice = data::RecentUpdate::ProtectedState;

namespace {

constexpr auto allowedBit = Capabilities::ProtectionAllowed;
constexpr auto preferredBit = Capabilities::ProtectionPreferred;

// An attribute that isn't set leaves its bit alone; true sets it and false clears it. Bits that
// belong to other features pass through untouched.
std::uint32_t capabilitiesWith(const ProtectedAttributes& attributes, std::uint32_t capabilities) {
  const auto take = [&](const std::optional<bool>& attribute, std::uint32_t bit) {
    if (attribute) capabilities = *attribute ? capabilities | bit : capabilities & ~bit;
  };
  take(attributes.allowed, allowedBit);
  take(attributes.preferred, preferredBit);
  take(attributes.autoPassphrase, Capabilities::ProtectionAutoPassphrase);
  return capabilities;
}

// Splits the difference into bits gained and bits lost. From 0110 to 0011, for example, it adds
// 0001 and removes 0100, and the shared 0010 appears in neither.
data::Profile::Changes changesOf(const ProtectedAttributes& attributes, std::uint32_t before) {
  const auto after = capabilitiesWith(attributes, before);
  data::Profile::Changes changes;
  if (after & ~before) changes.addCapabilities(after & ~before);
  if (before & ~after) changes.removeCapabilities(before & ~after);
  if (const auto seconds = attributes.messageExpiry) {
    // The outer optional says that there is a change, the inner one holds the value: 60 is stored
    // as 60, 0 as no expiry at all, and an absent attribute never gets here.
    changes.messageExpiry.emplace(*seconds ? seconds : std::nullopt);
  }
  return changes;
}

// What the user is told. That protection is preferred only counts while it is allowed.
std::vector<Notice::type> noticesOf(std::uint32_t before, std::uint32_t after) {
  const auto changed = before ^ after;
  const bool isAllowed = after & allowedBit, isPreferred = after & preferredBit;
  std::vector<Notice::type> notices;
  if (changed & allowedBit) {
    notices.push_back(isAllowed ? Notice::AllowedEnabled : Notice::AllowedDisabled);
  }
  // A preference set earlier takes effect when protection becomes allowed, so that gives
  // AllowedEnabled and then PreferredEnabled. The preferred notice must stay last, as
  // prv_onCapabilitiesChanged looks at the back of the list.
  if (isAllowed && (changed & preferredBit || (changed & allowedBit && isPreferred))) {
    notices.push_back(isPreferred ? Notice::PreferredEnabled : Notice::PreferredDisabled);
  } else if (!isAllowed && changed & allowedBit && before & preferredBit) {
    // The preference ends along with the permission, even when its own bit stays set.
    notices.push_back(Notice::PreferredDisabled);
  }
  return notices;
}

}  // namespace

bool ProtectionPolicy::applyAttributes(ProtectedAttributes& attributes) try {
  // An unset optional doesn't equal false, so only an explicit ban gets here. The wipe setting is
  // the one stored earlier; a new one in these same attributes isn't stored yet.
  if (attributes.allowed == false && ProtectionInfo(core_.db).wipeOnDisable()) {
    prv_wipe("Protection is being disabled with wipedata on");
    return false;
  }
  // Must be taken before prv_store, which changes the profile.
  const auto before = core_.profile->clientCapabilities;
  if (!prv_store(attributes)) return false;
  prv_onCapabilitiesChanged(before);

  // Asks the flag and not the difference, so a change that is still unsynced from before goes out
  // too.
  if (!core_.profile->isClientCapabilitiesSynced) {
    core_.hvxMessenger.serverProfile->sendUserProfileUpdateRequest();
    core_.hvxMessenger.profileBroadcast->broadcastCapabilities();
  }
  if (attributes.orgInfoUpdate) core_.bus.doOrgInfoRequests();
  // Tests whether there is a value, not what it is: an explicit false is passed on as well.
  if (const auto blocked = attributes.disableChannels) {
    core_.channels.availability->onPolicyValueChanged(Policy::ChannelsBlocked, *blocked);
  }
  return true;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Failed to change local user's protected settings: " << error.what();
  return false;
}

// All or nothing, and then shows it.
bool ProtectionPolicy::prv_store(ProtectedAttributes& attributes) {
  const auto before = core_.profile->clientCapabilities;
  const auto after = capabilitiesWith(attributes, before);
  // Only the capabilities are the same. The expiry, the policies and the organisation's data may
  // still be new, so it goes on.
  if (after == before) {
    YUL_LOG(5) << owner_ << ": Given capabilities (" << printCapabilities(attributes)
               << ") would not change the local user's capabilities; ignoring";
  }
  // Leaving before the commit, as the failures below do, gives up everything written since here.
  yul::db::Transaction transaction(core_.db.database());
  auto policies = data::Policies::load(core_.db);
  auto& org = attributes.orgInfoUpdate;
  if (org && !prv_storeOrgInfo(*org, policies)) return false;
  for (const auto& [name, value] : {std::pair{"disableShop", attributes.disableShop},
                                    {"disableCopy", attributes.disableCopy},
                                    {"teamChat", attributes.teamChat},
                                    {"teamChatForHealthcare", attributes.teamChatForHealthcare}}) {
    if (value) policies.set(core_.db, name, *value);
  }
  if (const auto wipe = attributes.wipeOnDisable) ProtectionInfo(core_.db).setWipeOnDisable(*wipe);
  const auto changes = changesOf(attributes, before);
  if (!core_.profile.update(changes)) {
    YUL_LOG(2) << owner_
               << ": Failed to change local user's capabilities from=" << Capabilities::type(before)
               << " to=" << Capabilities::type(after);
    return false;
  }
  transaction.commit();
  YUL_LOG(5) << owner_ << ": Applied" << attributes << " to the local user";

  // From here on the change is committed, so the UI and the other parts hear only of what was
  // really stored.
  data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  if (org) {
    const auto stored = OrgInfo::load(core_.db);
    core_.emitter.setUserName(stored.firstName, stored.lastName);
    owner_.chats->onOrgInfoUpdate(*org);
  }
  if (policies.changed()) kmxds::sendGlobalRecord(core_.ui, data::Policies::globalName, policies);
  return true;
}

// Runs inside the transaction of prv_store, which gives up everything when this returns false. The
// update is changed in place, so ChatProtection later sees the corrected one.
bool ProtectionPolicy::prv_storeOrgInfo(OrgInfo::Update& update, data::Policies& policies) {
  constexpr auto removeNeeded = OrgInfo::BusState::RemoveNeeded;
  // An entry that the organisation's own directory keeps isn't ours to remove from the server.
  if (update.busState == removeNeeded && OrgInfo::load(core_.db).activeSyncEnabled) {
    update.orgId = "";
    update.busState = OrgInfo::BusState::Synced;
  }
  if (!OrgInfo::update(core_.db, update)) {
    YUL_LOG(2) << owner_ << ": Failed to change local user's OrgInfo";
    return false;
  }
  const auto org = OrgInfo::load(core_.db);
  // Read from the stored record: the directory is off without an orgId, and also while an entry
  // still waits for its removal.
  policies.set(core_.db, "cloudDirectory", !org.orgId.empty() && org.busState != removeNeeded);
  // Only marks the request as due; applyAttributes has it made after the commit.
  core_.dueRequests.orgInfo.setDirty(true);
  return true;
}

void ProtectionPolicy::prv_onCapabilitiesChanged(std::uint32_t before) {
  const auto after = core_.profile->clientCapabilities;
  const auto notices = noticesOf(before, after);
  // Nothing visible changed, for example when only the automatic passphrase did, or the preference
  // while protection isn't allowed. Then no peer needs another look.
  if (notices.empty()) return;
  for (const auto notice : notices) {
    // Caught for each notice, so that one failure doesn't cost the user the next.
    try {
      core_.uiMessenger.recentUpdates->broadcast(
          {.type = data::RecentUpdate::Type::Protected, .protectedState = notice});
    } catch (const db_error& error) {
      YUL_LOG(3) << owner_
                 << ": Failed to add recent update for change to local user's capabilities from="
                 << Capabilities::type(before) << " to=" << Capabilities::type(after) << ": "
                 << error.what() << "; continuing anyway";
    }
  }
  try {
    // Relies on the order of the Notice values as well as on the preferred notice being last:
    // AllowedEnabled followed by PreferredEnabled gives true for both fields.
    owner_.chats->noteProtectionChanged({.allowed = bool((before ^ after) & allowedBit),
                                         .preferred = notices.back() >= Notice::PreferredEnabled});
  } catch (const db_error& error) {
    YUL_LOG(3) << owner_ << ": Could not set protectionChanged global: " << error.what()
               << "; continuing anyway";
  }

  std::vector<data::User> users;
  data::User::loadAll(core_.db, users);
  std::vector<data::EmittableUser> changed;
  for (auto& user : users) {
    // Done for every user, while the UI below is told only of those whose support differs between
    // the old and the new capabilities.
    prv_reconsider(user);
    const bool isSupported = data::User::isProtectionSupported(user, after);
    if (isSupported == data::User::isProtectionSupported(user, before)) continue;
    changed.emplace_back(user.uri()).isProtectionSupported = isSupported;
  }
  sendList(core_.ui, kmxds::ListMessage::listChange, kmxds::list::user, changed);
  // Covers protection becoming allowed while a perimeter exists; onItPolicy covers the opposite
  // order.
  if (after & ~before & allowedBit) recordEnterprisePerimeter();
}

// Whether chats with him are still protected, or are so again.
void ProtectionPolicy::prv_reconsider(data::User& user) {
  const auto goOn = [&](const char* failure, const char* when, const std::exception& error) {
    YUL_LOG(3) << owner_ << failure << user << when << error.what() << "; continuing anyway";
  };
  constexpr auto afterChange = " after local user's capabilities changed: ";
  try {
    user.checkProtectionKeys(core_.db, core_.profile);
  } catch (const db_error& error) {
    // Ends the work on this user alone; the caller's loop goes on with the next.
    return goOn(": Could not determine protection enabled state for ", afterChange, error);
  }
  if (user.changes & data::User::ProtectionChanged) {
    core_.users.process(user);
    try {
      // Keys go only when the peer himself lacks support. When just our side was switched off,
      // they stay.
      if (!user.protectionEnabled && !(user.capabilities & Capabilities::ProtectionSupported)) {
        owner_.chats->removeKeys(user);
      }
    } catch (const yul::crypto::crypto_error& error) {
      goOn(": Failed to delete keys for ", " who does not support protection: ", error);
    }
    // A separate try, so that chats are updated even if the keys couldn't be deleted.
    try {
      owner_.chats->updateChatProtection(user);
    } catch (const db_error& error) {
      goOn(": Failed to update protection of chats with ", afterChange, error);
    }
  }
  // Outside the condition above, since an exchange may be under way with a peer whose protection
  // state didn't change.
  if (!data::User::isProtectionSupported(user, core_.profile)) owner_.keyExchanges->retireAll(user);
}

void ProtectionPolicy::onItPolicy(Policy::type policy, bool value) {
  if (policy != Policy::EnterpriseExists) {
    YUL_LOG(4) << owner_ << ": Ignoring unknown QES IT policy=" << policy
               << " with value=" << int(value);
    return;
  }
  // Set first, because recordEnterprisePerimeter does nothing without it.
  perimeterExists_ = value;
  if (core_.profile->clientCapabilities & allowedBit) recordEnterprisePerimeter();
  // A perimeter that is reported gone wipes only if one was recorded while protection was allowed;
  // otherwise false has no further effect.
  if (!perimeterExists_ && ProtectionInfo(core_.db).enterpriseExisted()) {
    prv_wipe(
        "Protection was allowed while an enterprise perimeter existed, and now all enterprise "
        "perimeters have been deleted");
  }
}

// Keeps its database errors to itself, so that attributes already applied don't count as failed
// because of this record.
void ProtectionPolicy::recordEnterprisePerimeter() try {
  if (!perimeterExists_) return;
  YUL_LOG(5)
      << owner_
      << ": Remembering that at an enterprise perimeter existed while protection was allowed";
  ProtectionInfo(core_.db).setEnterpriseExisted();
} catch (const db_error& error) {
  YUL_LOG(3) << owner_
             << ": Failed to record that an enterprise perimeter existed while protection was "
                "allowed: "
             << error.what() << "; ignoring";
}

void ProtectionPolicy::prv_wipe(const char* why) {
  YUL_LOG(4) << owner_ << ": " << why << "; wiping all kmxcore data and shutting down";
  // The UI is told before the data goes. Both callers finish right after the wipe without touching
  // the store again.
  core_.ui.sendMessage(R"({"goAway":null})", "goAway", {});
  core_.profile.wipeData();
}

}  // namespace kmx::core
