/*
 * Sends contacts what the local user shows of himself: profile, name, avatar, music, applications
 * and capabilities. A profile is taken from ownProfile, turned into a notification by
 * makeProfileNotification and, if the user himself changed it, remembered in changes_ under the id
 * of the sent packet. Delivery reports go to changes_ too, and repeatChanges later sends the
 * current profile to contacts who missed something. Presence requests are answered with the same
 * two messages that a repeat uses.
 */
#include "messaging/hvx_messenger/presence/profile_broadcast.h"

#include <set>

#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/presence/notice.h"
#include "messaging/updaters/media_updater.h"
#include "ports/analytics/counter.h"
#include "ports/device/country.h"
#include "protocol/account/platform_control.h"
#include "protocol/account/registration.h"
#include "protocol/contacts/app_box.h"
#include "runtime/log/log.h"
#include "runtime/text/base64.h"
#include "runtime/text/printed.h"
#include "store/apps/app.h"
#include "store/messages/news/recent_update.h"
#include "store/people/blocking.h"
#include "store/people/emittable_user.h"
#include "store/query.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using Type = NotificationDataBlob::Type;
using PlatformState = PlatformNotification::PlatformState;
using data::ProfileApp;

std::int32_t platformOf(const data::Profile& profile) {
  return static_cast<std::int32_t>(profile.platformVersion());
}

constexpr std::size_t maxMessagesWithQuestion = 4;  // in the packet that asks for presence

}  // namespace

// The form of the ppid is the caller's choice: makeProfileNotification passes it as stored,
// sendPlatformNotification decoded from base64. A missing pcid is sent as 0.
std::unique_ptr<PluginInfo> pluginInfoOf(const ProfileApp& app, std::optional<std::string> ppid,
                                         std::optional<std::int32_t> platformVersion) {
  return std::make_unique<PluginInfo>(app.pcid.value_or(0), app.appInstanceId, app.vendmereId,
                                      app.appVersion, app.name, app.vendor, std::move(ppid),
                                      app.packageId, std::nullopt, platformVersion);
}

ProfileBroadcast::Profile ProfileBroadcast::ownProfile() const {
  const auto& profile = core_.profile;
  Profile shown{.personalMessage = profile->personalMessage,
                .pcid = profile->personalMessageAppId,
                .status = profile.currentStatus(),
                .isBusy = profile.isBusy(),
                .vanityPin = profile->vanityPin};
  // Leaving these two out does more than keep them private from now on: a receiver takes their
  // absence in a status as a change and drops what he had stored.
  if (profile->showLocationTimezone) {
    shown.countryCode = profile->location;
    shown.timezone = profile->timezone;
  }
  return shown;
}

void ProfileBroadcast::broadcastProfileUpdate(Source source) const {
  Addresses all;
  // A failed load and an empty list are kept apart: the first is logged, the second simply leaves
  // nobody to tell.
  if (!data::Contact::loadAddresses(core_.db, all)) {
    YUL_LOG(3) << owner_
               << ": Failed to load all contact addresses; cannot broadcast profile update; will "
                  "not retry";
  } else if (!all.empty()) {
    YUL_LOG(5) << owner_ << ": Broadcasting profile update to " << all.size() << " contacts";
    makeProfileNotification(all, source, ownProfile());
  }
}

// They travel with every packet, so any will do.
void ProfileBroadcast::broadcastCapabilities() const {
  constexpr auto later =
      "; will not retry, but capabilities will be propagated naturally via other messaging";
  Addresses all;
  if (!data::Contact::loadAddresses(core_.db, all)) {
    YUL_LOG(3) << owner_ << ": Failed to load all contact addresses; cannot broadcast capabilities"
               << later;
    return;
  }
  if (all.empty()) return;
  YUL_LOG(5) << owner_ << ": Broadcasting capabilities change to " << all.size() << " contacts";
  const ChangeInfoBlob empty(core_.profile.pin().text(), {}, {}, {}, {}, {}, {}, {}, nullptr);
  // Needn't be reliable, as the message itself has no content and a lost one is made up for by the
  // next packet.
  if (!core_.sender.send(empty, all, {.reliable = false})) {
    YUL_LOG(3) << owner_
               << ": Failed to send empty ChangeInfoBlob packet with piggybacked PacketInfo "
                  "containing capabilities"
               << later;
  }
}

