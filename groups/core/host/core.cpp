/*
 * Passes events of the transport, the profile and the clock on to the parts of the groups engine.
 * The start-up work waits until the transport is connected and the profile validated, and
 * whichever comes second sets it off. Profile changes arrive as a bit mask; they update the user's
 * own contact or, when the registration id becomes 0, wipe the group data. The remaining methods
 * send messages to members and report errors to the server.
 */
#include "groups/core/host/core.h"

#include <algorithm>

#include "groups/common/profile.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/contacts/self_contact.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/conversations/message_expiry.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/group/group_manager.h"
#include "groups/core/group/group_versions.h"
#include "groups/core/members/membership_manager.h"
#include "groups/core/ui/global.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/appointments/upcoming_events.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/errors.h"
#include "groups/sync/relay/group_transport_messenger.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "groups/sync/relay/persisted_hvx_connection.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/member_requests.h"
#include "groups/sync/server/message_sender.h"
#include "groups/sync/server/persisted_proxy.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"

namespace kgx::core {

namespace {

constexpr char logName[] = "KGX::core::Core";
// Sixteen hours: 16 * 3600 * 1000.
constexpr std::uint64_t pingInterval = 57600000;  // milliseconds

}  // namespace

Core::Core(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

// The connections that are treated alike on connecting, on validation and on resuming.
std::array<database::PersistedConnection*, 4> Core::prv_senders() const {
  return {&core_.kgxd, &core_.kgxk, &core_.proxy, &core_.transfers};
}

void Core::onTransportConnected(bool connected) {
  // Set first, since initialising and resuming both look at it. The senders are told next, before
  // the steps below give them work.
  transportConnected_ = connected;
  for (auto* sender : prv_senders()) sender->setConnected(connected);
  prv_initialize();
  if (connected) core_.backup.restorer->repeatRecoveryStep1();
  retryToSendUnackedMessages();
  auto& requests = *core_.syncSender.memberRequests;
  connected ? requests.startMembersRequests() : requests.stopMembersRequests();
}

void Core::onTimeJumped() {
  core_.conversations.expiry->scheduleExpiryTimer();
  yul::guarded(logName, [&] { core_.calendar.upcoming->onTimeJumped(); });
  // Each sender is resumed in a guarded call of its own, not all of them in one.
  for (auto* sender : prv_senders()) yul::guarded(logName, [&] { sender->resumeSending(); });
}

void Core::onProfileValidated() {
  YUL_LOG(5) << logName << ": profile validated";
  profileValidated_ = true;
  // The senders are enabled before the start-up work, which sends version records and pings.
  for (auto* sender : prv_senders()) sender->enable();
  prv_initialize();
  retryToSendUnackedMessages();
}

// Called on both events, but does its work once. The flag is set at the end, so if a step throws,
// the next event begins again from the first.
void Core::prv_initialize() {
  if (initialised_) return;
  if (!transportConnected_ || !profileValidated_) {
    YUL_LOG(5) << logName << "::prv_initialize "
               << (transportConnected_ ? "waiting for profile validation"
                                       : "waiting for transport connection");
    return;
  }
  YUL_LOG(5) << logName << "::prv_initialize "
             << "transport connection established and profile validated";
  core_.membership.checkOutOfCoverageThreshold();  // before anything removes who was long unheard
  core_.groups.versions->updateKgxServiceVersion();
  core_.syncSender.sendPingMessages(pingInterval);
  initialised_ = true;
}

void Core::retryToSendUnackedMessages() {
  YUL_LOG(5) << logName << "::pro_retryToSendUnackedMessages";
  // Without a connection nothing is resumed; connecting calls this method again.
  if (!transportConnected_) return;
  core_.membership.checkOutOfCoverageThreshold();
  for (auto* sender : prv_senders()) yul::guarded(logName, [&] { sender->resumeSending(); });
}

void Core::processProfileUpdates(std::uint32_t changes) {
  const Profile& profile = core_.profile;
  // Comes before the checks of the registration id, which may end the method early.
  if (changes & ProfileChange::Validated) onProfileValidated();
  YUL_LOG(6) << logName << "::pro_processProfileUpdates:"
             << " changes=" << changes << " registrationId=" << profile.registrationId
             << " guid=" << profile.guid << " userName=" << profile.displayName
             << " message=" << profile.personalMessage.size() << " bytes"
             << " avatarFile=" << profile.avatarLocation << " avatarHash=" << profile.avatarHash
             << " setupState=" << profile.setupState << " protectedMessageExpiry="
             << (profile.protectedMessageExpiry ? std::to_string(*profile.protectedMessageExpiry)
                                                : "N/A")
             << " blocked=" << profile.blocked;
  if (changes & ProfileChange::SetupState) prv_onSetupStateChanged();

  // Three cases: an id that has just become 0 erases everything, one that was 0 already ends the
  // method, and with any other id the changes go on to the self contact.
  if (changes & ProfileChange::RegistrationId) {
    YUL_LOG(5) << logName << ": registrationId changed to " << profile.registrationId;
    if (!profile.registrationId) return eraseAllGroupsData();
  } else if (!profile.registrationId) {
    YUL_LOG(5) << logName << ": setup not complete registrationId=" << 0;
    return;
  }
  prv_updateSelf(changes);
}

void Core::prv_onSetupStateChanged() {
  const bool ready = core_.profile.isReady();
  YUL_LOG(5) << logName << ": setupState changed to " << core_.profile.setupState;
  core_.globals.updateServiceReady();
  // The user interface hears of the state whether ready or not, while recovery starts only when
  // ready.
  core_.ui.sendList(ListKind::listChange, data::Global{"serviceReady", {{"uri", ready}}});
  if (ready) core_.backup.restorer->startRecoveryStep1();
}

void Core::prv_updateSelf(std::uint32_t changes) {
  // Done before the self contact is looked up, so the lookup already sees the effect of a new id.
  if (changes & ProfileChange::RegistrationId)
    core_.contacts.self->updateMyProfile(ProfileChange::RegistrationId);
  if (!core_.contacts.self->getSelfContact()) {
    YUL_LOG(2) << logName << ": could not find self-contact";
    return;
  }
  for (const auto& [change, name] : {std::pair(ProfileChange::DisplayName, "display name"),
                                     std::pair(ProfileChange::PersonalMessage, "personal message"),
                                     std::pair(ProfileChange::Avatar, "avatar")}) {
    if (!(changes & change)) continue;
    YUL_LOG(6) << logName << ": " << name << " changed";
    core_.contacts.self->updateMyProfile(change);
  }
  if (changes & ProfileChange::ProtectedMessageExpiry) {
    YUL_LOG(6) << logName << ": protected message expiry changed";
    core_.conversations.expiry->updateProtectedExpiry();
  }
  // Not reached without a self contact, so the stored settings then stay as they were.
  core_.db.storeProfileSettings(core_.profile);
}

void Core::eraseAllGroupsData() {
  YUL_LOG(4) << logName << "::eraseAllGroupsData - re-starting database and cleaning up";
  core_.pictures.files->deleteAllPictureFiles();
  core_.groups.icons->deleteAllGroupAvatars();
  core_.contacts.createAvatarDirectory();
  // Read before the database is erased, because the groups still have to be cleared from the user
  // interface. The unseen updates are published after the restart, so that they reflect the new
  // state.
  std::vector<data::Group> groups;
  core_.db.readGroups(groups);
  for (const auto& group : groups) core_.groups.leaving->clearGroupFromUi(group);
  core_.db.eraseAndRestartDatabase();
  core_.globals.publishUnseenUpdates();
}

void Core::sendEmptyGroupList() { core_.ui.sendEmptyList(data::Group::listType); }

void Core::sendToGroupMembers(const data::Group& group, const utils::PinSet& members,
                              const msg::kgxd::OutgoingKgxdMessage& message,
                              const hvx::SendOptions& sendOptions) {
  // The message goes to the members that the check returns, which need not be all of those passed
  // in.
  core_.transport.sendGroupSyncMessage(core_.inactiveMembers.checkMembers(group, members), message,
                                       sendOptions);
}

void Core::sendKickMessage(std::uint32_t groupId, const Pin& member) try {
  auto queue = core_.syncSender.createSyncQueue(groupId);
  // Queues the member's bare key instead of a record, with that member as the destination; no one
  // else is added here. If processing fails, the caller learns nothing of it, as the error is just
  // logged.
  queue.addKey(tables::groupMembers, member.text());
  queue.addDestination(member);
  queue.process();
} catch (const sync::exception&) {
  YUL_LOG(2) << logName << "::pro_sendKickMessage Cannot process record";
}

void Core::hvxErrorNotification(yul::hvx::DeliveryInfo::Error::type error) {
  YUL_LOG(6) << logName << "::pro_hvxErrorNotification " << error;
  // Errors are compared by their printed text with the configured list; one that isn't listed is
  // logged and goes no further.
  if (!std::ranges::count(options.reportedHvxErrors, yul::string::printed(error))) return;
  YUL_LOG(5) << logName << " notify kmxcore";
  core_.server.sendHvxError(error);
}

}  // namespace kgx::core
