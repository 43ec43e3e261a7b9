/*
 * Applies what the user changes in his profile, in his statuses and in his organisation names, and
 * passes it on. Requests are reduced to the values that really differ, these are stored, and only
 * after that are the UI, the contacts, the recent updates, the server and the SDK told. Contacts
 * receive a whole profile rather than a difference, which is why notifications start from the same
 * helper. Unreachable addresses or a missing feedId don't undo a stored change.
 */
#include "ui_service/ui_messenger/account/profile_requests.h"

#include "channels/age/age_manager.h"
#include "messaging/hvx_messenger/account/server_profile.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/protection/chat_protection.h"
#include "messaging/updaters/updaters.h"
#include "ports/analytics/emitter.h"
#include "ports/device/sdk_receiver.h"
#include "ports/ui/transaction.h"
#include "protocol/packet.h"
#include "runtime/text/utf.h"
#include "security/crypto_error.h"
#include "services/profile_service/bus_client.h"
#include "store/master_db.h"
#include "store/people/emittable_user.h"
#include "store/people/text_limits.h"
#include "store/profile/server_requests_state.h"
#include "store/profile/settings.h"
#include "store/profile/status.h"
#include "store/query.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"
#include "ui_service/ui_messenger/elements.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {

using data::Profile;
using Addresses = ProfileBroadcast::Addresses;
using Source = yul::yul_im::NotificationSource;
using Update = data::RecentUpdate::Type;

namespace {

// Contacts clear what a notification leaves out, so each has all that they are shown.
ProfileBroadcast::Profile shownOf(const HvxMessenger& messenger) {
  // A pcid belongs to one message and the application that set it, so it is cleared here; callers
  // fill it in again for the change it came with.
  auto shown = messenger.profileBroadcast->ownProfile();
  shown.pcid.reset();
  return shown;
}

// What of the wanted values differs from the profile, once they are cut and cleaned.
Profile::Changes differences(const Profile& profile, const ProfileRequests::Changes& wanted) {
  Profile::Changes changes;
  // The cleaned name is compared, so a name that differs only in what the cleaning takes away is
  // no change and isn't sent to anyone.
  if (wanted.displayName &&
      data::cleanDisplayName(*wanted.displayName, profile.pin()) != profile->displayName) {
    changes.setDisplayName(*wanted.displayName, profile.pin());
    changes.isDisplayNameSynced = data::ServerValueState::NotSynced;
  }
  // An unset address counts as empty, so clearing one that was never set changes nothing.
  if (wanted.email && *wanted.email != profile->email.value_or("")) changes.email = wanted.email;
  // A copy, since it is cut to the limit before the comparison. A long text whose kept part equals
  // the stored message is therefore no change. An empty text clears the message and carries no
  // pcid.
  if (auto text = wanted.personalMessage) {
    yul::string::utf8::truncate(*text, data::maxPersonalMessage);
    if (*text != profile->personalMessage) {
      changes.setPersonalMessage(*text, text->empty() ? std::nullopt : wanted.pcid, data::now());
      changes.isPersonalMessageSynced = data::ServerValueState::NotSynced;
    }
  }
  // An absent wish never equals a bool, so this holds only when a value was sent and it differs:
  // wanted true with stored false compares true with !false.
  if (wanted.showLocationTimezone == !profile->showLocationTimezone) {
    changes.showLocationTimezone = wanted.showLocationTimezone;
    // Both keep their values, but the same changes are later given to emitProfileChange, so they
    // travel along with the switch.
    changes.location = profile->location;
    changes.timezone = profile->timezone;
  }
  return changes;
}

}  // namespace

void ProfileRequests::profileChange(const UiRequest& request) {
  const auto& body = request.body;
  // The result isn't looked at: the members below are handled even if these values couldn't be
  // stored. Absent members stay empty and leave their values alone.
  update({.displayName = body.getOptionalString("displayName"),
          .email = body.getOptionalString("emailAddress"),
          .personalMessage = body.getOptionalString("personalMessage"),
          .showLocationTimezone = body.getOptionalBool("showLocationTimezone")});

  if (const auto node = body.find("dateOfBirth")) {
    // The date is accepted as a number or as a string holding one.
    const auto date = node->asValue();
    core_.age.setDateOfBirth(date.kind() == yul::json::parser::Kind::String
                                 ? date.asFromString<std::int64_t>()
                                 : date.as<std::int64_t>());
  }
  // Absent and empty come out alike, so an empty location, timezone or locale can't clear what is
  // known.
  const auto textOf = [&](const char* key) { return body.getOptionalString(key).value_or(""); };
  if (const auto country = textOf("location"); !country.empty()) {
    core_.locationUpdater.onLocationChanged(country);
  }
  if (const auto zone = textOf("timezone"); !zone.empty()) {
    core_.timeZoneUpdater.onTimeZoneChanged(zone);
  }
  if (const auto locale = textOf("locale"); !locale.empty()) {
    core_.localeUpdater.onLocaleChanged(locale);
  }
  if (const auto org = body.find("org")) prv_changeOrgNames(org->asObject());
}