void ProfileBroadcast::sendMediaUpdate(const std::optional<Media>& media) {
  Addresses listeners;
  if (!data::Contact::loadAddresses(core_.db, listeners, true)) {
    YUL_LOG(3) << owner_ << ": Could not send Media update";
    return;
  }
  Notice notice(core_, media ? Type::NowPlaying : Type::NowNotPlaying, NotificationSource::User);
  if (media) {
    // The track travels in the field for the personal message, as "Track - Artist". Receivers tell
    // the two apart by the notification's type.
    notice->personalMessage = media->track + " - " + media->artist;
    // Receivers read this as milliseconds and clear the track when it has passed.
    notice->soundTrackDuration = media->duration.count();
  }
  // When playing has stopped, the notice has no text, and the empty string clears the user's own
  // display. This happens even if there are no listeners, but not if loading them failed.
  const data::Profile::Changes changes{{.nowPlayingMessage = notice->personalMessage.value_or("")}};
  if (core_.profile.update(changes)) {
    data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  }
  if (notice.send(listeners)) core_.counter.nowPlayingSent();
}

void ProfileBroadcast::makeProfileNotification(const Addresses& to, Source source,
                                               const Profile& shown) const {
  // The busy flag wins over the text: "Available" with the flag set is sent as Busy. Without the
  // flag, "Available" gives Available and a text such as "Lunch" gives CustomizedAvailable, which
  // receivers treat as not busy.
  const auto type = shown.isBusy || shown.status == "Busy" ? Type::Busy
                    : shown.status == "Available"          ? Type::Available
                                                           : Type::CustomizedAvailable;
  Notice notice(core_, type, source);
  notice->personalMessage = shown.personalMessage;
  notice->statusDescription = shown.status;
  notice->timezone = shown.timezone;
  notice->countryCode = shown.countryCode;
  // Receivers turn to this when a message has no countryCode. Both are derived from the same
  // value, so they can't contradict each other.
  notice->qsosLocation = country::getLocation(shown.countryCode);
  notice->vanityPin = shown.vanityPin;
  notice->feedId = shown.feedId;
  // The application is an extra. If it can't be loaded, the status still goes out, without
  // PluginInfo.
  try {
    if (shown.pcid) {
      const ProfileApp app(core_.db, *shown.pcid);
      notice->pluginInfo = pluginInfoOf(app, app.ppid, platformOf(core_.profile));
    }
  } catch (const yul::db::db_error& error) {
    YUL_LOG(3) << owner_ << ": Can't load ProfileApp for pcid=" << *shown.pcid
               << "; omitting PluginInfo from NotificationDataBlob: " << error.what();
  }
  const auto sent = notice.send(to);
  if (!sent) return;
  core_.counter.notificationSent();
  // Only the user's own changes are worth repeating; answers sent as Client are not recorded. The
  // id ties later delivery reports to these addresses.
  if (source == NotificationSource::User) changes_.add(sent.id, {to, {}});
}

void ProfileBroadcast::repeatChanges() const {
  // A set, so that a contact who missed three changes gets one message. That suffices, because the
  // profile is sent as it is now and not as it was at each change.
  std::set<std::string> missed;
  for (const auto& change : changes_.take()) {
    for (const auto& address : change.to) missed.insert(address.pin);
  }
  Addresses contacts;
  if (missed.empty() || !data::Contact::loadAddresses(core_.db, contacts)) return;
  // Starting from the present contacts drops those who were removed in the meantime. With A and B
  // missed and B and C as contacts, only B is left.
  std::erase_if(contacts, [&](const auto& address) { return !missed.contains(address.pin); });
  // Sent as User, so a repeat is recorded like the change itself and can be repeated in turn.
  if (!contacts.empty()) prv_sendPresence(contacts, NotificationSource::User);
}

