/*
 * Sorts what a contact's device notifies by type. Typing goes to the conversations and from there,
 * if not taken, to the channel chats; shared locations, app boxes and avatars go to their own
 * handlers; the rest is compared with the stored contact. Only differences are written, in one
 * transaction, and the UI, the recent updates and the SDK hear of them after the commit. Status
 * from someone who isn't a contact yet is kept with the invitation instead.
 */
#include "channels/messenger/chats/channel_chats.h"
#include "messaging/conversations/texts/typing.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/presence/contact_avatars.h"
#include "messaging/hvx_messenger/presence/contact_news.h"
#include "messaging/hvx_messenger/presence/now_playing.h"
#include "messaging/hvx_messenger/presence/shared_locations.h"
#include "messaging/users/user_manager.h"
#include "ports/analytics/counter.h"
#include "ports/device/country.h"
#include "ports/device/sdk_receiver.h"
#include "ports/relay/not_delivered.h"
#include "protocol/contacts/notifications.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "store/master_db.h"
#include "store/people/emittable_user.h"
#include "store/people/invitation.h"
#include "store/people/text_limits.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"

namespace kmx::core {
namespace {

using data::Contact;
using yul::yul_im::NotificationDataBlob;
using Type = NotificationDataBlob::Type;

bool isTyping(Type::type type) { return type == Type::Typing || type == Type::NotTyping; }
bool isMusic(Type::type type) { return type == Type::NowPlaying || type == Type::NowNotPlaying; }

// None for the types that are no status.
std::optional<bool> isBusy(Type::type type) {
  // Callers also use the result as a test for status types. An optional that holds false still
  // counts as true in a condition, so "if (isBusy(type))" is entered for Available as well as for
  // Busy.
  if (type == Type::Unavailable || type == Type::Busy) return true;
  if (type == Type::Available || type == Type::CustomizedAvailable) return false;
  return std::nullopt;
}

std::optional<std::int64_t> pcidOf(const NotificationDataBlob& message) {
  return message.pluginInfo ? std::optional(message.pluginInfo->pcid) : std::nullopt;
}

std::string cut(std::string text, std::size_t characters) {
  // Texts are cut before they are compared as well as before they are stored. Compared at full
  // length, an overlong text would differ from its stored, shortened form each time it arrived.
  yul::string::utf8::truncate(text, characters);
  return text;
}

// What the notification says that isn't stored yet. A status is whole: what it lacks is gone.
Contact::Changes differences(const NotificationDataBlob& message, Contact& contact) {
  Contact::Changes changes{data::ContactWithPin(contact.user)};
  const auto& known = contact.user.details;
  // In music notifications personalMessage holds the track, which NowPlaying::receive stores
  // elsewhere. Without this test the track would overwrite the contact's own message.
  if (message.personalMessage && !isMusic(message.type)) {
    if (auto text = cut(*message.personalMessage, data::maxPersonalMessage);
        text != known.personalMessage) {
      changes.personalMessage = std::move(text);
      changes.personalMessagePcid = pcidOf(message);
      changes.personalMessageTimestamp = data::now();
    }
  }

  // A missing description or a type that is no status falls back to the stored value, so it can't
  // look like a change.
  const auto status = cut(message.statusDescription.value_or(known.currentStatus), data::maxStatus);
  const bool busy = isBusy(message.type).value_or(known.isBusy);
  if (status != known.currentStatus || busy != known.isBusy) {
    // Both are set even if only one differs. With "Available" and not busy stored, a Busy
    // notification without a description yields "Available" and busy.
    changes.currentStatus = status;
    changes.isStatusBusy = busy;
  }

  if (isBusy(message.type)) {
    // Unlike the description, a missing timezone isn't replaced by the known one: it is copied as
    // absent, differs from a stored one, and so clears it. For the country, qsosLocation is tried
    // before it counts as absent.
    changes.location =
        message.countryCode ? message.countryCode : country::getCountryCode(message.qsosLocation);
    changes.timezone = message.timezone;
    changes.setsLocationAndTimezone =
        changes.location != known.location || changes.timezone != known.timezone;
  }

  if (message.type == Type::SwiltOff && message.swiltOffExpiry) {
    // The message gives a length of time, not a moment. It travels as a signed number but is read
    // as unsigned, since senders may put up to UINT32_MAX in it: -1 stands for 4294967295.
    changes.mediaUpdatesBlockedExpiry =
        data::now() + static_cast<std::uint32_t>(*message.swiltOffExpiry);
  }
  return changes;
}

}  // namespace

// A known sender's notification ends in prv_take unless it is about typing. Typing reaches the
// channel chats in two ways: the conversations answer false, or the sender isn't found.
void ContactNews::receiveNotificationDataBlob(const EnvelopeIn& envelope,
                                              const Notification& message, const data::Pin& from) {
  try {
    const auto user = owner_.getSenderUser(from, envelope);
    if (!isTyping(message.type)) return prv_take(envelope, message, *user);
    if (core_.conversations.typing->receiveTypingNotification(message, *user)) return;
  } catch (const data::not_found&) {
    if (!isTyping(message.type)) {
      YUL_LOG(4) << owner_ << ": Ignoring YUL_IM NotificationDataBlob from non-contact " << from;
    }
    // An unknown sender of a location gets an answer, where other types are only logged.
    if (message.type == Type::LocationUpdate) {
      YUL_LOG(4) << owner_ << ": Received location NotificationDataBlob from non-contact " << from
                 << "; sending Failed ContactVerification";
      owner_.contactKeys->sendFailedContactVerification(from);
    }
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to process YUL_IM NotificationDataBlob from " << from << ": "
               << error.what();
    // A location that couldn't be processed is reported to the caller by an exception. Other types
    // are given up after the log entry.
    if (message.type == Type::LocationUpdate) throw hvx::not_delivered(error.what());
    return;
  }
  if (isTyping(message.type)) {
    core_.channels.chats->receiveNotificationDataBlob(envelope, message, from);
  }
}

void ContactNews::prv_take(const EnvelopeIn& envelope, const Notification& message,
                           data::User& user) {
  switch (message.type) {
    case Type::LocationUpdate:
      if (message.sharedLocation) {
        Contact contact(core_.db, user);
        return owner_.locations->receiveSharedLocation(envelope, message, contact);
      }
      YUL_LOG(4) << owner_ << ": NotificationDataBlob missing required field sharedLocation type="
                 << message.type;
      return;
    case Type::NowSharingAppBox:
      if (message.pcid) {
        Contact contact(core_.db, user);
        return core_.sdk.appBoxShared(*message.pcid, data::ContactWithPin(contact.user));
      }
      YUL_LOG(4) << owner_ << ": NotificationDataBlob for AppBox for " << user
                 << " missing required fields: pcid";
      return;
    case Type::Avatar:
    case Type::AvatarInCloud:
      return owner_.contactAvatars->receive(message, user);
    default:
      return prv_updateContactFromNotification(message, user);
  }
}

void ContactNews::prv_updateContactFromNotification(const Notification& message,
                                                    const data::User& user) try {
  isMusic(message.type) ? core_.counter.nowPlayingReceived() : core_.counter.notificationReceived();
  // The rest of what non-contacts send, such as music, is dropped here, as only status types have
  // a place in the invitation.
  if (user.isContact()) {
    Contact contact(core_.db, user);
    prv_apply(message, contact);
  } else if (const auto busy = isBusy(message.type)) {  // he may be about to become one
    const auto& text = message.personalMessage;
    const auto& status = message.statusDescription;
    // Absent texts are passed on as absent, not as empty ones.
    data::Invitation::recordProfileFields(
        core_.db, user.id, text ? cut(*text, data::maxPersonalMessage) : text, pcidOf(message),
        status ? cut(*status, data::maxStatus) : status, busy, message.vanityPin);
  }
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't update contact for " << user
             << " for NotificationDataBlob: " << error.what();
}

void ContactNews::prv_apply(const Notification& message, Contact& contact) {
  auto& user = contact.user;
  // Music is handled before the differences are taken, and receive is called for music types
  // alone. Its answer doesn't end the work, because the same notification may also bring a new
  // status description.
  const bool hasMusic = isMusic(message.type) && owner_.nowPlaying->receive(message, contact);
  const auto changes = differences(message, contact);
  const bool hasStatus = changes.personalMessage || changes.currentStatus;
  // A status without a vanity PIN counts as a difference if one is stored, and leads to
  // clearVanityPin below. Other types say nothing about the PIN, so its absence there must not
  // clear it.
  const bool hasVanityPin = isBusy(message.type) && message.vanityPin != user.vanityPin;
  // SwiltOff brings an expiry, which none of the three flags below reflects. It would end as "No
  // updates required" if it went through that test.
  if (message.type == Type::SwiltOff) {
    if (!message.swiltOffExpiry) {
      YUL_LOG(4) << owner_
                 << ": Ignoring NotifSwiltOff message because swiltOffExpiry TLE is missing for "
                 << user;
    }
  } else if (!hasStatus && !hasVanityPin && !changes.setsLocationAndTimezone) {
    if (hasMusic) return;  // which is stored and shown by now
    YUL_LOG(5) << owner_ << ": No updates required to " << contact << " for NotificationDataBlob";
    return;
  }

  // Contact fields and vanity PIN belong to one status, so they are committed together. A failed
  // update leaves before the commit and before anyone is told.
  yul::db::Transaction transaction(core_.db.database());
  if (!Contact::update(core_.db, changes)) return;
  if (hasVanityPin) {
    message.vanityPin ? user.setVanityPin(core_.db, *message.vanityPin)
                      : user.clearVanityPin(core_.db);
  }
  transaction.commit();
  YUL_LOG(5) << owner_ << ": Updated " << contact << " for NotificationDataBlob";

  auto& updates = *core_.uiMessenger.recentUpdates;
  if (hasVanityPin && !message.vanityPin) {  // only the whole element can lack a member
    user.loadContactFields(core_.db);
    core_.users.sendUsers(kmxds::ListMessage::listElements, {&user, 1});
  } else {
    updates.sendCollateralChanges(std::as_const(user).collateral());
    data::EmittableUser::emitContactChange(core_.ui, user.uri(), changes, message.vanityPin);
  }
  // Only a new, non-empty message that the contact set himself becomes a recent update. Answers to
  // a presence request have the source Client, so they refresh the contact without an entry.
  if (!changes.personalMessage.value_or("").empty() &&
      message.source == yul::yul_im::NotificationSource::User) {
    updates.broadcast({.contactId = contact.id,
                       .type = data::RecentUpdate::Type::PersonalMessage,
                       .newData = changes.personalMessage,
                       .pcid = changes.personalMessagePcid,
                       .feedId = message.feedId});
  }
  // The SDK isn't told when only vanity PIN, location or timezone changed.
  if (hasStatus) {
    core_.sdk.contactStatusChanged(data::ContactWithPin(user), changes.personalMessage,
                                   changes.personalMessagePcid, changes.currentStatus,
                                   changes.isStatusBusy);
  }
}

}  // namespace kmx::core
