/*
 * Builds presence, identity, partner and advertisement messages from values and lists their fields
 * for a visitor. The constructors move their arguments into the members, and three of the four
 * then call checkArguments() as their last step, when the members are all set. Each describe()
 * pairs the members with a number and a name and passes the member itself, so a visitor can read
 * or fill it. The numbers, not the order of the lines, identify the fields and must stay with
 * them.
 */
#include "protocol/contacts/notifications.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

// Takes twenty arguments, with the required type first and pluginInfo last. A caller passes
// std::nullopt, nullptr or an empty list for what a notification does not use.
NotificationDataBlob::NotificationDataBlob(
    Type::type type, std::optional<std::string> personalMessage, std::optional<std::string> fromPin,
    std::optional<std::string> convId, std::unique_ptr<Location> sharedLocation,
    std::optional<std::string> displayImageHash,
    std::optional<DisplayImageFlag::type> displayImageFlag,
    std::optional<std::string> statusDescription, std::optional<std::string> timezone,
    std::optional<std::string> qsosLocation, std::optional<NotificationSource::type> source,
    std::optional<std::int64_t> soundTrackDuration, std::optional<std::int64_t> pcid,
    std::optional<std::string> countryCode, std::optional<std::int32_t> swiltOffExpiry,
    List<CloudImage> cloudAvatarList, std::optional<std::string> senderDisplayName,
    std::optional<std::string> vanityPin, std::optional<std::string> feedId,
    std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      type(type),
      personalMessage(std::move(personalMessage)),
      fromPin(std::move(fromPin)),
      convId(std::move(convId)),
      sharedLocation(std::move(sharedLocation)),
      displayImageHash(std::move(displayImageHash)),
      displayImageFlag(displayImageFlag),
      statusDescription(std::move(statusDescription)),
      timezone(std::move(timezone)),
      qsosLocation(std::move(qsosLocation)),
      source(source),
      soundTrackDuration(soundTrackDuration),
      pcid(pcid),
      countryCode(std::move(countryCode)),
      swiltOffExpiry(swiltOffExpiry),
      cloudAvatarList(std::move(cloudAvatarList)),
      senderDisplayName(std::move(senderDisplayName)),
      vanityPin(std::move(vanityPin)),
      feedId(std::move(feedId)) {
  // Has to come after the initialisers. In this body the parameters still hide the members of the
  // same name, and the moved ones are spent, so code added here needs this->, for example
  // this->fromPin.
  checkArguments();
}

void NotificationDataBlob::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "type", type);
  field(2, "personalMessage", personalMessage);
  field(3, "fromPin", fromPin);
  field(4, "convId", convId);
  // Passes the pointer and not the object behind it, since dereferencing a null sharedLocation
  // would be undefined.
  field(5, "sharedLocation", sharedLocation);
  field(6, "displayImageHash", displayImageHash);
  field(7, "displayImageFlag", displayImageFlag);
  // The numbers have gaps: 8, 10 and 13 name no field. Counting lines therefore gives wrong
  // results: timezone is the tenth call but has number 11.
  field(9, "statusDescription", statusDescription);
  field(11, "timezone", timezone);
  field(12, "qsosLocation", qsosLocation);
  field(14, "source", source);
  field(15, "soundTrackDuration", soundTrackDuration);
  field(16, "pcid", pcid);
  field(17, "countryCode", countryCode);
  field(18, "swiltOffExpiry", swiltOffExpiry);
  // One number covers the whole list; the images inside describe their own fields.
  field(19, "cloudAvatarList", cloudAvatarList);
  field(20, "senderDisplayName", senderDisplayName);
  field(21, "vanityPin", vanityPin);
  field(22, "feedId", feedId);
}

// pin and pins are separate arguments, one string and one vector. registrationId and timestamp are
// neighbours of the same type, so a swap would compile.
ChangeInfoBlob::ChangeInfoBlob(std::string pin, std::optional<std::string> displayName,
                               std::optional<std::string> oldPin,
                               std::optional<ClientVersion::type> clientVersion,
                               std::optional<std::int64_t> registrationId,
                               std::optional<std::int64_t> timestamp, std::vector<std::string> pins,
                               std::optional<std::string> feedId,
                               std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      pin(std::move(pin)),
      displayName(std::move(displayName)),
      oldPin(std::move(oldPin)),
      clientVersion(clientVersion),
      registrationId(registrationId),
      timestamp(timestamp),
      pins(std::move(pins)),
      feedId(std::move(feedId)) {
  // If this call throws, the members built so far are destroyed and the caller gets no object; the
  // plugin data, already moved in, goes with them.
  checkArguments();
}

void ChangeInfoBlob::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "pin", pin);
  field(2, "displayName", displayName);
  field(3, "oldPin", oldPin);
  field(4, "clientVersion", clientVersion);
  field(5, "registrationId", registrationId);
  field(6, "timestamp", timestamp);
  // Holds plain strings, which have no describe() of their own, unlike the elements of
  // cloudAvatarList.
  field(7, "pins", pins);
  field(8, "feedId", feedId);
}

ClientStatus::ClientStatus(List<PluginInfo> pluginInfo, std::optional<std::int64_t> registrationId,
                           std::optional<std::string> encryptedRegistrationKey)
    : pluginInfo(std::move(pluginInfo)),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)) {
  // Covers values that the program passes in; the constructor that decodes bytes calls read()
  // instead.
  checkArguments();
}

void ClientStatus::describe(FieldVisitor& field) {
  // A list under number 1 here, whereas the two messages above hold a single PluginInfo under 127.
  field(1, "pluginInfo", pluginInfo);
  field(2, "registrationId", registrationId);
  // Secret belongs to the key only; registrationId goes without it.
  field(3, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
}

// comment is the second member but the seventh argument, because the six required values come
// first. The initialisers keep to the member order.
SharedAdBlob::SharedAdBlob(std::string conversationId, AdType::type adType, std::string placementId,
                           std::string orderId, std::int32_t level, std::string uid,
                           std::optional<std::string> comment,
                           std::optional<std::int32_t> messageId)
    : conversationId(std::move(conversationId)),
      comment(std::move(comment)),
      adType(adType),
      placementId(std::move(placementId)),
      orderId(std::move(orderId)),
      level(level),
      uid(std::move(uid)),
      messageId(messageId) {}

void SharedAdBlob::describe(FieldVisitor& field) {
  // This message has no plugin data and so no 127; its numbers run from 1 to 8 in member order.
  field(1, "conversationId", conversationId);
  field(2, "comment", comment);
  field(3, "adType", adType);
  field(4, "placementId", placementId);
  field(5, "orderId", orderId);
  field(6, "level", level);
  field(7, "uid", uid);
  field(8, "messageId", messageId);
}

}  // namespace yul::yul_im