void ProfileBroadcast::sendChangeInfo(const Addresses& to,
                                      const std::optional<std::string>& feedId) const {
  // Only the PIN, the display name and the feed id are filled.
  const ChangeInfoBlob message(core_.profile.pin().text(), core_.profile->displayName, {}, {}, {},
                               {}, {}, feedId, nullptr);
  if (core_.sender.send(message, to)) core_.counter.notificationSent();
}

void ProfileBroadcast::sendAvatarNotification(const Addresses& to) const {
  const auto& hash = core_.profile->avatarHash;
  Notice notice(core_, Type::Avatar, NotificationSource::Client);
  // Only the hash is sent, not the picture. Without an avatar the flag None goes out alone, which
  // sets this apart from a notice that has a hash.
  notice->displayImageFlag = hash.empty() ? DisplayImageFlag::None : DisplayImageFlag::Avatar;
  if (!hash.empty()) notice->displayImageHash = hash;
  if (notice.send(to)) core_.counter.notificationSent();
}

void ProfileBroadcast::sendNewContactNotifications(
    const std::vector<data::Contact>& contacts) const {
  Addresses to;
  data::succeeds(yul::string::printed(owner_), ": Can't agree on keys with new contacts: ", [&] {
    // Contacts of old accounts have no keys, and thousands of writes of their own take a minute.
    db::Transaction transaction(core_.db);
    for (const auto& contact : contacts) {
      // Without a PIN there is no address to send to. Such contacts are left out of everything
      // below.
      if (!contact.user.pin) continue;
      to.push_back(contact.user.address());
      // Contacts who already have a key are still added to the list above, as they too are asked
      // for their presence.
      if (contact.encryptedEncryptionKey.empty())
        owner_.contactKeys->sendContactKeyExchange(contact);
    }
    transaction.commit();
  });
  if (to.empty()) return;
  // A receiver with this code answers in receiveServiceRequest with his profile and his name.
  core_.sender.send(ServiceRequest(ServiceRequest::RequestCode::PresenceRequest, nullptr), to);

  std::vector<ProfileApp> apps;
  if (!ProfileApp::loadAll(core_.db, {}, apps)) {
    YUL_LOG(2) << owner_
               << ": Unable to send PlatformNotification for new contacts; could not load "
                  "ProfileApps";
    // The presence request is already on its way, so only the list of applications is lost.
    return;
  }
  sendPlatformNotification(apps, to,
                           PlatformState::RequestPluginState | PlatformState::RefreshPluginState,
                           core_.profile->ecoId, false);
}

void ProfileBroadcast::sendPlatformNotification(const std::vector<ProfileApp>& apps,
                                                const Addresses& to, std::uint32_t state,
                                                const std::optional<std::string>& ecoId,
                                                bool removed) const try {
  namespace base64 = yul::string::base64;
  List<PluginState> entries;
  for (const auto& app : apps) {
    std::string ppid;
    // This message takes the decoded ppid, unlike the status notification. An application whose
    // ppid can't be decoded is left out, and the others are still sent.
    if (!base64::decode(base64::standard, ppid, app.ppid.value_or(""))) {
      YUL_LOG(2) << owner_ << ": Unable to decode ppid for app with pcid=" << app.pcid.value_or(0)
                 << "; omitting from PlatformNotification";
      continue;
    }
    // The flag holds for the whole list, so installed and removed applications need separate
    // calls.
    entries.push_back(std::make_unique<PluginState>(
        removed ? PluginState::State::Notinstalled : PluginState::State::Installed,
        pluginInfoOf(app, ppid, platformOf(core_.profile))));
  }
  core_.sender.send(
      PlatformNotification(static_cast<std::int32_t>(state), std::move(entries), ecoId), to);
} catch (const invalid_message& error) {
  YUL_LOG(2) << owner_ << ": Can't send YUL_IM PlatformNotification: " << error.what();
}

