/*
 * Collects what is to be shown of a user and writes it as JSON. The constructors take a stored
 * user, the changes of a contact or those of the profile; what they leave unset is missing from
 * the output, which for changes means unchanged. org, apps and isProtectionSupported are set by
 * none of them and are left to the caller. empty() uses toJson itself to find out whether anything
 * but the URI would be written.
 */
#include "store/people/emittable_user.h"

#include "runtime/json/writer.h"

namespace kmx::data {

EmittableUser::EmittableUser(const User& user)
    : uri(user.uri()),
      displayName(user.displayName),
      pin(user.pin ? std::optional(user.pin->text()) : std::nullopt),
      regId(user.regId),
      ecoId(user.ecoId),
      vanityPin(user.vanityPin),
      emailAddress(user.email),
      contactId(user.contactId),
      isProtected(user.protectionEnabled),
      systemNotifications(user.systemNotifications),
      lastConnectedTime(user.lastConnectedTime) {
  if (user.channelId) channel.emplace(*user.channelId);
  // The rest is filled in for contacts alone; for anybody else it stays unset.
  if (!user.contactId) return;
  const auto& details = user.details;
  nickname = user.nickname;
  categoryId = details.categoryId;
  avatarHash = details.avatarHash;
  personalMessage = details.personalMessage;
  personalMessageTimestamp = details.personalMessageTimestamp;
  if (details.personalMessagePcid) app.emplace(*details.personalMessagePcid);
  nowPlayingMessage = details.nowPlayingMessage;
  currentStatus = details.currentStatus;
  isBusy = details.isBusy;
  showLocationTimezone = details.location || details.timezone;
  location = details.location;
  timezone = details.timezone;
}

EmittableUser::EmittableUser(UserUri uri, const Contact::Changes& changes)
    : uri(std::move(uri)),
      categoryId(changes.categoryId),
      personalMessage(changes.personalMessage),
      personalMessageTimestamp(changes.personalMessageTimestamp),
      nowPlayingMessage(changes.nowPlayingMessage),
      currentStatus(changes.currentStatus),
      isBusy(changes.isStatusBusy) {
  // The app is named only beside the message that it set.
  if (changes.personalMessage && changes.personalMessagePcid) {
    app.emplace(*changes.personalMessagePcid);
  }
  // Location and timezone change together. With the flag set, two missing values become empty
  // strings and showLocationTimezone false, which says that they are gone; without it all three
  // stay unset.
  if (changes.setsLocationAndTimezone) {
    showLocationTimezone = changes.location || changes.timezone;
    location = changes.location.value_or("");
    timezone = changes.timezone.value_or("");
  }
}

// The local user has id 0, hence the URI. A nested optional is unset outside for no change and
// inside for a value taken away; for vanityPin the latter becomes an empty string.
EmittableUser::EmittableUser(const Profile::Changes& changes)
    : uri(0),
      displayName(changes.displayName),
      regId(changes.registrationId.value_or(std::nullopt)),
      ecoId(changes.ecoId.value_or(std::nullopt)),
      vanityPin(changes.vanityPin ? std::optional(changes.vanityPin->value_or("")) : std::nullopt),
      emailAddress(changes.email.value_or(std::nullopt)),
      avatarHash(changes.avatarHash),
      personalMessage(changes.personalMessage),
      personalMessageTimestamp(changes.personalMessageTimestamp),
      nowPlayingMessage(changes.nowPlayingMessage),
      showLocationTimezone(changes.showLocationTimezone),
      location(changes.location),
      timezone(changes.timezone) {
  if (changes.storedPin && *changes.storedPin) pin = (*changes.storedPin)->text();
  if (const auto pcid = changes.personalMessageAppId.value_or(std::nullopt)) app.emplace(*pcid);
}

bool EmittableUser::empty() const {
  std::string text;
  {
    // The block ends the writer before its text is searched. The URI is written in any case, so a
    // comma appears with the second member; this needs a URI text without commas.
    JsonWriter element(text);
    toJson(element);
  }
  return text.find(',') == std::string::npos;
}

void EmittableUser::toJson(JsonWriter& element) const {
  element.add("uri", uri.text())
      .addOptional("displayName", displayName)
      .addOptional("nickname", nickname)
      .addOptional("pin", pin)
      .addOptional("regId", regId)
      .addOptional("ecoId", ecoId)
      .addOptional("vanityPin", vanityPin)
      .addOptional("emailAddress", emailAddress)
      .addOptional("contactId", contactId)
      .addOptional("categoryId", categoryId)
      .addOptional("avatarHash", avatarHash)
      .addOptional("personalMessage", personalMessage)
      .addOptional("personalMessageTimestamp", personalMessageTimestamp);
  if (app) element.add("tpaUri", app->text());
  element.addOptional("nowPlayingMessage", nowPlayingMessage)
      .addOptional("currentStatus", currentStatus)
      .addOptional("showBusy", isBusy)
      .addOptional("showLocationTimezone", showLocationTimezone)
      .addOptional("location", location)
      .addOptional("timezone", timezone)
      .addOptional("isProtected", isProtected)
      .addOptional("isProtectionSupported", isProtectionSupported)
      .addOptional("systemNotifications", systemNotifications)
      .addOptional("lastConnectedTime", lastConnectedTime);
  if (channel) element.add("channelUri", channel->text());
  if (org) {
    element.addObject("org")
        .add("orgId", org->orgId)
        .add("firstName", org->firstName)
        .add("lastName", org->lastName)
        .add("email", org->email)
        .add("department", org->department)
        .add("title", org->title)
        .add("readOnly", org->readOnly);
  }
  // An empty list still opens the array, unlike an unset one. Inside the loop app is the entry and
  // hides the member of that name.
  if (apps) {
    auto list = element.addArray("apps");
    for (const auto& app : *apps) {
      list.addObject().add("uri", app.uri.text()).add("appName", app.name);
    }
  }
}

}  // namespace kmx::data