void ProfileRequests::prv_changeOrgNames(const data::JsonReader& org) try {
  data::OrgInfo::Update names{.busState = data::OrgInfo::BusState::SetNeeded};
  names.setFirstName(org.get("firstName").asString());
  names.setLastName(org.get("lastName").asString());
  // The early return below leaves before the commit. Chats, bus and emitter are told after it, so
  // they don't hear of names that weren't stored.
  db::Transaction transaction(core_.db);
  if (!data::OrgInfo::update(core_.db, names)) {
    YUL_LOG(2) << owner_ << ": Failed to update OrgInfo for profileChange";
    return;
  }
  core_.dueRequests.orgInfo.setDirty(true);
  transaction.commit();
  core_.protection.chats->onOrgInfoUpdate(names);
  core_.bus.doOrgInfoRequests();
  core_.emitter.setUserName(*names.firstName, *names.lastName);
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Failed to update OrgInfo for profileChange: " << error.what();
}

bool ProfileRequests::update(const Changes& wanted) {
  auto& profile = core_.profile;
  const auto changes = differences(profile, wanted);
  const auto &name = changes.displayName, &message = changes.personalMessage;
  // Nothing to change counts as success; false is kept for a profile that couldn't be stored.
  if (!name && !message && !changes.email && !changes.showLocationTimezone) return true;
  // Copied before the update replaces it, as the recent update shows the old name beside the new.
  const auto oldName = profile->displayName;
  if (!profile.update(changes)) return false;
  data::EmittableUser::emitProfileChange(core_.ui, profile, changes);

  Addresses contacts;
  // A failure is only logged: the profile is stored by now, and the recent updates, the server and
  // the SDK still have to follow.
  if (!data::Contact::loadAddresses(core_.db, contacts)) {
    YUL_LOG(4) << owner_
               << ": Could not load contact addresses; unable to send profile updates for the user";
  }
  const auto& broadcast = *core_.hvxMessenger.profileBroadcast;
  if (name) {
    const auto feedId = prv_makeFeedId("dn:", "display name");
    broadcast.sendChangeInfo(contacts, feedId);
    owner_.recentUpdates->broadcast(
        {.type = Update::DisplayName, .oldData = oldName, .newData = name, .feedId = feedId});
  }
  if (message || changes.showLocationTimezone) {
    // A cleared message is present but empty. Contacts are still notified so that they clear it
    // too, but it gets no feedId and no recent update. The same goes for a change of
    // showLocationTimezone alone.
    const bool isNews = message && !message->empty();
    auto shown = shownOf(core_.hvxMessenger);
    if (isNews) {
      shown.pcid = wanted.pcid;
      shown.feedId = prv_makeFeedId("pm:", "personal message");
    }
    broadcast.makeProfileNotification(contacts, Source::User, shown);
    if (isNews) {
      owner_.recentUpdates->broadcast({.type = Update::PersonalMessage,
                                       .newData = message,
                                       .pcid = shown.pcid,
                                       .feedId = shown.feedId});
    }
  }

  // Before the setup has succeeded no update request is sent for the change.
  if (profile.setupState() == data::SyncState::Success) {
    core_.hvxMessenger.serverProfile->sendUserProfileUpdateRequest();
  } else {
    YUL_LOG(5) << owner_
               << ": Not triggering UserProfileUpdateRequest on profile change during KMX Setup";
  }
  if (name || message) core_.sdk.profileChanged(name, message, std::nullopt, std::nullopt);
  return true;
}