void ProfileBroadcast::sendProfileApps(const RecipientAddress& to, std::uint32_t flags) const {
  std::vector<ProfileApp> apps;
  if (!ProfileApp::loadAll(core_.db, {}, apps)) {
    YUL_LOG(2) << owner_ << ": Can't load ProfileApps to send to contact " << to << "; skipped";
    return;
  }
  YUL_LOG(5) << owner_ << ": Sending ProfileApps list to " << to;
  // The caller's flags are added to RefreshPluginState and can't replace it.
  sendPlatformNotification(apps, {to}, flags | PlatformState::RefreshPluginState,
                           core_.profile->ecoId, false);
}

// Presence is told to whoever asks and isn't blocked: a new contact may ask before this list has
// him, and one with a new device before his PIN is known here.
void ProfileBroadcast::receiveServiceRequest(const EnvelopeIn& envelope,
                                             const ServiceRequest& message,
                                             const data::Pin& from) try {
  using Code = ServiceRequest::RequestCode;
  const auto& profile = core_.profile;
  const auto code = message.requestCode;
  // Leaving here guarantees that registrationId is set when it is dereferenced at the end.
  if (code == Code::PasswordRequest && !profile->registrationId) {
    YUL_LOG(4) << owner_ << ": Received ServiceRequest requestCode=" << code << " from " << from
               << " when profile has no registrationId; ignoring";
    return;
  }
  // Answered before getSenderUser is called, so a sender who can't be looked up has his answer by
  // then.
  if (code == Code::PresenceRequest) {
    // Whoever asks needs one answer, which is two packets.
    if (envelope.messages <= maxMessagesWithQuestion &&
        !data::UserBlockedItem::isRefused(core_.db, from)) {
      // As Client, the answer isn't recorded for repeating and makes no recent update at the
      // receiver.
      prv_sendPresence({RecipientAddress(from.text())}, NotificationSource::Client);
    }
  } else if (code != Code::PasswordRequest) {
    YUL_LOG(3) << owner_ << ": Can't process ServiceRequest from " << from
               << "; requestCode=" << code << " not supported";
  }
  // The lookup stands first so that it runs for every code that gets this far, not just for
  // PasswordRequest. The password goes to contacts only; anyone else who asks gets no reply.
  if (owner_.getSenderUser(from, envelope)->isContact() && code == Code::PasswordRequest) {
    core_.sender.send(RegistrationInfo(profile->registrationPassword, *profile->registrationId, {}),
                      RecipientAddress(from.text()));
  }
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_
             << ": Failed to update user when processing ServiceRequest: " << error.what();
}

// With the ids that name and personal message have in the feed, by which they can be liked.
void ProfileBroadcast::prv_sendPresence(const Addresses& to, Source source) const {
  using data::RecentUpdate;
  const auto feedId = [&](RecentUpdate::Type::type type, const std::string& text) {
    std::optional<std::string> id;
    // An empty text isn't looked up. If the search fails, the id stays absent and the presence is
    // sent without it.
    if (!text.empty()) data::succeeds([&] { id = RecentUpdate::findFeedId(core_.db, type, text); });
    return id;
  };
  auto shown = ownProfile();
  shown.feedId = feedId(RecentUpdate::Type::PersonalMessage, shown.personalMessage);
  // Message and name are separate entries in the feed, so each packet carries its own id.
  makeProfileNotification(to, source, shown);
  sendChangeInfo(to, feedId(RecentUpdate::Type::DisplayName, core_.profile->displayName));
}

}  // namespace kmx::core