// The text enters the feeds as a personal message, and the true one follows at once.
void ProfileRequests::personalMessageBroadcast(const UiRequest& request) {
  // The text is put into this copy alone and never into the stored profile, so the second
  // notification can restore what contacts see.
  auto news = shownOf(core_.hvxMessenger);
  news.personalMessage = request.body.get("text").asString();
  Addresses contacts;
  // Unlike in update, nothing has been stored yet, so without addresses the whole broadcast is
  // given up.
  if (!data::Contact::loadAddresses(core_.db, contacts)) {
    YUL_LOG(2) << owner_
               << ": Could not load contact addresses; unable to send personal message broadcast";
    return;
  }
  if (contacts.empty()) {
    YUL_LOG(5) << owner_ << ": No contacts to send personal message broadcast to";
    return;
  }
  yul::string::utf8::truncate(news.personalMessage, data::maxPersonalMessage);
  news.feedId = prv_makeFeedId("pm:", "personal message");

  const auto& broadcast = *core_.hvxMessenger.profileBroadcast;
  broadcast.makeProfileNotification(contacts, Source::User, news);
  owner_.recentUpdates->broadcast(
      {.type = Update::PersonalMessage, .newData = news.personalMessage, .feedId = news.feedId});
  // Has to come after the one above, or contacts would keep the broadcast text as his message. It
  // has no feedId from here and its source is Client, not User.
  broadcast.makeProfileNotification(contacts, Source::Client, shownOf(core_.hvxMessenger));
}

std::optional<std::string> ProfileRequests::prv_makeFeedId(const char* prefix,
                                                           const char* what) const try {
  // The prefix tells the kinds apart, "dn:" for names and "pm:" for messages. If no random text
  // can be made, the caller goes on without a feedId.
  return prefix + data::randomText(core_.crypto, 8);
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(5) << owner_ << ": Unable to generate feedId for " << what << " update: " << error.what();
  return std::nullopt;
}

bool ProfileRequests::setProfileStatusMessageId(std::int64_t statusId,
                                                std::optional<std::int64_t> pcid) {
  Profile::Changes changes;
  changes.statusId = statusId;
  // Stored first: the published value, the UI and the contacts are to show the new status, and a
  // failure leaves them all untouched.
  if (!core_.profile.update(changes)) return false;
  owner_.globals->publish("statusMessageId");
  data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  prv_sendProfileToPeers(pcid);
  return true;
}

bool ProfileRequests::changeStatus(const data::JsonReader& element) try {
  const auto id = element.get("id").asInt64();
  if (!data::Status::applyChange({core_.db}, element)) return false;
  // The profile's statusId stays the same when its status is edited, so the profile must be
  // refreshed before it is shown. The changes below are only emitted, not stored, to make the UI
  // take it up. Edits to a status not in use end without telling contacts.
  if (core_.profile->statusId == id) {
    core_.profile.refreshStatus();
    Profile::Changes changes;
    changes.statusId = id;
    data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
    prv_sendProfileToPeers(std::nullopt);
  }
  return true;
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to set profile status: " << error.what();
  return false;
}

// No transaction: what contacts were told of the default status can't be taken back.
bool ProfileRequests::removeStatus(const data::JsonReader& element) try {
  const auto id = element.get("id").asInt64();
  // A status not in use goes straight to the removal. For the one in use, a read-only status is
  // refused before anything is sent, and otherwise the default must take its place first, so that
  // the profile doesn't point to a removed status. If the removal then fails, the default stays in
  // use.
  if (core_.profile->statusId == id &&
      (data::Status(core_.db, id).isReadOnly ||
       !setProfileStatusMessageId(data::Status::loadDefault(core_.db).id))) {
    return false;
  }
  return data::Status::remove({core_.db}, element);
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to remove profile status: " << error.what();
  return false;
}

void ProfileRequests::prv_sendProfileToPeers(std::optional<std::int64_t> pcid) {
  Addresses contacts;
  // Without addresses the SDK is still told of the status below.
  if (!data::Contact::loadAddresses(core_.db, contacts)) {
    YUL_LOG(4) << owner_
               << ": Could not load contact addresses; unable to send profile updates to peers";
  }
  auto shown = shownOf(core_.hvxMessenger);
  shown.pcid = pcid;
  core_.hvxMessenger.profileBroadcast->makeProfileNotification(contacts, Source::User, shown);
  core_.sdk.profileChanged(std::nullopt, std::nullopt, shown.status, shown.isBusy);
}

}  // namespace kmx::core
